import type { List, Nodes, Paragraph, PhrasingContent, Root } from 'mdast';
import { walk } from '../../../common/markdown/walk.ts';

/**
 * Keeps of a text's lines what Markdown drops, and a paper shows: the blanks with which they begin, and "1)" where it isn't "1.".
 * Blanks come in steps of four, each of which puts a clause below another one; more of them set a signature to the right.
 */
export function keepWrittenLines(tree: Root, text: string): void {
  const lines = text.split('\n');
  const keep = (node: Nodes, left: number) => {
    if (node.type === 'paragraph') keepBlanks(node, (line) => blanksOf(lines[line - 1] ?? '', left));
    else if (node.type === 'list') keepBracket(node, text);
    if (!('children' in node) || node.type === 'blockquote') return;
    // A note's further paragraphs stand one step in.
    if (node.type === 'footnoteDefinition') left = oneStep;
    if (node.type === 'listItem') left = (node.children[0]?.position?.start.column ?? 1) - 1;
    for (const child of node.children) keep(child, left);
  };
  keep(tree, 0);
}

export const oneStep = 4;
const farIn = 16;

function blanksOf(line: string, left: number): string {
  const blanks = /^ */.exec(line)![0].length - left;
  return ' '.repeat(blanks >= farIn ? blanks : Math.max(oneStep * Math.round(blanks / oneStep), 0));
}

function keepBlanks(paragraph: Paragraph, blanksOfLine: (line: number) => string): void {
  const before = (line: number): PhrasingContent[] => {
    const value = blanksOfLine(line);
    return value === '' ? [] : [{ type: 'text', value }];
  };
  walk(paragraph, (node) => {
    if (node.type !== 'text') return;
    let { line } = node.position!.start;
    node.value = node.value.replace(/\n/g, (end) => end + blanksOfLine(++line));
  });
  paragraph.children = [
    ...before(paragraph.position!.start.line),
    ...paragraph.children.flatMap((child) =>
      child.type === 'break' ? [child, ...before(child.position!.end.line)] : [child],
    ),
  ];
}

function keepBracket(list: List, text: string): void {
  const { offset = 0 } = list.children[0]!.position!.start;
  if (/^\d+\)/.test(text.slice(offset, offset + 11))) list.data = { ...list.data, hasBracket: true } as object;
}

/** What stands behind the number of each item. */
export const signOfNumbers = ({ data }: List): string => (data && 'hasBracket' in data ? ')' : '.');

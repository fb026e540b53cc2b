import type { Code, List, Paragraph, PhrasingContent, RootContent, Table } from 'mdast';
import type { ElementType, ReactElement, ReactNode } from 'react';
import { Fragment, jsxs } from 'react/jsx-runtime';
import { citation } from '../../common/links.ts';

/**
 * These may be long themselves. What they begin with can't be changed by the next words, so it stays as it was drawn, and
 * only their last items, rows, lines or sentences are read again.
 */
export type LongBlock = List | Table | Code | Paragraph;

/** A long block that is still written, as far as it is finished. */
export interface BegunBlock {
  type: LongBlock['type'];
  isLoose: boolean;
  /** Where it begins in the message, and where the rest of it does. */
  start: number;
  restStart: number;
  /** Read before the rest, it makes that a part of the same block: the first line of code, the head of a table. */
  opening: string;
  part: BlockPart;
}

/** Some items, rows, lines or words of a block. */
export interface BlockPart {
  /** The block as it would be with this part alone. */
  block: ReactElement<Content>;
  content: readonly ReactNode[];
}

interface Content {
  className?: string;
  children?: ReactNode;
}

interface CutBlock {
  beginning: LongBlock;
  rest: LongBlock;
  /** Where the rest begins in the source. */
  at: number;
  opening: string;
}

/** At most about so much of a block is read again for each word. To read less would cost no less. */
const REST = { paragraph: 100, list: 400, table: 400, code: 3000 };

export function isLongBlock(node: RootContent): node is LongBlock {
  return ['list', 'table', 'code', 'paragraph'].includes(node.type);
}

/** Cuts a block before its last two items, rows or lines, or before its last sentence, if it is long. */
export function cutBlock(node: RootContent, source: string): CutBlock | undefined {
  if (!isLongBlock(node)) return undefined;
  const { start, end } = offsetsOf(node);
  if (end - start < REST[node.type]) return undefined;
  const from = lineStart(source, start);
  if (node.type === 'code') {
    const written = source.slice(from, end);
    const opening = /^(?:```|~~~).*\n/.exec(written)?.[0];
    const lines = node.value.split('\n');
    const last = lines.splice(-2).join('\n');
    const value = lines.join('\n');
    // Finished code is not read again, and an empty line at the beginning of a part would be lost.
    const isFinished = /\n {0,3}(?:```+|~~~+)\s*$/.test(written);
    if (!opening || isFinished || value === '' || /^\s*\n/.test(last)) return undefined;
    const at = lineStart(source, source.lastIndexOf(last, end));
    return { at, opening, beginning: { ...node, value }, rest: { ...node, value: last } };
  }
  if (node.type === 'paragraph') return cutParagraph(node, source);
  if (node.children.length < 5) return undefined;
  const at = lineStart(source, offsetsOf(node.children.at(-2)!).start);
  if (node.type === 'list') {
    const spread = isLoose(node);
    const part = (children: List['children']): List => ({ ...node, spread, children });
    return { at, opening: '', beginning: part(node.children.slice(0, -2)), rest: part(node.children.slice(-2)) };
  }
  const [head, firstRow] = node.children;
  return {
    at,
    opening: source.slice(from, lineStart(source, offsetsOf(firstRow!).start)),
    beginning: { ...node, children: node.children.slice(0, -2) },
    rest: { ...node, children: [structuredClone(head!), ...node.children.slice(-2)] },
  };
}

/**
 * Up to the last word that nothing joins to what stands before it. A paragraph begins with a letter, and addresses hold
 * neither blanks nor Chinese ("www." makes one only behind a blank).
 */
const BEFORE_LAST_WORD = /^[^]*(?:(?<=[\n ])(?=\p{L})|(?<=[，、；：。！？\p{Script=Han}])(?=\p{Script=Han}))/u;

function cutParagraph(node: Paragraph, source: string): CutBlock | undefined {
  for (const [index, child] of [...node.children.entries()].toReversed()) {
    if (child.type !== 'text' || !child.position) continue;
    const { start, end } = offsetsOf(child);
    const length = BEFORE_LAST_WORD.exec(child.value)?.[0].length;
    // A text with signs that mean others stands elsewhere in the source.
    if (!length || source.slice(start, end) !== child.value) continue;
    const before = [...node.children.slice(0, index), { ...child, value: child.value.slice(0, length) }];
    if (mayGoOn(before)) return undefined;
    const after = [{ ...child, value: child.value.slice(length) }, ...node.children.slice(index + 1)];
    return {
      at: start + length,
      opening: '',
      beginning: { ...node, children: before },
      rest: { ...node, children: after },
    };
  }
  return undefined;
}

/**
 * Whether a sign in these words may belong to one that is still to come: the beginning of bold words, code or a link, or
 * the head of a table. An asterisk between two figures is none.
 */
function mayGoOn(words: readonly PhrasingContent[]): boolean {
  const text = words.map((word) => (word.type === 'text' ? word.value : ' ')).join('');
  const withoutCitations = text
    .replace(citation, '')
    .replace(/\[[^[\]]*\]/g, (name) => `${name.slice(1, -1)}]`)
    .replace(/(?<=[\p{L}\p{N}])\*(?=[\p{L}\p{N}])/gu, '');
  return /[*~`[|]|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|\]\(.*$/u.test(withoutCitations);
}

/** The rest of a block that began. Nothing if it turns out to be another one: a single empty line sets all items apart. */
export function restOf(
  { type, isLoose: wasLoose }: BegunBlock,
  node: RootContent | undefined,
): RootContent | undefined {
  if (node?.type !== type) return undefined;
  if (node.type !== 'list') return node;
  return wasLoose ? { ...node, spread: true } : isLoose(node) ? undefined : node;
}

export function isLoose(node: LongBlock): boolean {
  return node.type === 'list' && (Boolean(node.spread) || node.children.some((item) => item.spread));
}

/** What was drawn of a block: its beginning, or some more of it. */
export function blockPart(drawn: ReactElement, start: number, isFirst: boolean): BlockPart {
  const block = (drawn.props as Content).children as ReactElement<Content>;
  const content = [(innerOf(block) ?? block).props.children].flat();
  if (block.type === 'p') return { block, content };
  // Lines between the items, which the part before has at its end.
  const children = !isFirst && content[0] === '\n' ? content.slice(1) : content;
  return { block, content: [jsxs(Fragment, { children }, start)] };
}

/** The two parts as one. */
export function joinParts(before: BlockPart | undefined, { block, content }: BlockPart): BlockPart {
  if (!before) return { block, content };
  const [last, first] = [before.content.at(-1), content[0]];
  // Words are found only within one text.
  const isCut = typeof last === 'string' && last !== '\n' && typeof first === 'string';
  const joined = isCut
    ? [...before.content.slice(0, -1), last + first, ...content.slice(1)]
    : [...before.content, ...content];
  return { block: before.block.props.className ? before.block : block, content: joined };
}

/** The block of which this is all. */
export function wholeBlock({ block, content }: BlockPart): ReactElement {
  const inner = innerOf(block);
  if (!inner) return withContent(block, content);
  const others = [block.props.children].flat().slice(0, -1);
  return withContent(block, [...others, withContent(inner, content)]);
}

function withContent({ type, props }: ReactElement<Content>, children: readonly ReactNode[]): ReactElement {
  return jsxs(type as ElementType, { ...props, children });
}

/** Items and words stand in the block itself, but rows in the body of a table and lines in the `code` of a `pre`. */
function innerOf(block: ReactElement<Content>): ReactElement<Content> | undefined {
  if (['ul', 'ol', 'p'].includes(block.type as string)) return undefined;
  return [block.props.children].flat().at(-1) as ReactElement<Content>;
}

function offsetsOf({ position }: Pick<RootContent, 'position'>): { start: number; end: number } {
  return { start: position!.start.offset!, end: position!.end.offset! };
}

export function lineStart(text: string, offset: number): number {
  return text.lastIndexOf('\n', offset - 1) + 1;
}

import type { Code, List, Paragraph, PhrasingContent, RootContent, Table } from 'mdast';
import { cloneElement, createElement, Fragment, type ReactElement, type ReactNode } from 'react';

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
  parts: readonly BlockPart[];
}

/** Some items, rows, lines or sentences of a block. */
export interface BlockPart {
  /** The block as it would be with this part alone. */
  block: ReactElement<Content>;
  content: ReactElement;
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

/** So much of a block is read again for each word. */
const REST = 3000;
/** Words that stand on both sides of a cut are not found by a search, so paragraphs are cut only where they must. */
const REST_OF_PARAGRAPH = 8000;

export function isLongBlock(node: RootContent): node is LongBlock {
  return ['list', 'table', 'code', 'paragraph'].includes(node.type);
}

/** Cuts a block before its last two items, rows or lines, or before its last sentence, if it is long. */
export function cutBlock(node: RootContent, source: string): CutBlock | undefined {
  const { start, end } = offsetsOf(node);
  if (end - start < REST) return undefined;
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
  if (node.type === 'paragraph') return end - start < REST_OF_PARAGRAPH ? undefined : cutParagraph(node, source);
  if ((node.type !== 'list' && node.type !== 'table') || node.children.length < 5) return undefined;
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

/** Behind a line or sentence that a letter follows: nothing but a paragraph begins with one. */
const SENTENCE_END = /(?:\n|[.;。；！？] ?)(?=\p{L})/gu;

function cutParagraph(node: Paragraph, source: string): CutBlock | undefined {
  for (const [index, child] of [...node.children.entries()].toReversed()) {
    if (child.type !== 'text' || !child.position) continue;
    const { start, end } = offsetsOf(child);
    const sentence = [...child.value.matchAll(SENTENCE_END)].at(-1);
    // A text with signs that mean others stands elsewhere in the source.
    if (!sentence || source.slice(start, end) !== child.value) continue;
    const length = sentence.index + sentence[0].length;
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

/** Whether a sign in these words may belong to one that is still to come: the beginning of bold words, code or a link. */
function mayGoOn(words: readonly PhrasingContent[]): boolean {
  const text = words.map((word) => (word.type === 'text' ? word.value : ' ')).join('');
  const withoutCitations = text
    .replace(/\[\[[\da-f-]+\]\]/gi, '')
    .replace(/\[[^[\]]*\]/g, (name) => `${name.slice(1, -1)}]`);
  return /[*~`[]|<\S|(?<![\p{L}\p{N}])_|_(?![\p{L}\p{N}])|\]\(.*$/u.test(withoutCitations);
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
  const { children } = (innerOf(block) ?? block).props;
  // Lines between the items, which the part before has at its end.
  const content = !isFirst && Array.isArray(children) && children[0] === '\n' ? children.slice(1) : children;
  return { block, content: createElement(Fragment, { key: start }, content) };
}

/** The block that its parts make together. */
export function joinParts(parts: readonly BlockPart[]): ReactElement {
  const { block } = parts[0]!;
  const content = parts.map((part) => part.content);
  const inner = innerOf(block);
  if (inner) {
    const others = [block.props.children].flat().slice(0, -1);
    return cloneElement(block, {}, ...others, cloneElement(inner, {}, content));
  }
  const className = parts.find((part) => part.block.props.className)?.block.props.className;
  return cloneElement(block, className ? { className } : {}, content);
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

import { fileScheme } from '../../common/links.ts';
import type { Properties, Root as HastRoot } from 'hast';
import { toJsxRuntime } from 'hast-util-to-jsx-runtime';
import type { Root, RootContent } from 'mdast';
import { createElement, type ReactElement } from 'react';
import { Fragment, jsx, jsxs } from 'react/jsx-runtime';
import remarkRehype from 'remark-rehype';
import { visit } from 'unist-util-visit';
import { decodedAddress, URL_SCHEME, WINDOWS_ABSOLUTE_PATH } from '../../common/file-references.ts';
import { markOpenBold } from '../../common/markdown/open-bold.ts';
import { markdown } from '../../common/markdown/read-markdown.ts';
import {
  blockPart,
  cutBlock,
  isLongBlock,
  isLoose,
  joinParts,
  lineStart,
  restOf,
  wholeBlock,
  type BegunBlock,
} from './long-blocks.ts';
import { messageParts, TextAsWritten } from './message-parts.tsx';
import { remarkFilesInSentences } from './files-in-sentences.ts';

/**
 * A message as far as it is drawn. An answer that grows is drawn on from here: blocks that can't change any more stay
 * the very elements they were, so that only the end of the message is drawn again.
 */
export interface DrawnMarkdown {
  /** The drawn part of the message: all of it, or its beginning when it is long. */
  text: string;
  blocks: readonly DrawnBlock[];
  /** The one or two last blocks, which the next words may still change. */
  openBlocks: readonly DrawnBlock[];
  /** The passages cited in `blocks`, in the order of their numbers. */
  cited: readonly string[];
  /** The finished beginning of the first open block, if that is long. */
  begun?: BegunBlock | undefined;
  /** Keeps the footnotes of this message apart from those of others. */
  idPrefix: string;
}

export interface DrawnBlock {
  /** Where it begins in the message: the same for a block that was open and is finished. */
  start: number;
  element: ReactElement;
  isHeading?: boolean;
  /** The message in one, since a definition may change all of it: only its end is still being written. */
  isWhole?: boolean;
}

/** How much is drawn in one go, so that a long message never holds up the page. */
const PIECE = 16_000;
/** A longer single block is data and stays as it was written. */
const LONGEST_BLOCK = 100_000;
/** Code and running text cost the browser no more than the same words as they were written. */
const LONGEST_TEXT_BLOCK = 500_000;
/** Link definitions may change everything before them. A longer message is drawn without them. */
const LONGEST_TEXT_WITH_DEFINITIONS = 60_000;

let messageCount = 0;

/** Draws the next piece of a message. Call it again with its result until all of `message` is drawn. */
export function drawMarkdown(previous: DrawnMarkdown | undefined, message: string): DrawnMarkdown {
  const idPrefix = previous?.idPrefix ?? `message-${++messageCount}-`;
  const known = previous && message.startsWith(previous.text) ? previous : undefined;
  const text = nextPiece(message, known?.text.length ?? 0);
  const { begun, blocks = [], cited = [] } = known ?? {};
  const start = known?.openBlocks[0]?.start ?? 0;
  const from = begun?.restStart ?? start;
  // A copy: the blocks keep parts of it, and a part of a text keeps all of that text alive.
  const open = structuredClone(text.slice(from));
  const asWritten = () => ({ text: message, blocks, openBlocks: [plainBlock(message, start)], cited, idPrefix });
  const longest = begun?.type === 'code' || begun?.type === 'paragraph' ? LONGEST_TEXT_BLOCK : LONGEST_BLOCK;
  if (open.length > LONGEST_BLOCK || text.length - start > longest || isNestedTooDeep(open)) return asWritten();
  try {
    if (text.length <= LONGEST_TEXT_WITH_DEFINITIONS && hasDefinition(open)) {
      const element = drawNodes(processor.parse(text).children, [], idPrefix);
      return { text, blocks: [], openBlocks: [{ start: 0, element, isWhole: true }], cited: [], idPrefix };
    }
    const read = readBlocks(open, from, begun);
    return read
      ? { text, ...drawBlocks(read, { blocks, cited, idPrefix }), idPrefix }
      : drawMarkdown({ ...known!, begun: undefined }, message);
  } catch (error) {
    console.warn('corvelane: a message is shown as it was written, since it could not be drawn', error);
    return asWritten();
  }
}

interface ReadBlocks {
  nodes: RootContent[];
  source: string;
  /** Where the source begins in the message. */
  from: number;
  /** The block that the first node is the rest of. */
  begun: BegunBlock | undefined;
}

/** Nothing if the block that began has become another one. */
function readBlocks(open: string, from: number, begun: BegunBlock | undefined): ReadBlocks | undefined {
  const opening = begun?.opening ?? '';
  const source = opening + open;
  const { children: nodes } = processor.parse(source);
  if (begun) {
    const rest = restOf(begun, nodes[0]);
    if (!rest) return undefined;
    nodes[0] = rest;
  }
  return { nodes, source, from: from - opening.length, begun };
}

function drawBlocks(
  { nodes, source, from, begun }: ReadBlocks,
  known: Pick<DrawnMarkdown, 'blocks' | 'cited' | 'idPrefix'>,
): Pick<DrawnMarkdown, 'blocks' | 'openBlocks' | 'cited' | 'begun'> {
  const draw = (node: RootContent, ids: string[], before: BegunBlock | undefined, isOpen = false): DrawnBlock => {
    const element = drawNodes([node], ids, known.idPrefix, isOpen);
    // Code is told by its indentation, so a block is read again from the start of its line.
    const start = before?.start ?? from + lineStart(source, node.position!.start.offset!);
    if (!isLongBlock(node)) return { start, element, isHeading: node.type === 'heading' };
    return {
      start,
      element: wholeBlock(joinParts(before?.part, blockPart(element, before?.restStart ?? start, !before))),
    };
  };
  const cited = [...known.cited];
  const firstOpen = nodes.length - countOpen(nodes, source);
  const cuts = nodes.map((node, index) => (index < firstOpen ? undefined : cutBlock(node, source)));
  // What stands before a block that is long already can't change any more.
  const first = Math.max(firstOpen, cuts.findLastIndex(Boolean));
  const finished = nodes.slice(0, first).map((node, index) => draw(node, cited, index === 0 ? begun : undefined));

  let open = first === 0 ? begun : undefined;
  const cut = cuts[first];
  if (cut) {
    const { beginning, rest, at, opening } = cut;
    const start = open?.start ?? from + lineStart(source, beginning.position!.start.offset!);
    const drawn = blockPart(drawNodes([beginning], cited, known.idPrefix), open?.restStart ?? start, !open);
    const part = joinParts(open?.part, drawn);
    open = { type: rest.type, isLoose: isLoose(rest), start, restStart: from + at, opening, part };
    nodes[first] = rest;
  }
  const citedInAll = [...cited];
  return {
    blocks: [...known.blocks, ...finished],
    openBlocks: nodes
      .slice(first)
      .map((node, index) => draw(node, citedInAll, index === 0 ? open : undefined, node === nodes.at(-1))),
    cited,
    begun: open,
  };
}

/**
 * How many blocks at the end may still change. The one before the last does so without an empty line between them:
 * "text⏎***" is a rule below a text until "bold***" follows. So does a list: "2" below it becomes its second item.
 */
function countOpen(nodes: readonly RootContent[], text: string): number {
  const [before, last] = nodes.slice(-2);
  if (!before || !last) return nodes.length;
  if (before.type === 'list') return 2;
  const between = text.slice(before.position!.end.offset, last.position!.start.offset);
  return /\n[ \t]*\r?\n/.test(between) ? 1 : 2;
}

function nextPiece(message: string, drawn: number): string {
  if (message.length - drawn <= PIECE) return message;
  const lineEnd = message.lastIndexOf('\n', drawn + PIECE);
  return message.slice(0, lineEnd > drawn ? lineEnd + 1 : drawn + PIECE);
}

function plainBlock(message: string, start: number): DrawnBlock {
  return { start, element: createElement(TextAsWritten, { text: message.slice(start) }) };
}

/** `[name]: address` at the start of a line, also inside lists and quotations. */
function hasDefinition(text: string): boolean {
  return /^[ >\t*+\-\d.)]*\[[^\]\n]+\]:/m.test(text);
}

/** Nobody writes forty lists inside each other, and the parser takes minutes for a few thousand. */
function isNestedTooDeep(text: string): boolean {
  return /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])[ \t])){40}/m.test(text);
}

const processor = markdown()
  .use(remarkFilesInSentences)
  .use(() => (tree: Root, { data }) => {
    if (data['isOpen']) markOpenBold(tree);
  })
  .use(remarkRehype, { clobberPrefix: '', footnoteLabelProperties: { className: ['visually-hidden'] } })
  .freeze();

function drawNodes(nodes: RootContent[], cited: string[], idPrefix: string, isOpen = false): ReactElement {
  const data = { citations: cited, isOpen };
  const tree = processor.runSync({ type: 'root', children: nodes } satisfies Root, { data });
  makeSafe(tree, idPrefix);
  return toJsxRuntime(tree, {
    Fragment,
    jsx,
    jsxs,
    components: messageParts,
    ignoreInvalidStyle: true,
    passKeys: false,
  });
}

/** These turn the direction of writing round: "16,000" would be shown, where the text says "000,61". */
const overrides = /[\u202d\u202e]/g;

function makeSafe(tree: HastRoot, idPrefix: string): void {
  visit(tree, 'text', (text) => void (text.value = text.value.replace(overrides, '')));
  visit(tree, 'element', ({ properties }) => {
    for (const name of ['href', 'src'] as const) {
      if (typeof properties[name] === 'string' && !isSafeAddress(properties[name])) delete properties[name];
    }
    keepIdsApart(properties, idPrefix);
  });
}

function isSafeAddress(address: string): boolean {
  // Browsers overlook these characters when they read an address.
  const scheme = URL_SCHEME.exec(address.replace(/[\0-\x20]/g, ''))?.[0].toLowerCase();
  if (!scheme || WINDOWS_ABSOLUTE_PATH.test(decodedAddress(address))) return true;
  return [fileScheme, 'file:', 'http:', 'https:', 'mailto:'].includes(scheme);
}

/** Footnotes of all messages would bear the same ids. */
function keepIdsApart(properties: Properties, idPrefix: string): void {
  if (properties['id']) properties['id'] = idPrefix + String(properties['id']);
  if (Array.isArray(properties['ariaDescribedBy'])) {
    properties['ariaDescribedBy'] = properties['ariaDescribedBy'].map((id) => idPrefix + String(id));
  }
  const href = properties['href'];
  if (typeof href === 'string' && href.startsWith('#fn')) properties['href'] = `#${idPrefix}${href.slice(1)}`;
}

import type { FootnoteDefinition, FootnoteReference, Nodes, RootContent, Table } from 'mdast';
import { markdown } from '../../../common/markdown/read-markdown.ts';
import { textOf } from '../../../common/markdown/text-of.ts';
import { showDefinitions } from '../../../common/markdown/unused-definitions.ts';
import { walk } from '../../../common/markdown/walk.ts';
import { withoutTags } from '../../../common/markdown/without-tags.ts';
import { isChinese } from './result-words.ts';
import { keepWrittenLines } from './written-lines.ts';

/** The text of a result as a paper has it, which leads nowhere: `[1]` stays the number of a source. */
export interface Paper {
  nodes: readonly RootContent[];
  /** What stands on top. Nothing where the text has its title elsewhere, as a letter does below the address. */
  headline: string | undefined;
  /** That title. */
  title: RootContent | undefined;
  /** In the order of their numbers. */
  notes: readonly FootnoteDefinition[];
}

export function readPaper(text: string, title: string): Paper {
  const words = withEvenTables(withNoteSign(withoutTags(text)));
  const tree = markdown.parse(words);
  keepWrittenLines(tree, words);
  markdown.runSync(tree);
  const cited = new Set(referencesIn(tree).map(({ identifier }) => identifier));
  showDefinitions(tree, ({ type, identifier }) => type === 'footnoteDefinition' && cited.has(identifier));
  walk(tree, showAddress);
  const notes = numberNotes(tree);
  const nodes = tree.children.filter(({ type }) => type !== 'footnoteDefinition' && type !== 'thematicBreak');
  const [first, ...others] = nodes;
  const says = (node: RootContent | undefined) => node !== undefined && bare(textOf(node)) === bare(title);
  const isTop = (node: RootContent | undefined) => node?.type === 'heading' && node.depth === 1;
  const isTitle = (node: RootContent | undefined) => isTop(node) && isTitleOf(bare(textOf(node!)), bare(title));
  // "董事会决议（成都合资公司）" is a name for files, and the paper says "某某有限公司董事会决议".
  const name = bare(title.split(/ [-–—] |[(（【[]/)[0]!);
  // The first of several sections may end with the same words.
  const isLonger = isTop(first) && !others.some(isTop) && name !== '' && bare(textOf(first!)).endsWith(name);
  // Models are told not to write it again, and do so with blanks between its signs, or in bold letters.
  if (says(first) || isTitle(first) || isLonger)
    return { nodes: others, headline: textOf(first!).trim(), title: undefined, notes };
  const own = others.find(isTitle);
  return { nodes, headline: own ? undefined : title, title: own, notes };
}

/** "* excluding VAT" explains the sign behind "£500*", and is no list. */
function withNoteSign(text: string): string {
  const isMarked = /^[^*\n]*[\p{L}\p{N}%)”"]\*(?=[\s|，。,.;:)”"]|$)/mu.test(text.replaceAll('**', ''));
  const isAlone = text.match(/^ *\* +[^*\s]/gm)?.length === 1;
  return isMarked && isAlone ? text.replace(/^( *)(?=\* +[^*\s])/m, '$1\\') : text;
}

/** Below the head of a broad table models draw a column too many or too few, and none of it would be a table. */
function withEvenTables(text: string): string {
  return text.replace(/^( *\|.*\|) *\n *\|([ :|-]+)\| *$/gm, (whole, head: string, line: string) => {
    const columns = head.replace(/`[^`]*`|\\\|/g, '').split('|').length - 2;
    const drawn = line.split('|');
    if (drawn.length === columns || !line.includes('-')) return whole;
    return `${head}\n|${Array.from({ length: columns }, (_, column) => drawn[column] ?? '---').join('|')}|`;
  });
}

/**
 * "Supply Agreement - draft (3)" is a name for files, and the paper says "SUPPLY AGREEMENT". "证据目录" is only a part of
 * "证据目录审查意见".
 */
const isTitleOf = (heading: string, title: string) =>
  heading !== '' && title.startsWith(heading) && !/^[\p{L}\p{N}]/u.test(title.slice(heading.length));

const bare = (text: string) => text.replace(/\s+/g, '').toLowerCase();

/** Nobody can press a word on paper to find out where it leads. */
function showAddress(node: Nodes): void {
  if (node.type !== 'link' || !/^(?:https?|mailto):/i.test(node.url)) return;
  const address = node.url.replace(/^mailto:/i, '');
  const words = textOf(node);
  if (words.includes(address.replace(/^https?:\/\/|\/$/gi, ''))) return;
  node.children.push({ type: 'text', value: isChinese(words) ? `（${address}）` : ` (${address})` });
}

/** What a sign in the text leads to. */
export interface Note {
  number: number;
  /** Where its sign stands for the first time. */
  isFirst: boolean;
  definition: FootnoteDefinition;
}

export function noteOf({ data }: FootnoteReference): Note | undefined {
  return (data as { note?: Note } | undefined)?.note;
}

function numberNotes(tree: Nodes): FootnoteDefinition[] {
  const definitions = new Map<string, FootnoteDefinition>();
  walk(tree, (node) => {
    // One that named nothing but its source is blank now.
    if (node.type === 'footnoteDefinition' && textOf(node).trim() !== '') definitions.set(node.identifier, node);
  });
  const notes: FootnoteDefinition[] = [];
  const number = (reference: FootnoteReference, isInText: boolean) => {
    const definition = definitions.get(reference.identifier);
    if (!definition) return;
    const isFirst = isInText && !notes.includes(definition);
    if (isFirst) notes.push(definition);
    reference.data = { note: { number: notes.indexOf(definition) + 1, isFirst, definition } } as object;
  };
  for (const reference of referencesIn(tree)) number(reference, true);
  for (const note of notes)
    for (const child of note.children) for (const one of referencesIn(child)) number(one, false);
  return notes;
}

/** Not those within notes: none of them has a note of its own on paper. */
function referencesIn(node: Nodes): FootnoteReference[] {
  if (node.type === 'footnoteReference') return [node];
  return 'children' in node && node.type !== 'footnoteDefinition' ? node.children.flatMap(referencesIn) : [];
}

/** Markdown that shows this text as it stands: a quoted "5. 付款" must not become the first item of a list. */
export function verbatim(text: string): string {
  return text
    .replace(/https?:\/\/[\w/.~%?=&#:+-]+|[\\*`~|&<]/g, (part) => (part.length > 1 ? part : `\\${part}`))
    .replaceAll('](', ']\\(')
    .replace(/^[ \t]*(?=#|>|[-+=])/gm, '\\')
    .replace(/^[ \t]*(\d+)(?=[.)])/gm, '$1\\');
}

/** Markdown has no table without a head: who wants none leaves it blank. */
export function hasHeadline({ children: [head, ...others] }: Table): boolean {
  return others.length === 0 || head!.children.some((cell) => textOf(cell).trim() !== '');
}

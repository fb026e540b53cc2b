import { diffWordsWithSpace } from 'diff';
import { lowerNumbers } from '../../../common/raised-numbers.ts';
import { child, valueOf } from '../../../common/word-elements.ts';
import { WordStyles } from '../../../common/word-styles.ts';
import { isWord, named, parseBody, rootOf, symbolText } from './docx-text.ts';
import { placesOfPassages } from './read-docx.ts';
import { readDocxParts, replaceDocxBody } from './docx-package.ts';
import { changeEach, type TextChange } from './text-change.ts';
import { refitTables } from './word-tables.ts';
import { descendants, startOf, type XmlElement } from './xml.ts';

/** A passage beside one of these can't be replaced without harm to what the element stands for. */
const fragile = new Set(
  'ins del moveFrom moveTo fldChar fldSimple drawing sdt commentRangeStart commentRangeEnd hyperlink'.split(' '),
);

/** What is taken out besides: whole passages, by their numbers, and the printed numbers of sources, `[1]` up to this. */
export interface LeftOut {
  passages: readonly number[];
  sources: number;
}

/** Replaces quotations in a DOCX file, one after the other, and leaves every other byte of its parts as it is. */
export async function patchDocx(
  bytes: Uint8Array,
  changes: readonly TextChange[],
  leftOut?: LeftOut,
): Promise<Uint8Array> {
  const places = leftOut || changes.some(({ passages }) => passages) ? await placesOfPassages(bytes) : [];
  const styles = await readDocxParts(bytes, async (parts) => new WordStyles(rootOf(await parts.related('styles'))));
  return replaceDocxBody(bytes, (xml) => {
    // No edit adds or removes a paragraph before the end, so their numbers stay true.
    const paragraphs = [...descendants(parseBody(xml))].filter((element) => isWord(element, 'p'));
    const numberOf = new Map(paragraphs.map(({ tagEnd }, index) => [tagEnd, index]));
    const paragraphsOf = (passages: readonly number[]) =>
      new Set(passages.map((passage) => numberOf.get(places[passage - 1] ?? -1)));
    const edited = changeEach(xml, changes, (text, { quote, replacement, passages, isOnce }) =>
      replaceQuote(text, quote, replacement, passages && paragraphsOf(passages), isOnce),
    );
    const bare = leftOut ? without(edited, paragraphsOf(leftOut.passages), leftOut.sources) : edited;
    return splitParagraphs(refitTables(xml, withoutGone(bare)), styles);
  });
}

/** Stands for the text of a paragraph that is to be taken out. Either sign alone may have been pasted into a document. */
const gone = '\u2029\u2028';

/** A clause that was deleted would leave its number behind. */
function withoutGone(xml: string): string {
  if (!xml.includes(gone)) return xml;
  return [...descendants(parseBody(xml))]
    .filter((element) => isWord(element, 'p') && isGone(element))
    .reduceRight((source, element) => source.slice(0, startOf(source, element)) + source.slice(element.end), xml);
}

const isGone = (paragraph: XmlElement) => [...descendants(paragraph)].map(textOf).join('') === gone;

/** What a paragraph may hold besides its words. Notes, pictures and formulas aren't taken out with them. */
const plainParts = new Set(
  'pPr r rPr t tab br cr noBreakHyphen sym bookmarkStart bookmarkEnd proofErr lastRenderedPageBreak'.split(' '),
);

/** A cell needs a paragraph, as two tables do between them; a page's looks end with theirs, and a mark may end elsewhere. */
function canBeTakenOut(root: XmlElement, paragraph: XmlElement): boolean {
  const parent = [...descendants(root)].find(({ children }) => children.includes(paragraph));
  const siblings = parent?.children.filter((one) => typeof one === 'object') ?? [];
  const place = siblings.indexOf(paragraph);
  const count = (name: string) => named(paragraph, name).length;
  const parts = [paragraph, ...named(paragraph, 'r')].flatMap(({ children }) => children);
  return (
    parts.every((part) => typeof part === 'string' || plainParts.has(part.name)) &&
    [siblings[place - 1], siblings[place + 1]].some((other) => other && isWord(other, 'p') && !isGone(other)) &&
    !child(child(paragraph, 'pPr'), 'sectPr') &&
    count('bookmarkStart') === count('bookmarkEnd')
  );
}

/** Where the new words of an edit begin a paragraph of their own. Unicode has this sign for it, and no office program writes it. */
const newParagraph = '\u2029';

/**
 * A new claim in a pleading is a paragraph like the one before it, with its indent and its number, not a line in it. Behind a
 * heading it is one like those of the text.
 */
function splitParagraphs(xml: string, styles: WordStyles): string {
  if (!xml.includes(newParagraph)) return xml;
  const root = parseBody(xml);
  const paragraphs = [...descendants(root)].filter((element) => isWord(element, 'p'));
  const texts = paragraphs.flatMap((paragraph) =>
    named(paragraph, 'r').flatMap((run) => named(run, 't').map((text) => ({ paragraph, run, text }))),
  );
  return (
    texts
      .filter(({ text }) => textOf(text).includes(newParagraph))
      // From the end on, so that the places of the earlier ones stay true. A text box has paragraphs within a paragraph.
      .toSorted((one, other) => other.text.end - one.text.end)
      .reduce((source, { paragraph, run, text }) => {
        const [tag, runTag, textTag] = [paragraph, run, text].map((element) => nameAt(xml, element));
        const model = isHeading(paragraph, styles) ? textNear(root, paragraph, styles) : { paragraph, run };
        const looks = [child(model?.paragraph, 'pPr'), child(model?.run, 'rPr')].map((element) =>
          sourceOf(xml, element),
        );
        const next = `</${textTag}></${runTag}></${tag}><${tag}>${looks[0]}<${runTag}>${looks[1]}<${textTag} xml:space="preserve">`;
        const words = source.slice(text.tagEnd, text.end).replaceAll(newParagraph, next);
        return source.slice(0, text.tagEnd) + words + source.slice(text.end);
      }, xml)
  );
}

/** In many contracts the clauses themselves have the styles of headings, for the sake of their numbers. */
const isClause = /[.;:,。；：，](?: *(?:and|or|且|或|以及))?\s*$/;

function isHeading(paragraph: XmlElement, styles: WordStyles): boolean {
  const [words = ''] = [...descendants(paragraph)].map(textOf).join('').split(newParagraph);
  const style = valueOf(child(child(paragraph, 'pPr'), 'pStyle'));
  return styles.find(style, 'isHeading') === true && !isClause.test(words);
}

/** The next paragraph of the text itself, or else the last one before. */
function textNear(root: XmlElement, heading: XmlElement, styles: WordStyles) {
  const siblings = [...descendants(root)].find(({ children }) => children.includes(heading))?.children ?? [];
  const texts = siblings.flatMap((paragraph, place) => {
    if (typeof paragraph === 'string' || !isWord(paragraph, 'p') || isHeading(paragraph, styles)) return [];
    const run = named(paragraph, 'r').find((one) => named(one, 't').length > 0);
    return run ? [{ paragraph, run, place }] : [];
  });
  return texts.find(({ place }) => place > siblings.indexOf(heading)) ?? texts.at(-1);
}

/** A page's looks end with their paragraph, and what stands in something else can't end it. */
function canBeSplit(paragraph: XmlElement, texts: readonly XmlElement[]): boolean {
  const own = new Set(named(paragraph, 'r').flatMap(({ children }) => children));
  return !child(child(paragraph, 'pPr'), 'sectPr') && texts.every((text) => own.has(text));
}

const nameAt = (source: string, element: XmlElement) =>
  /^<([^\s/>]+)/.exec(source.slice(startOf(source, element)))![1]!;
const sourceOf = (source: string, element: XmlElement | undefined) =>
  element ? source.slice(startOf(source, element), element.end) : '';

function without(xml: string, gone: ReadonlySet<number | undefined>, sources: number): string {
  const paragraphs = [...descendants(parseBody(xml))].filter((element) => isWord(element, 'p'));
  // From the end on, so that the places of the earlier ones stay true.
  return paragraphs.reduceRight((source, paragraph, index) => {
    if (gone.has(index)) return source.slice(0, startOf(source, paragraph)) + source.slice(paragraph.end);
    const texts = [...descendants(paragraph)].filter((element) => isWord(element, 't'));
    return texts.reduceRight((text, element) => {
      const words = textOf(element);
      const bare = words.replace(/ *\[(\d{1,4})\]/g, (mark, number: string) => (Number(number) <= sources ? '' : mark));
      return bare === words ? text : writeText(text, element, bare);
    }, source);
  }, xml);
}

/** `meant` are the numbers of the paragraphs that are looked through. */
export function replaceQuote(
  xml: string,
  quote: string,
  replacement: string,
  meant?: ReadonlySet<number | undefined>,
  isOnce = false,
): string {
  const wanted = evenBlanks(quote);
  const root = parseBody(xml);
  const places = [...descendants(root)]
    .filter((element) => isWord(element, 'p'))
    .filter((_, index) => meant?.has(index) ?? true)
    .map((paragraph) => {
      const texts = [...descendants(paragraph)].filter((element) => textOf(element) !== '');
      const whole = evenBlanks(texts.map(textOf).join(''));
      return { paragraph, texts, whole, start: whole.indexOf(wanted) };
    })
    .filter(({ start }) => start >= 0);
  const [place] = places;
  // Only agents quote them: windows draw the line.
  if (!place && /\[-|-\]/.test(quote)) {
    throw new Error('[-…-] 标出文件中已划掉的文字，文件里没有这个记号：只引用它前面或后面的文字');
  }
  // What is read there comes from a formula, a box or a page that was put in, and isn't text of the file.
  if (!place && isOnce) throw new Error(tooComplex);
  if (!place || places.length > 1 || place.whole.includes(wanted, place.start + 1)) {
    throw new Error('选区跨段落、重复或已变化，请选择唯一段落内的文字');
  }
  const { paragraph, texts, start } = place;
  const isFragile = (element: XmlElement) => fragile.has(element.name) && isWord(element, element.name);
  if ([...descendants(paragraph)].some(isFragile) || isSaidElsewhere(root, paragraph)) throw new Error(tooComplex);
  const text = texts.map(textOf).join('');
  const isEmptied = replacement === '' && /^ *$/.test(text.slice(0, start) + text.slice(start + quote.length));
  const edits =
    isEmptied && canBeTakenOut(root, paragraph)
      ? editsOf(texts, 0, text, gone, gone)
      : editsOf(texts, start, quote, replacement, canBeSplit(paragraph, texts) ? newParagraph : '\n');
  // From the end on, so that the places of the earlier elements stay true.
  return edits.reduceRight((source, { element, text }) => writeText(source, element, text), xml);
}

/**
 * Text boxes say the same once more for older programs, and a control may show what is stored in another part: Word would
 * put that back.
 */
function isSaidElsewhere(root: XmlElement, paragraph: XmlElement): boolean {
  return [...descendants(root)]
    .filter((one) => one.name === 'AlternateContent' || child(child(one, 'sdtPr'), 'dataBinding'))
    .some(({ tagEnd, end }) => tagEnd < paragraph.tagEnd && end >= paragraph.end);
}

const tooComplex = '选区包含修订、批注、域或复杂结构，请使用 Word/WPS 修改；原文件已保留';

/**
 * Tabs and line breaks are marked as blanks of another kind than the file has, and raised numbers are read as signs of their
 * own. Each stays one character.
 */
const evenBlanks = (text: string) => lowerNumbers(text).replace(/\s/g, ' ');

interface Edit {
  element: XmlElement;
  text: string;
}

/** Something of a paragraph that stands for characters, and the place of the first one. */
interface Piece extends Edit {
  at: number;
}

/** `lineEnd` stands for the ends of lines in words that replace others without any. */
function editsOf(
  elements: readonly XmlElement[],
  start: number,
  quote: string,
  replacement: string,
  lineEnd: string,
): Edit[] {
  const end = start + quote.length;
  let offset = 0;
  const pieces = elements.map((element): Piece => {
    const text = textOf(element);
    offset += text.length;
    return { element, text, at: offset - text.length };
  });
  const isMark = ({ element, text }: Piece) => !isWord(element, 't') && /^[\t\n]$/.test(text);
  const marks = pieces.filter((piece) => isMark(piece) && piece.at >= start && piece.at < end);
  const places = [start - 1, ...marks.map(({ at }) => at), end];
  const words = replacement.split(/[\t\n\u2003]/);
  const partOf = (from: number, to: number, text: string): Part => {
    return { from, to, before: quote.slice(from - start, to - start), text };
  };
  const parts = words.map((text, index) => partOf(places[index]! + 1, places[index + 1]!, text));
  const kinds = Array.from(replacement.matchAll(/[\t\n\u2003]/g), ([sign]) => sign === '\n');
  const hasSame = kinds.length === marks.length && marks.every(({ text }, index) => (text === '\n') === kinds[index]);
  // The tabs and line breaks that the new words have too stay as they are.
  if (hasSame && parts.every(({ from, to, text }) => to > from || text === '')) {
    return editsOfParts(pieces, parts);
  }
  const [line = '', ...further] = replacement.replaceAll('\u2003', '\t').split(/\r?\n/);
  const cells = line.split('\t');
  // A clause whose number is typed before a tab: what is added behind it is a clause, too.
  if (further.length > 0 && cells.length === marks.length + 1 && marks.every(({ text }) => text === '\t')) {
    cells.push([cells.pop(), ...further].join(lineEnd));
    const kept = cells.map((text, index) => partOf(places[index]! + 1, places[index + 1]!, text));
    if (kept.every(({ from, to, text }) => to > from || text === '')) return editsOfParts(pieces, kept);
  }
  // A page or a column begins there.
  if (marks.some(({ element }) => element.attributes['w:type'])) throw new Error(tooComplex);
  const text = marks.length > 0 ? replacement.replaceAll('\u2003', '\t') : replacement.replace(/\r?\n/g, lineEnd);
  return editsOfParts(pieces, [partOf(start, end, text)]);
}

interface Change {
  from: number;
  to: number;
  text: string;
}

interface Part extends Change {
  /** As it was quoted, which tells a raised number from the digits of a sum. */
  before: string;
}

/**
 * New words look like those whose place they take, and the others keep their looks: who quotes a whole clause to correct a
 * sum in it doesn't want all of it as bold as its heading.
 */
function editsOfParts(pieces: readonly Piece[], parts: readonly Part[]): Edit[] {
  const changes = parts.flatMap(changedWords).map((change) => ({ ...change, home: homeOf(pieces, change) }));
  // Between two signs that are no text there is no place for words.
  if (changes.some(({ text, home }) => text !== '' && !home)) throw new Error(tooComplex);
  return pieces.flatMap((piece) => {
    const { element, at, text } = piece;
    const own = changes.filter(({ from, to, home }) => home === piece || (from < at + text.length && to > at));
    const placeOf = (place: number) => Math.min(Math.max(place - at, 0), text.length);
    const write = (before: string, { from, to, text: words, home }: (typeof own)[number]) =>
      before.slice(0, placeOf(from)) + (home === piece ? words : '') + before.slice(placeOf(to));
    return own.length > 0 ? [{ element, text: own.reduceRight(write, text) }] : [];
  });
}

/** The words of a part that aren't the same before and after. */
function changedWords(part: Part): Change[] {
  // Texts with more differences have little in common.
  const differences = diffWordsWithSpace(part.before, part.text, { maxEditLength: 1000 });
  if (!differences) return [part];
  const changed: Change[] = [];
  let at = part.from;
  let isKept = true;
  for (const { added, removed, value } of differences) {
    if (!added && !removed) {
      at += value.length;
      isKept = true;
      continue;
    }
    if (isKept) changed.push({ from: at, to: at, text: '' });
    isKept = false;
    const last = changed.at(-1)!;
    if (added) last.text += value;
    else last.to = at += value.length;
  }
  return changed;
}

/** Whose looks new words take: added ones go on like those before them, or begin what follows them. */
function homeOf(pieces: readonly Piece[], { from, to, text }: Change): Piece | undefined {
  const texts = pieces.filter(({ element }) => isWord(element, 't'));
  const touched = texts.find((piece) => from < piece.at + piece.text.length && to > piece.at);
  const before = texts.findLast((piece) => piece.at + piece.text.length === from);
  const behind = texts.find((piece) => piece.at === to);
  return touched ?? (text.startsWith(' ') ? (behind ?? before) : (before ?? behind));
}

/** What an element says by itself. The places of tabs in a paragraph's looks are no text. */
function textOf(element: XmlElement): string {
  if (isWord(element, 'tab')) return element.attributes['w:pos'] === undefined ? '\t' : '';
  if (isWord(element, 'br') || isWord(element, 'cr')) return '\n';
  if (isWord(element, 'noBreakHyphen')) return '-';
  if (isWord(element, 'sym')) return symbolText(element);
  return isWord(element, 't') ? element.children.filter((child) => typeof child === 'string').join('') : '';
}

function writeText(source: string, element: XmlElement, text: string): string {
  const start = startOf(source, element);
  if (!isWord(element, 't')) return source.slice(0, start) + source.slice(element.end);
  const [opening = '', name = ''] = /^<([^\s/>]+)/.exec(source.slice(start, element.tagEnd)) ?? [];
  const attributes = source
    .slice(start + opening.length, element.tagEnd)
    .replace(/\s*\/?>$/, '')
    .replace(/\s+xml:space\s*=\s*(?:"[^"]*"|'[^']*')/, '');
  const marked = (mark: string) => `</${name}><${name.replace(/t$/, mark)}/><${name} xml:space="preserve">`;
  const written = escapeXml(text).replace(/\r?\n/g, marked('br')).replaceAll('\t', marked('tab'));
  return `${source.slice(0, start)}${opening}${attributes} xml:space="preserve">${written}</${name}>${source.slice(element.end)}`;
}

function escapeXml(text: string): string {
  return (
    text
      // oxlint-disable-next-line no-control-regex -- XML has no way to write these
      .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g, '')
      .replaceAll('&', '&amp;')
      .replaceAll('<', '&lt;')
      .replaceAll('>', '&gt;')
  );
}

import { isWord, parseBody } from './docx-text.ts';
import { placesOfPassages } from './read-docx.ts';
import { replaceDocxBody } from './docx-package.ts';
import { refitTables } from './word-tables.ts';
import { descendants, type XmlElement } from './xml.ts';

/** A passage that touches one of these can't be replaced without harm to what the element stands for. */
const fragile = new Set(
  'ins del fldChar fldSimple drawing sdt commentRangeStart commentRangeEnd bookmarkStart bookmarkEnd hyperlink tab br'.split(
    ' ',
  ),
);

export interface TextChange {
  quote: string;
  replacement: string;
  /** The numbers of the passages in one of which the quotation stands, from 1. Without them it stands in the text once. */
  passages?: readonly number[];
}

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
  return replaceDocxBody(bytes, (xml) => {
    // No edit adds or removes a paragraph, so their numbers stay true.
    const paragraphs = [...descendants(parseBody(xml))].filter((element) => isWord(element, 'p'));
    const numberOf = new Map(paragraphs.map(({ tagEnd }, index) => [tagEnd, index]));
    const paragraphsOf = (passages: readonly number[]) =>
      new Set(passages.map((passage) => numberOf.get(places[passage - 1] ?? -1)));
    const edited = changes.reduce(
      (text, { quote, replacement, passages }) =>
        replaceQuote(text, quote, replacement, passages && paragraphsOf(passages)),
      xml,
    );
    return refitTables(xml, leftOut ? without(edited, paragraphsOf(leftOut.passages), leftOut.sources) : edited);
  });
}

function without(xml: string, gone: ReadonlySet<number | undefined>, sources: number): string {
  const paragraphs = [...descendants(parseBody(xml))].filter((element) => isWord(element, 'p'));
  // From the end on, so that the places of the earlier ones stay true.
  return paragraphs.reduceRight((source, paragraph, index) => {
    if (gone.has(index))
      return source.slice(0, source.lastIndexOf('<', paragraph.tagEnd - 1)) + source.slice(paragraph.end);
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
): string {
  const places = [...descendants(parseBody(xml))]
    .filter((element) => isWord(element, 'p'))
    .filter((_, index) => meant?.has(index) ?? true)
    .map((paragraph) => {
      const texts = [...descendants(paragraph)].filter((element) => isWord(element, 't'));
      const whole = texts.map(textOf).join('');
      return { paragraph, texts, whole, start: whole.indexOf(quote) };
    })
    .filter(({ start }) => start >= 0);
  const [place] = places;
  if (!place || places.length > 1 || place.whole.includes(quote, place.start + 1)) {
    throw new Error('选区跨段落、重复或已变化，请选择唯一段落内的文字');
  }
  if ([...descendants(place.paragraph)].some((element) => fragile.has(element.name) && isWord(element, element.name))) {
    throw new Error('选区包含修订、批注、域或复杂结构，请使用 Word/WPS 修改；原文件已保留');
  }

  const edits: { element: XmlElement; text: string }[] = [];
  const end = place.start + quote.length;
  let offset = 0;
  for (const element of place.texts) {
    const text = textOf(element);
    const [from, to] = [place.start - offset, end - offset];
    offset += text.length;
    if (from >= text.length || to <= 0) continue;
    // The first run that the quotation touches takes the new words, and gives them its looks.
    const inserted = edits.length === 0 ? replacement : '';
    edits.push({ element, text: text.slice(0, Math.max(from, 0)) + inserted + text.slice(Math.max(to, 0)) });
  }
  // From the end on, so that the places of the earlier elements stay true.
  return edits.reduceRight((source, { element, text }) => writeText(source, element, text), xml);
}

function textOf(element: XmlElement): string {
  return element.children.filter((child) => typeof child === 'string').join('');
}

function writeText(source: string, element: XmlElement, text: string): string {
  const start = source.lastIndexOf('<', element.tagEnd - 1);
  const [opening = '', name = ''] = /^<([^\s/>]+)/.exec(source.slice(start, element.tagEnd)) ?? [];
  const attributes = source
    .slice(start + opening.length, element.tagEnd)
    .replace(/\s*\/?>$/, '')
    .replace(/\s+xml:space\s*=\s*(?:"[^"]*"|'[^']*')/, '');
  const written = `${opening}${attributes} xml:space="preserve">${escapeXml(text)}</${name}>`;
  return source.slice(0, start) + written + source.slice(element.end);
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

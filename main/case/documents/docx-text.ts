import type { Anchor } from '../../../common/case.ts';
import { drawnFields, fieldCodes } from '../../../common/field-codes.ts';
import { fraction, power, root } from '../../../common/linear-formula.ts';
import { raiseNumbers } from '../../../common/raised-numbers.ts';
import { readableSigns, signOfSymbol } from '../../../common/symbol-fonts.ts';
import { child, childrenOf, isOn, valueOf } from '../../../common/word-elements.ts';
import type { Look } from '../../../common/word-styles.ts';
import { joinStruck, struck } from './marked-words.ts';
import { redlineOf } from './redline.ts';
import { descendants, parseXml, type XmlElement } from './xml.ts';

/** The namespace of a Word document's own elements, in the form everyone writes and in the strict one. */
const wordNamespaces = new Set([
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  'http://purl.oclc.org/ooxml/wordprocessingml/main',
]);

export function isWord(element: XmlElement, name: string): boolean {
  return element.name === name && wordNamespaces.has(element.uri);
}

/** The outermost element of a part that a document needn't have. */
export function rootOf(xml: string | undefined): XmlElement | undefined {
  return xml === undefined ? undefined : childrenOf(parseBody(xml))[0];
}

/** The text part of a document, which may have been made by anyone. */
export function parseBody(xml: string): XmlElement {
  try {
    return parseXml(xml);
  } catch (cause) {
    throw new Error('DOCX 正文结构异常，请用 Word/WPS 打开并另存后重试。', { cause });
  }
}

export interface DocxParagraph {
  text: string;
  /** The number that Word puts before it. */
  number?: string | undefined;
  cell?: Anchor['cell'];
  redline?: string | undefined;
  /** Where the paragraph's contents begin in the source. */
  place?: number;
}

/** What the text itself doesn't tell. */
export interface DocxContext {
  styles: { has(run: XmlElement, paragraph: XmlElement, look: Look): boolean };
  /** Asked for each paragraph in turn. */
  numberOf(paragraph: XmlElement): string | undefined;
  /** The paragraphs of another file that is put in here whole. */
  inserted(element: XmlElement): readonly DocxParagraph[];
  /** Told of each sign that leads to a note. */
  noted(reference: XmlElement): void;
}

/** The paragraphs of a text alone. */
export function paragraphs(xml: string): string[] {
  const nothing = () => undefined;
  const context = { styles: { has: () => false }, numberOf: nothing, inserted: () => [], noted: nothing };
  return readParagraphs(parseBody(xml), context).map(({ text }) => text);
}

/**
 * The paragraphs of a Word document as a reader sees them: without deleted and hidden passages, field codes and the
 * readings above characters. Automatic numbers stand beside the text: a quotation is looked for where they aren't.
 */
export function readParagraphs(root: XmlElement, context: DocxContext): DocxParagraph[] {
  const found: DocxParagraph[] = [];
  const markOf = (part: XmlElement) => part.attributes['w:fldCharType'];
  const codes = fieldCodes(partsOfText(root), markOf);
  const signs = drawnFields(partsOfText(root), markOf, ({ name, children }) =>
    name === 'instrText' ? wordsOf(children) : '',
  );
  let rows = 0;
  const readBlocks = (element: XmlElement, row?: { number: number; width: number }, cell?: Anchor['cell']) => {
    /** The paragraph that the next one continues, because somebody deleted the mark between them. */
    let continued: DocxParagraph | undefined;
    for (const child of shownChildren(element)) {
      if (child.name === 'altChunk') found.push(...context.inserted(child));
      if (isDeletedRow(child)) {
        for (const element of descendants(child)) if (isWord(element, 'p')) context.numberOf(element);
        const redline = redlineOf(child);
        if (redline !== undefined) found.push({ text: '', redline });
        continue;
      }
      if (isWord(child, 'tr')) {
        readBlocks(child, { number: ++rows, width: columnsOf(child, 'trPr', 'gridBefore') ?? 0 });
        continue;
      }
      if (row && isWord(child, 'tc')) {
        readBlocks(child, undefined, { row: row.number, column: row.width + 1 });
        row.width += columnsOf(child, 'tcPr', 'gridSpan') || 1;
        continue;
      }
      if (!isWord(child, 'p')) {
        readBlocks(child, row, cell);
        continue;
      }
      const textBoxes: XmlElement[] = [];
      // Word counts what was taken out until that is accepted, and so does the window.
      const number = context.numberOf(child);
      const paragraph: DocxParagraph = continued ?? { text: '', number, place: child.tagEnd, ...(cell && { cell }) };
      if (!continued) found.push(paragraph);
      paragraph.number ??= number;
      paragraph.text = joinStruck(paragraph.text + textOf(child, child, { ...context, codes, signs }, textBoxes));
      paragraph.redline = [paragraph.redline, redlineOf(child)].filter(Boolean).join('；') || undefined;
      // Of a clause that was taken out as a whole nothing is left that the next one could continue.
      continued = hasDeletedMark(child) && paragraph.text.trim() !== '' ? paragraph : undefined;
      textBoxes.forEach((box) => readBlocks(box));
    }
  };
  readBlocks(root);
  return found;
}

/** How many columns of the table a cell takes, or a row leaves out at its beginning. */
function columnsOf(element: XmlElement, properties: string, name: string): number | undefined {
  const count = Number(valueOf(child(child(element, properties), name)));
  return count >= 0 && count <= 100 ? count : undefined;
}

/** What stands for characters, and the marks of fields between it. */
function* partsOfText(root: XmlElement): Generator<XmlElement> {
  for (const element of descendants(root))
    if (textSigns.has(element.name) || /^(fldChar|instrText)$/.test(element.name)) yield element;
}

const noteSigns = new Set(['footnoteReference', 'endnoteReference', 'commentReference']);

interface TextContext extends DocxContext {
  /** What fields are made from. */
  codes: ReadonlySet<XmlElement>;
  /** What fields without a result show, by their ends. */
  signs: ReadonlyMap<XmlElement, string>;
}

function textOf(element: XmlElement, paragraph: XmlElement, context: TextContext, textBoxes: XmlElement[]): string {
  const inner = (part: XmlElement | undefined) => (part ? textOf(part, paragraph, context, textBoxes) : '');
  let text = '';
  for (const child of shownChildren(element)) {
    const has = (look: Look) => child.name === 'r' && context.styles.has(child, paragraph, look);
    if (has('isHidden')) continue;
    if (noteSigns.has(child.name)) context.noted(child);
    if (child.name === 'txbxContent') textBoxes.push(child);
    else if (!context.codes.has(child)) {
      const words = context.signs.get(child) ?? ownText(child, element) ?? formulaText(child, inner) ?? inner(child);
      text += has('isStruck') ? struck(words) : has('isRaised') ? raiseNumbers(words) : words;
    }
  }
  return text;
}

const textSigns = new Set(['t', 'tab', 'ptab', 'br', 'cr', 'noBreakHyphen', 'sym']);

const wordsOf = (children: XmlElement['children']) => children.filter((child) => typeof child === 'string').join('');

/** What stands for characters; nothing for elements that only hold others. */
function ownText(element: XmlElement, run: XmlElement): string | undefined {
  switch (element.name) {
    case 't': {
      return readableSigns(wordsOf(element.children), child(child(run, 'rPr'), 'rFonts')?.attributes['w:ascii']);
    }
    case 'tab':
    case 'ptab':
      return '\t';
    case 'br':
    case 'cr':
      return '\n';
    case 'noBreakHyphen':
      return '-';
    // Letters drawn as a figure, such as "DRAFT" across the page.
    case 'textpath':
      return element.attributes['string'];
    case 'sym':
      return symbolText(element);
    case 'fldChar':
      return answerOf(child(element, 'ffData'));
    default:
      return undefined;
  }
}

/** A letter of a symbol font, as every program knows it. */
export function symbolText({ attributes }: XmlElement): string {
  return signOfSymbol(attributes['w:font'] ?? '', Number.parseInt(attributes['w:char'] ?? '', 16)) ?? '';
}

/** Forms of the older kind keep beside the text what was ticked or chosen. */
function answerOf(form: XmlElement | undefined): string {
  const box = child(form, 'checkBox');
  if (box) return (isOn(child(box, 'checked')) ?? isOn(child(box, 'default'))) ? '☒' : '☐';
  const list = child(form, 'ddList');
  const chosen = Number(valueOf(child(list, 'result')) ?? valueOf(child(list, 'default')) ?? 0);
  return valueOf(named(list, 'listEntry')[chosen]) ?? '';
}

/** A formula as a line. Nothing for what isn't one. */
function formulaText(element: XmlElement, inner: (part: XmlElement | undefined) => string): string | undefined {
  if (!element.uri.endsWith('/math')) return undefined;
  const part = (name: string) => inner(child(element, name));
  const sign = (name: string) => child(child(element, `${element.name}Pr`), name)?.attributes['m:val'];
  switch (element.name) {
    case 'f':
      return fraction(part('num'), part('den'));
    case 'sSup':
      return power(part('e'), part('sup'));
    case 'sSubSup':
      return power(part('e') + part('sub'), part('sup'));
    case 'rad':
      return root(part('e'), part('deg'));
    case 'd':
      return (sign('begChr') ?? '(') + inner(element) + (sign('endChr') ?? ')');
    case 'nary':
      return (sign('chr') ?? '∫') + inner(element);
    default:
      return undefined;
  }
}

/** Elements whose text is not part of what is read. */
const unread = new Set(['del', 'moveFrom', 'instrText', 'delText', 'rt', 'pPr', 'rPr', 'tblPr', 'sectPr', 'Fallback']);

function shownChildren(element: XmlElement): XmlElement[] {
  const elements = element.children.filter((child) => typeof child !== 'string');
  // The same content for programs of different ages.
  if (element.name === 'AlternateContent') return elements.filter(({ name }) => name === 'Choice').slice(0, 1);
  return elements.filter((child) => !unread.has(child.name));
}

/** An element's own part of that name. */
export function named(parent: XmlElement | undefined, name: string): XmlElement[] {
  return (parent?.children ?? []).filter((one): one is XmlElement => typeof one !== 'string' && isWord(one, name));
}

function isDeletedRow(element: XmlElement): boolean {
  return element.name === 'tr' && hasPath(element, 'trPr', 'del');
}

function hasDeletedMark(paragraph: XmlElement): boolean {
  return hasPath(paragraph, 'pPr', 'rPr', 'del');
}

function hasPath(element: XmlElement, name?: string, ...rest: string[]): boolean {
  if (name === undefined) return true;
  return element.children.some((child) => typeof child !== 'string' && child.name === name && hasPath(child, ...rest));
}

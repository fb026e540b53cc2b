import { posix } from 'node:path';
import { shortenLine } from '../../../base/shorten-line.ts';
import { ClauseNumbers } from '../../../common/clause-numbers.ts';
import { insertedParagraphs } from '../../../common/html-text.ts';
import { child, isOn, valueOf } from '../../../common/word-elements.ts';
import { WordStyles } from '../../../common/word-styles.ts';
import { type DocxParts, readDocxParts } from './docx-package.ts';
import { type DocxContext, type DocxParagraph, named, parseBody, readParagraphs, rootOf } from './docx-text.ts';
import { descendants, type XmlElement } from './xml.ts';
import type { Block } from './block.ts';

/**
 * The passages of a Word document: its paragraphs, and behind them its notes, what people remarked in its margin, and what
 * stands above and below its pages, so that these move no paragraph's number.
 */
export async function readDocx(bytes: Uint8Array): Promise<{ blocks: Block[]; pictures: number }> {
  return readDocxParts(bytes, async (parts) => {
    const references: XmlElement[] = [];
    const root = parseBody(parts.body);
    const paragraphs = await readText(parts, root, (reference) => references.push(reference));
    const notes = [
      ...(await readNotes(parts, 'footnote', references)),
      ...(await readNotes(parts, 'endnote', references)),
      ...(await readNotes(parts, 'comment', references, root)),
    ];
    const attached = (await attachedFiles(parts, root)).map((text, index) => ({ text, label: `附件 ${index + 1}` }));
    const blocks = [...paragraphBlocks(paragraphs), ...notes, ...(await readEdges(parts, root)), ...attached];
    return { blocks, pictures: picturesIn(root) };
  });
}

/**
 * Screenshots of a chat are often put into a Word file, charts of who owns whom are diagrams, and those of figures keep these
 * elsewhere: nobody has read them. Older programs draw them another way.
 */
function picturesIn(root: XmlElement): number {
  const names = Array.from(descendants(root), ({ name }) => name);
  return Math.max(
    ...[/^(blip|relIds|chart)$/, /^imagedata$/].map((kind) => names.filter((name) => kind.test(name)).length),
  );
}

/** The names of spreadsheets and other files that somebody put into the text, of which it shows a picture at most. */
async function attachedFiles(parts: DocxParts, root: XmlElement): Promise<string[]> {
  const names: string[] = [];
  for (const { name, attributes } of descendants(root)) {
    const kind = attributes['ProgID'] ?? '';
    // Formulas of older programs are objects, too.
    if (name !== 'OLEObject' || /^Equation/i.test(kind)) continue;
    const part = await parts.linked(attributes['r:id'] ?? '');
    if (part) names.push([posix.basename(part.name), kind && `(${kind})`].filter(Boolean).join(' '));
  }
  return names;
}

/** Where the paragraph of each passage of the text begins in the source, the first passage first. */
export async function placesOfPassages(bytes: Uint8Array): Promise<(number | undefined)[]> {
  const paragraphs = await readDocxParts(bytes, (parts) => readText(parts, parseBody(parts.body), () => undefined));
  return paragraphs.flatMap((paragraph) => partsOf(paragraph).map(() => paragraph.place));
}

async function readText(
  parts: DocxParts,
  root: XmlElement,
  noted: (reference: XmlElement) => void,
): Promise<DocxParagraph[]> {
  const styles = new WordStyles(rootOf(await parts.related('styles')));
  const numbers = new ClauseNumbers(rootOf(await parts.related('numbering')), styles);
  const numberOf = (paragraph: XmlElement) => {
    const properties = child(paragraph, 'pPr');
    const numbering = child(properties, 'numPr');
    const [list, level] = ['numId', 'ilvl'].map((name) => valueOf(child(numbering, name)));
    const style = valueOf(child(properties, 'pStyle'));
    const number = numbers.next({ style, list, level: level === undefined ? undefined : Number(level) });
    return number?.replace(/[.、．:：]$/, '') || undefined;
  };
  const inserted = new Map<XmlElement, DocxParagraph[]>();
  for (const element of descendants(root)) {
    if (element.name === 'altChunk') inserted.set(element, await readInserted(parts, element));
  }
  return readParagraphs(root, {
    styles,
    numberOf,
    inserted: (element) => inserted.get(element) ?? [],
    noted,
  });
}

/** Web systems put a whole page into an otherwise empty document; Word takes it in when the document is saved. */
async function readInserted(parts: DocxParts, element: XmlElement): Promise<DocxParagraph[]> {
  const part = await parts.linked(element.attributes['r:id'] ?? '');
  if (!part) return [];
  const { name, bytes } = part;
  if (/\.docx$/i.test(name))
    return readDocxParts(bytes, (inner) => readText(inner, parseBody(inner.body), () => undefined));
  const paragraphs = insertedParagraphs(name, bytes);
  if (!paragraphs) {
    throw new Error('DOCX 中嵌入了无法直接读取的内容，请用 Word/WPS 打开并另存后重新导入。');
  }
  return paragraphs.map((text) => ({ text }));
}

/** Of an author, and of the words that a remark stands beside. */
const longestName = 30;

const noteLabels = { footnote: '脚注', endnote: '尾注', comment: '批注' } as const;

/** Only what the text leads to, in the order and with the numbers that a reader finds. */
async function readNotes(
  parts: DocxParts,
  kind: keyof typeof noteLabels,
  references: readonly XmlElement[],
  root?: XmlElement,
): Promise<Block[]> {
  const wanted = references
    .filter(({ name }) => name === `${kind}Reference`)
    .map(({ attributes }) => attributes['w:id']);
  const xml = wanted.length > 0 ? await parts.related(`${kind}s`) : undefined;
  if (xml === undefined) return [];
  const notes = new Map<string | undefined, XmlElement>();
  for (const element of descendants(parseBody(xml)))
    if (element.name === kind) notes.set(element.attributes['w:id'], element);
  const context = await besideText(parts);
  const remarkedOn = root ? remarkedTexts(root) : undefined;
  return wanted.flatMap((id, index) => {
    const note = notes.get(id);
    const text = note ? readParagraphs(note, context).map(({ text }) => text) : [];
    const whole = text.join('\n').trim();
    // "Not agreed" says nothing without who wrote it, and beside which words.
    const words = shortenLine(remarkedOn?.get(id) ?? '', longestName);
    const label = [
      `${noteLabels[kind]} ${index + 1}`,
      shortenLine(note?.attributes['w:author'] ?? '', longestName),
      words && `“${words}”`,
    ];
    return whole === '' ? [] : [{ text: whole, label: label.filter(Boolean).join(' · ') }];
  });
}

/** How what stands outside of the text itself is read. */
async function besideText(parts: DocxParts): Promise<DocxContext> {
  return {
    styles: new WordStyles(rootOf(await parts.related('styles'))),
    numberOf: () => undefined,
    inserted: () => [],
    noted: () => undefined,
  };
}

const edgeLabels = { headerReference: '页眉', footerReference: '页脚' } as const;

/** Headers and footers, each once: a contract's number, a letter's reference, "Draft". Those with page numbers only say nothing. */
async function readEdges(parts: DocxParts, root: XmlElement): Promise<Block[]> {
  const blocks: Block[] = [];
  const [context, settings] = [await besideText(parts), await parts.related('settings')];
  const seen = new Set<string | undefined>();
  const hasEven = isOn(child(rootOf(settings), 'evenAndOddHeaders'));
  for (const section of descendants(root)) {
    if (section.name !== 'sectPr') continue;
    for (const [name, label] of Object.entries(edgeLabels)) {
      for (const { attributes } of named(section, name)) {
        const kind = attributes['w:type'];
        if ((kind === 'first' && !isOn(child(section, 'titlePg'))) || (kind === 'even' && !hasEven)) continue;
        const id = attributes['r:id'];
        if (seen.has(id)) continue;
        seen.add(id);
        const part = await parts.linked(id ?? '');
        const paragraphs = part ? readParagraphs(parseBody(new TextDecoder().decode(part.bytes)), context) : [];
        const text = paragraphs
          .map((paragraph) => paragraph.text.trim())
          .filter(Boolean)
          .join('\n');
        if (!/\p{L}/u.test(text.replace(/[第共页]|\b(?:page|of)\b/gi, ''))) continue;
        const known = blocks.filter((block) => block.label.startsWith(label));
        if (known.some((block) => block.text === text)) continue;
        blocks.push({ text, label: `${label} ${known.length + 1}` });
      }
    }
  }
  return blocks;
}

/** The words that each remark stands beside, or their beginning. */
function remarkedTexts(root: XmlElement): ReadonlyMap<string | undefined, string> {
  const texts = new Map<string | undefined, string>();
  const open = new Set<string | undefined>();
  for (const { name, attributes, children } of descendants(root)) {
    if (name === 'commentRangeStart') open.add(attributes['w:id']);
    else if (name === 'commentRangeEnd') open.delete(attributes['w:id']);
    if (name !== 't') continue;
    const words = children.filter((child) => typeof child === 'string').join('');
    for (const id of open) {
      const text = (texts.get(id) ?? '') + words;
      texts.set(id, text);
      // More is not shown. Thousands of remarks on a whole document would take gigabytes.
      if (text.trim().length > longestName) open.delete(id);
    }
  }
  return texts;
}

/** A blank line parts passages also within a paragraph. */
function partsOf({ text }: DocxParagraph): string[] {
  return text
    .split(/\n\s*\n/)
    .map((part) => part.trim())
    .filter((part) => part !== '');
}

export function paragraphBlocks(paragraphs: readonly DocxParagraph[]): Block[] {
  const blocks: Block[] = [];
  /** What was taken out above the first passage. */
  let above = '';
  for (const paragraph of paragraphs) {
    const { number, cell } = paragraph;
    const parts = partsOf(paragraph);
    const redline = together(above, paragraph.redline);
    for (const [index, text] of parts.entries()) {
      const place = `第 ${blocks.length + 1} 段`;
      const label = number === undefined || index > 0 ? place : `${place} · ${number}`;
      blocks.push({ text, label, ...(cell && { cell }), ...(redline && index === 0 && { redline }) });
    }
    if (parts.length > 0) above = '';
    else if (paragraph.redline) {
      // Of a paragraph that was taken out as a whole nothing is left but this.
      const gone = [number, paragraph.redline].filter(Boolean).join(' ');
      const before = blocks.at(-1);
      if (before) before.redline = together(before.redline, `其后${gone}`);
      else above = together(above, `其前${gone}`);
    }
  }
  return blocks;
}

const together = (...redlines: (string | undefined)[]) => redlines.filter(Boolean).join('；');

import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { shortenLine } from '../../../base/shorten-line.ts';
import type { DrawnPage } from '../../../common/pdf-signs.ts';
import { remarkSign } from '../../../common/pdf-text.ts';
import { wordsOf } from '../../../common/pdf-words.ts';
import { joinLines, type TypedText } from './page-text.ts';

/** What the reader of PDF files tells of a form's field or of a text that was typed onto a page. */
interface Annotation {
  id: string;
  subtype: string;
  annotationFlags: number;
  rect: number[];
  contentsObj?: { str: string };
  titleObj?: { str: string };
  /** The words that are marked. */
  overlaidText?: string;
  file?: { filename: string };
  inReplyTo?: string | null;
  fieldType?: string;
  fieldValue?: string | string[] | null;
  password?: boolean;
  checkBox?: boolean;
  radioButton?: boolean;
  exportValue?: string;
  buttonValue?: string;
  options?: { exportValue: string; displayValue: string }[];
}

const invisible = 0b100011;

/** Marks and notes that a reader opens to see what somebody remarked. */
const markings = new Set('Text Highlight Underline Squiggly StrikeOut Caret Square Circle Line Ink Polygon'.split(' '));

export interface AddedTexts {
  /** Filled into the page's form and typed onto it, as far as it is shown. */
  typed: TypedText[];
  /** What people remarked on the page, with their names, and what was stamped on it. */
  remarks: string[];
  /** The names of files that hang on the page. */
  files: string[];
}

/** Of the words that a remark stands beside. */
const longestWords = 30;

export async function addedTexts(page: PDFPageProxy, { added }: DrawnPage): Promise<AddedTexts> {
  const all = (await page.getAnnotations()) as Annotation[];
  // Answers to a remark have no mark of their own on the page, and stand below it in the list of remarks.
  const shown = all.filter(({ annotationFlags, inReplyTo }) => (annotationFlags & invisible) === 0 || inReplyTo);
  // Their words may stand nowhere else.
  const looks = new Map(Array.from(added, ([id, signs]) => [id, joinLines(wordsOf(signs)).trim()]));
  const typed = shown
    .map((annotation) => ({ text: textOf(annotation, looks).replace(/\r\n?/g, '\n').trim(), place: annotation.rect }))
    .filter(({ text }) => text !== '');
  const remarks = shown.flatMap(({ id, subtype, contentsObj, titleObj, overlaidText }) => {
    if (subtype === 'Stamp') return (looks.get(id) ?? contentsObj?.str.trim()) || [];
    const remark = markings.has(subtype) ? contentsObj?.str.trim() : '';
    // "Not agreed" says nothing without who wrote it, and beside which words.
    const words = shortenLine(overlaidText?.trim() ?? '', longestWords);
    const source = [titleObj?.str, words && `“${words}”`].filter(Boolean).join(' · ');
    return remark ? `${source && `${source}: `}${remark}` : [];
  });
  const files = shown.flatMap(({ file }) => file?.filename ?? []);
  return { typed, remarks: remarks.map((remark) => remarkSign + remark), files };
}

function textOf(annotation: Annotation, looks: ReadonlyMap<string, string>): string {
  const { id, subtype, fieldType, fieldValue } = annotation;
  if (subtype === 'FreeText') return annotation.contentsObj?.str || (looks.get(id) ?? '');
  if (subtype !== 'Widget' || annotation.password) return '';
  if (annotation.checkBox) return fieldValue === annotation.exportValue ? '☑' : '☐';
  if (annotation.radioButton) return fieldValue === annotation.buttonValue ? '☑' : '☐';
  const values = [fieldValue ?? []].flat().filter(Boolean);
  // Signatures, and fields that only show their answer.
  if (fieldType === 'Sig' || values.length === 0) return looks.get(id) ?? '';
  if (fieldType === 'Tx') return shownNumber(values.join('\n'), looks.get(id) ?? '');
  if (fieldType !== 'Ch') return '';
  const shown = new Map(annotation.options?.map(({ exportValue, displayValue }) => [exportValue, displayValue]));
  return values.map((value) => shown.get(value) ?? value).join('，');
}

/** Forms keep 0.05 and show 5 %, or a date in another order than it was typed in. */
function shownNumber(value: string, look: string): string {
  const isAlike = look.replace(/\s/g, '') === value.replace(/\s/g, '');
  return !isAlike && /\d/.test(look) && /^[\d\s.,/-]+$/.test(value) ? look : value;
}

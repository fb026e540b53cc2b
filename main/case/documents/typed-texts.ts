import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { remarkSign } from '../../../common/pdf-text.ts';
import type { TypedText } from './page-text.ts';

/** What the reader of PDF files tells of a form's field or of a text that was typed onto a page. */
interface Annotation {
  subtype: string;
  annotationFlags: number;
  rect: number[];
  contentsObj?: { str: string };
  titleObj?: { str: string };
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
  /** What people remarked on the page, with their names. */
  remarks: string[];
}

export async function addedTexts(page: PDFPageProxy): Promise<AddedTexts> {
  const all = (await page.getAnnotations()) as Annotation[];
  const shown = all.filter(({ annotationFlags }) => (annotationFlags & invisible) === 0);
  const typed = shown
    .map((annotation) => ({ text: textOf(annotation).replace(/\r\n?/g, '\n').trim(), place: annotation.rect }))
    .filter(({ text }) => text !== '');
  const remarks = shown
    .filter(({ subtype, contentsObj }) => markings.has(subtype) && contentsObj?.str.trim())
    .map(
      ({ titleObj, contentsObj }) =>
        `${remarkSign}${titleObj?.str ? `${titleObj.str}: ` : ''}${contentsObj!.str.trim()}`,
    );
  return { typed, remarks };
}

function textOf(annotation: Annotation): string {
  const { subtype, fieldType, fieldValue } = annotation;
  if (subtype === 'FreeText') return annotation.contentsObj?.str ?? '';
  if (subtype !== 'Widget' || annotation.password) return '';
  if (annotation.checkBox) return fieldValue === annotation.exportValue ? '☑' : '☐';
  if (annotation.radioButton) return fieldValue === annotation.buttonValue ? '☑' : '☐';
  const values = [fieldValue ?? []].flat();
  if (fieldType === 'Tx') return values.join('\n');
  if (fieldType !== 'Ch') return '';
  const shown = new Map(annotation.options?.map(({ exportValue, displayValue }) => [exportValue, displayValue]));
  return values.map((value) => shown.get(value) ?? value).join('，');
}

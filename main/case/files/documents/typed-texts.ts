import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { TypedText } from './page-text.ts';

/** What the reader of PDF files tells of a form's field or of a text that was typed onto a page. */
interface Annotation {
  subtype: string;
  annotationFlags: number;
  rect: number[];
  contentsObj?: { str: string };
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

/** What people filled into a page's form and typed onto it, as far as it is shown. */
export async function typedTexts(page: PDFPageProxy): Promise<TypedText[]> {
  const annotations = (await page.getAnnotations()) as Annotation[];
  return annotations
    .filter(({ annotationFlags }) => (annotationFlags & invisible) === 0)
    .map((annotation) => ({ text: textOf(annotation).replace(/\r\n?/g, '\n').trim(), place: annotation.rect }))
    .filter(({ text }) => text !== '');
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

import { beside, valueOf } from './word-xml.ts';

/** The numbers of pages in headers and footers, which only who draws the pages can know. */

const signs = { PAGE: '\ue0f0', NUMPAGES: '\ue0f1' } as const;
const signOf = (code: string) => signs[/^\s*(PAGE|NUMPAGES)\b/.exec(code)?.[1] as keyof typeof signs];

/** Puts a sign where a header or footer has the number of its page, or of all. Answers whether it did. */
export function markPageNumbers(root: Element): boolean {
  let hasNumbers = false;
  const put = (place: Element, sign: string) => {
    beside(place, 't').textContent = sign;
    hasNumbers = true;
  };
  for (const simple of [...root.getElementsByTagNameNS('*', 'fldSimple')]) {
    const [first, ...others] = simple.getElementsByTagNameNS('*', 't');
    const sign = signOf(valueOf(simple, 'instr') ?? '');
    if (!first || sign === undefined) continue;
    put(first, sign);
    for (const text of [first, ...others]) text.remove();
  }
  /** The fields that are open, one in the other, each with its elements. */
  const open: { code: string; parts: Element[] }[] = [];
  for (const element of [...root.querySelectorAll('*')]) {
    if (!['fldChar', 'instrText', 't'].includes(element.localName)) continue;
    const type = valueOf(element, 'fldCharType');
    if (type === 'begin') open.push({ code: '', parts: [] });
    const field = open.at(-1);
    field?.parts.push(element);
    if (field && element.localName === 'instrText') field.code += element.textContent;
    if (type !== 'end' || !open.pop()) continue;
    const sign = signOf(field!.code);
    if (sign === undefined) continue;
    put(field!.parts[0]!, sign);
    for (const part of field!.parts) part.remove();
  }
  return hasNumbers;
}

/** `known` is the number of pages that the document had in the program that saved it. */
export function numberPages(body: Element, known: number): void {
  const sheets = body.querySelectorAll('section');
  for (const [index, sheet] of sheets.entries()) {
    for (const part of sheet.querySelectorAll(':scope > header, :scope > footer')) {
      const texts = body.ownerDocument.createTreeWalker(part, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const text = texts.currentNode as Text;
        if (!/[\ue0f0\ue0f1]/.test(text.data)) continue;
        text.data = text.data
          .replaceAll(signs.PAGE, String(index + 1))
          .replaceAll(signs.NUMPAGES, String(Math.max(sheets.length, known)));
      }
    }
  }
}

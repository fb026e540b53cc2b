import { beside, valueOf } from './word-xml.ts';

interface Section {
  type?: string;
  headerRefs?: readonly PartRef[];
  footerRefs?: readonly PartRef[];
}

interface PartRef {
  type: string;
}

interface Paragraph {
  type?: string;
  sectionProps?: Section;
  children?: { type: string; break?: string; children?: { type: string; break?: string }[] }[];
}

/**
 * The renderer goes on with a new section on the sheet of the one before, a wide schedule too, and gives it only the headers
 * and footers that it names itself.
 */
export function separateSections(body: { children?: readonly Paragraph[]; props?: Section }): void {
  const ends = body.children?.filter(({ sectionProps }) => sectionProps) ?? [];
  let before: Section | undefined;
  for (const [index, section] of [...ends.map((end) => end.sectionProps!), body.props ?? {}].entries()) {
    if (before) {
      section.headerRefs = inherited(before.headerRefs, section.headerRefs);
      section.footerRefs = inherited(before.footerRefs, section.footerRefs);
    }
    before = section;
    const last = ends[index - 1]?.children;
    // Not a new line, as in a signature.
    const hasBreak = last?.some(({ children }) => children?.some((part) => /page/i.test(part.break ?? '')));
    if (section.type !== 'continuous' && !hasBreak) {
      last?.push({ type: 'run', children: [{ type: 'break', break: 'page' }] });
    }
  }
}

function inherited(before: readonly PartRef[] = [], own: readonly PartRef[] = []): PartRef[] {
  return [...own, ...before.filter(({ type }) => !own.some((other) => other.type === type))];
}

/** The numbers of pages in headers and footers, which only who draws the pages can know. */

export const pageSigns = { PAGE: '\ue0f0', NUMPAGES: '\ue0f1' } as const;
const signOf = (code: string) => pageSigns[/^\s*(PAGE|NUMPAGES)\b/.exec(code)?.[1] as keyof typeof pageSigns];

/** Puts a sign where a header or footer has the number of its page, or of all. */
export function markPageNumbers(root: Element): void {
  const put = (place: Element, sign: string) => {
    beside(place, 't').textContent = sign;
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
          .replaceAll(pageSigns.PAGE, String(index + 1))
          .replaceAll(pageSigns.NUMPAGES, String(Math.max(sheets.length, known)));
      }
    }
  }
}

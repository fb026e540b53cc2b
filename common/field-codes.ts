/**
 * A Word field is written as what it is made from, then what it shows: { IF «F» = "F" "Ms" "Mr" } Ms. Fields stand within
 * the first part as well, with results that nobody sees.
 */

type FieldMark = 'begin' | 'separate' | 'end';

/** Of the parts of a text, in their order, those that no reader sees because a field is made from them. */
export function fieldCodes<Part>(parts: Iterable<Part>, markOf: (part: Part) => string | undefined): Set<Part> {
  const hidden = new Set<Part>();
  const open: Part[][] = [];
  /** Those of them whose results haven't begun. */
  const unshown: Part[][] = [];
  const begin = (codes: Part[]) => [open, unshown].forEach((fields) => fields.push(codes));
  const show = (codes: Part[] | undefined) => codes && unshown.at(-1) === codes && unshown.pop();
  for (const part of parts) {
    const mark = markOf(part) as FieldMark | undefined;
    if (mark === 'begin') begin([]);
    else if (mark === 'separate') show(open.at(-1));
    else if (mark === 'end') {
      const codes = open.pop() ?? [];
      show(codes);
      // One that never ends hides nothing: the rest of the document would be gone.
      for (const code of codes) hidden.add(code);
    } else unshown.at(-1)?.push(part);
  }
  return hidden;
}

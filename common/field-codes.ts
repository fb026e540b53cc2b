/**
 * A Word field is written as what it is made from, then what it shows: { IF «F» = "F" "Ms" "Mr" } Ms. Fields stand within
 * the first part as well, with results that nobody sees.
 */

type FieldMark = 'begin' | 'separate' | 'end';

/** Of the parts of a text, in their order, those that no reader sees because a field is made from them. */
export function fieldCodes<Part>(parts: Iterable<Part>, markOf: (part: Part) => string | undefined): Set<Part> {
  const hidden = new Set<Part>();
  const open: { codes: Part[]; isShown: boolean }[] = [];
  for (const part of parts) {
    const mark = markOf(part) as FieldMark | undefined;
    if (mark === 'begin') {
      open.push({ codes: [], isShown: false });
    } else if (mark === 'separate') {
      if (open.length > 0) open.at(-1)!.isShown = true;
    } else if (mark === 'end') {
      // One that never ends hides nothing: the rest of the document would be gone.
      for (const code of open.pop()?.codes ?? []) hidden.add(code);
    } else {
      open.findLast(({ isShown }) => !isShown)?.codes.push(part);
    }
  }
  return hidden;
}

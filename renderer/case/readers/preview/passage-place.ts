import { lowerNumbers } from '../../../../common/raised-numbers.ts';

/**
 * Texts are compared without what differs between a file and how it is drawn: white space, the signs for boxes and for words
 * that are struck out, and the height of numbers.
 */
export function comparable(text: string): string {
  return lowerNumbers(text).replace(/[\s\u00ad\u200b\u2610-\u2612\ue000-\uf8ff]+|\[-|-\]/g, '');
}

/** The first and the last of the drawn paragraphs that show a passage. */
export interface Place {
  first: number;
  last: number;
}

/**
 * Finds a passage among the paragraphs that are drawn. Both lists are `comparable` and in the document's order. Many
 * paragraphs say the same ("特此证明。"), so the one is meant that has as many equals before it as the passage has. A
 * paragraph that goes on over the page is drawn as two.
 */
export function findPlace(drawn: readonly string[], passages: readonly string[], index: number): Place | undefined {
  const passage = passages[index] ?? '';
  if (passage === '') return undefined;
  const text = drawn.join('');
  const starts = startsOf(drawn);
  const begins = new Set(starts);
  const placeOf = (from: number, length: number): Place => ({
    first: paragraphAt(starts, from),
    last: paragraphAt(starts, from + length - 1),
  });

  const found = occurrences(text, passage);
  const whole = found.filter((at) => begins.has(at) && begins.has(at + passage.length));
  const equalsBefore = passages.slice(0, index).filter((one) => one === passage).length;
  const counted = whole[equalsBefore];
  if (counted !== undefined) return placeOf(counted, passage.length);

  // The rest is taken from where the passage would stand if all were drawn as it was read.
  const lengthOf = (list: readonly string[]) => list.reduce((sum, one) => sum + one.length, 0);
  const expected = (lengthOf(passages.slice(0, index)) / lengthOf(passages)) * text.length;
  const nearest = (places: readonly number[]) =>
    places.toSorted((one, other) => Math.abs(one - expected) - Math.abs(other - expected))[0];
  const containing = nearest(whole.length > 0 ? whole : found);
  if (containing !== undefined) return placeOf(containing, passage.length);
  const beginning = passage.slice(0, 80);
  const begun = nearest(occurrences(text, beginning));
  return begun === undefined ? undefined : placeOf(begun, beginning.length);
}

function startsOf(drawn: readonly string[]): number[] {
  const starts = [0];
  for (const paragraph of drawn) starts.push(starts.at(-1)! + paragraph.length);
  return starts;
}

/** Of several that begin at the same place, all but the last are blank. */
function paragraphAt(starts: readonly number[], offset: number): number {
  return starts.findLastIndex((start) => start <= offset);
}

function occurrences(text: string, words: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1)) found.push(at);
  return found;
}

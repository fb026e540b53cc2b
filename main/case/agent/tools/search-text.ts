import type { Anchor } from '../../../../common/case.ts';

/** Chinese characters with their punctuation and full-width signs. */
const chinese = String.raw`[\p{Script=Han}\u3000-\u303f\uff00-\uffef“”‘’—…·]`;
const idleSpace = new RegExp(String.raw`(?<=${chinese})\s+|\s+(?=${chinese})`, 'gu');

/**
 * A text as it is compared: small letters, and no white space next to Chinese characters, since PDF documents break
 * their lines inside words.
 */
export function searchable(text: string): string {
  const small = text.toLowerCase();
  return /\s/.test(small) ? small.replace(idleSpace, '') : small;
}

/** The words of a query. All of them must be found. */
export function searchTerms(query: string): string[] {
  return query.toLowerCase().split(/\s+/).filter(Boolean);
}

export function containsAll(text: string, terms: readonly string[]): boolean {
  return terms.every((term) => text.includes(term));
}

const prepared = new WeakMap<readonly Anchor[], { name: string; texts: readonly string[] }>();

/** Each passage with the document's name behind it, ready to be searched. Made once, since a list is never changed. */
export function searchableTexts(anchors: readonly Anchor[], name: string): readonly string[] {
  let known = prepared.get(anchors);
  if (known?.name !== name) {
    known = { name, texts: anchors.map(({ text }) => searchable(text + name)) };
    prepared.set(anchors, known);
  }
  return known.texts;
}

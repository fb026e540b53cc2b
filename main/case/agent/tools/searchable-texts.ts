import type { Anchor } from '../../../../common/case.ts';
import { searchForm } from '../../../../common/search-text.ts';

const prepared = new WeakMap<readonly Anchor[], { name: string; texts: readonly string[] }>();

/** Each passage with its document's name behind it, ready to be searched. Made once: a list of passages never changes. */
export function searchableTexts(anchors: readonly Anchor[], name: string): readonly string[] {
  let known = prepared.get(anchors);
  if (known?.name !== name) {
    known = { name, texts: anchors.map(({ text }) => searchForm(text + name)) };
    prepared.set(anchors, known);
  }
  return known.texts;
}

import { compareTexts } from '../../base/compare-texts.ts';

/** Every pinned session once: those of the preferred order first, then the others, the newest pin first. */
export function reconcilePinnedSessionOrder(
  pinnedAtBySession: ReadonlyMap<string, string>,
  preferredOrder: readonly string[],
): string[] {
  const others = [...pinnedAtBySession].toSorted(([, left], [, right]) => compareTexts(right, left));
  const kept = preferredOrder.filter((key) => pinnedAtBySession.has(key));
  return [...new Set([...kept, ...others.map(([key]) => key)])];
}

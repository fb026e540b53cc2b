import { compareTexts } from '../../base/compare-texts.ts';

/** Every pinned session once: those of the preferred order first, then the others, the newest pin first. */
export function reconcilePinnedSessionOrder(
  pinnedAtBySession: Readonly<Record<string, string>>,
  preferredOrder: readonly string[],
): string[] {
  const others = Object.entries(pinnedAtBySession).toSorted(([, left], [, right]) => compareTexts(right, left));
  const kept = preferredOrder.filter((key) => Object.hasOwn(pinnedAtBySession, key));
  return [...new Set([...kept, ...others.map(([key]) => key)])];
}

import { diffChars } from 'diff';

/** Texts that differ more than this takes to find out were not edited side by side, but replaced. */
const LONGEST_COMPARISON_MS = 100;

/**
 * Brings two edits of the same text together, letter by letter: what either side has written stays, what either side
 * has deleted is gone. The other side's text wins where the two have nothing in common.
 */
export function mergeDrafts(base: string, mine: string, theirs: string): string {
  if (mine === base) return theirs;
  if (theirs === base) return mine;
  const here = changesOf(base, mine);
  const there = changesOf(base, theirs);
  if (!here || !there) return theirs;
  const letters = Array.from(base, (letter, index) => (here.isKept[index] && there.isKept[index] ? letter : ''));
  return ['', ...letters]
    .map((letter, index) => letter + (there.written[index] ?? '') + (here.written[index] ?? ''))
    .join('');
}

interface Changes {
  /** For each letter of the base. */
  isKept: readonly boolean[];
  /** What was written after so many letters of the base. */
  written: readonly (string | undefined)[];
}

function changesOf(base: string, edited: string): Changes | undefined {
  const parts = diffChars(base, edited, { timeout: LONGEST_COMPARISON_MS });
  if (!parts) return undefined;
  const isKept: boolean[] = [];
  const written: (string | undefined)[] = [];
  for (const { added, removed, count, value } of parts) {
    if (added) written[isKept.length] = (written[isKept.length] ?? '') + value;
    else for (let index = 0; index < count; index++) isKept.push(!removed);
  }
  return { isKept, written };
}

import { diffArrays } from 'diff';
import { type Anchor, type CaseFile, currentVersion, type FileVersion, type Matter } from './case.ts';
import { sentencesAround } from './cited-sentences.ts';
import { startOfQuotations } from './paper-sources.ts';
import { lineOf } from './version-line.ts';

/**
 * Changes that were kept beside a file, which somebody had changed or open: they wait until the file has them, or a lawyer
 * has reviewed it without them. What such a version changed follows from the texts on record.
 */

type Papers = Pick<Matter, 'artifacts' | 'documents' | 'files'>;

/** Words of the text that the version was made from, and what it has in their place. */
export interface WaitingChange {
  quote: string;
  replacement: string;
  /** The passage of the current version that the words stand in; none where it says something else by now. */
  passage?: string;
}

export interface WaitingVersion {
  version: FileVersion;
  /** What the current version doesn't have of it. Nothing where the texts can't be compared. */
  changes: readonly WaitingChange[];
}

/** The versions that wait beside the current one for somebody's decision. Another edit decides nothing. */
export function waitingVersions(matter: Papers, file: CaseFile): readonly WaitingVersion[] {
  const current = currentVersion(file);
  const beside = file.versions.filter(({ conflict, hash }) => conflict && hash !== current?.hash);
  if (!current || beside.length === 0) return [];
  const line = lineOf(matter, file, current);
  const isDecided = (version: FileVersion) =>
    line.has(version) || [...line].some(({ reviewedAt = '' }) => reviewedAt > version.createdAt);
  const undecided = beside.filter((version) => !isDecided(version));
  // A later one that goes on from it has its changes, too.
  const isTakenUp = (version: FileVersion) =>
    undecided.some((other) => other !== version && lineOf(matter, file, other).has(version));
  return undecided.flatMap((version) => {
    if (isTakenUp(version)) return [];
    const changes = changesLeft(matter, file, version, current);
    return changes?.length === 0 ? [] : { version, changes: changes ?? [] };
  });
}

/** What the version has changed and the current one doesn't have; nothing where a text is missing. */
function changesLeft(
  matter: Papers,
  file: CaseFile,
  version: FileVersion,
  current: FileVersion,
): WaitingChange[] | undefined {
  const origin = [...lineOf(matter, file, version)].find(({ conflict }) => !conflict);
  const [before, after, now] = [origin, version, current].map((one) => passagesOf(matter, one));
  if (!before?.length || !after?.length || !now?.length) return undefined;
  const changes = changesBetween(textsOf(before), textsOf(after));
  if (!changes) return undefined;
  const since = file.versions.slice(file.versions.indexOf(version) + 1);
  const earlier = [...lineOf(matter, file, current)]
    .filter((one) => one !== current && since.includes(one))
    .map((one) => passagesOf(matter, one))
    .filter((text) => text.length > 0);
  const wasThere = (change: Change) => earlier.some((text) => !missingFrom(text, before, [change]).has(change));
  return [...missingFrom(now, before, changes)].flatMap(([change, passage]): WaitingChange[] => {
    const { quote, replacement } = change;
    if (passage !== undefined) return [{ quote, replacement, passage }];
    // What the file has had was decided, whatever somebody made of it there. Only where the old words stand again it may
    // have been saved from an older text.
    return wasThere(change) ? [] : [{ quote, replacement }];
  });
}

/** The changes that a text doesn't have, each with the passage that its words stand in, if there is one. */
function missingFrom(
  now: readonly Anchor[],
  before: readonly Anchor[],
  changes: readonly Change[],
): ReadonlyMap<Change, string | undefined> {
  const places = placesIn(textsOf(before), textsOf(now));
  const missing = new Map<Change, string | undefined>();
  for (const change of changes) {
    const { at, quote, replacement } = change;
    const passage = places?.get(at);
    const own = passage === undefined ? now : [now[passage]!];
    const has = (words: string, among: readonly Anchor[]) => among.some(({ text }) => text.includes(words));
    const isThere = quote.includes(replacement)
      ? !has(quote, own)
      : replacement.split('\n').every((line) => has(line, replacement.includes('\n') ? now : own));
    if (isThere) continue;
    const [found, ...others] = own.filter(({ text }) => text.split(quote).length === 2);
    missing.set(change, others.length === 0 ? found?.id : undefined);
  }
  return missing;
}

/** Without the quotations at the end of a workpaper, which nobody writes by hand. */
function passagesOf({ documents }: Papers, version: FileVersion | undefined): readonly Anchor[] {
  const { anchors = [] } = documents.find(({ id }) => id === version?.documentId) ?? {};
  const end = startOfQuotations(anchors);
  return end < 0 ? anchors : anchors.slice(0, end);
}

const textsOf = (passages: readonly Anchor[]) => passages.map(({ text }) => text);

/** Two quite different texts may take seconds. */
const timeout = 150;

interface Difference {
  /** The place of the first passage that differs; of added ones, where they stand now. */
  at: number;
  removed: string[];
  added: string[];
}

/** An added passage makes none of those behind it look changed. */
function differencesOf(before: string[], after: string[]): Difference[] | undefined {
  const parts = diffArrays(before, after, { timeout });
  if (!parts) return undefined;
  const differences: Difference[] = [];
  let at = 0;
  let isKept = true;
  for (const { added, removed, value } of parts) {
    if (!added && !removed) {
      at += value.length;
      isKept = true;
      continue;
    }
    if (isKept) differences.push({ at, removed: [], added: [] });
    isKept = false;
    const last = differences.at(-1)!;
    if (added) last.added = value;
    else {
      last.removed = value;
      at += value.length;
    }
  }
  return differences;
}

/** Where the passages of a text stand in another one, by their places. Of those that are gone nobody can say. */
function placesIn(before: string[], now: string[]): ReadonlyMap<number, number> | undefined {
  const differences = differencesOf(before, now);
  if (!differences) return undefined;
  const places = new Map<number, number>();
  let [at, shift] = [0, 0];
  for (const { at: start, removed, added } of [...differences, { at: before.length, removed: [], added: [] }]) {
    for (; at < start; at++) places.set(at, at + shift);
    if (removed.length === added.length) for (; at < start + removed.length; at++) places.set(at, at + shift);
    at = start + removed.length;
    shift += added.length - removed.length;
  }
  return places;
}

interface Change {
  /** The place of the passage that the words stand in. */
  at: number;
  quote: string;
  replacement: string;
}

function changesBetween(before: string[], after: string[]): Change[] | undefined {
  return differencesOf(before, after)?.flatMap(({ at, removed, added }): Change[] => {
    if (removed.length === added.length) {
      return removed.map((text, index) => ({ at: at + index, ...changedSentences(text, added[index]!) }));
    }
    const words = added.join('\n');
    if (removed.length > 0) {
      const [first, ...others] = removed;
      const rest = others.map((text, index) => ({ at: at + index + 1, quote: text, replacement: '' }));
      return [
        { at, ...(words === '' ? { quote: first!, replacement: '' } : changedSentences(first!, words)) },
        ...rest,
      ];
    }
    // New passages come with their neighbour.
    const neighbour = at === 0 ? before[0]! : before[at - 1]!;
    return at === 0
      ? [{ at, ...changedSentences(neighbour, `${words}\n${neighbour}`) }]
      : [{ at: at - 1, ...changedSentences(neighbour, `${neighbour}\n${words}`) }];
  });
}

/** The whole sentences that differ, so that the others of a passage keep what they rest on. */
function changedSentences(before: string, after: string): Omit<Change, 'at'> {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let behind = 0;
  while (behind < shorter - start && before.at(-1 - behind) === after.at(-1 - behind)) behind++;
  const end = before.length - behind;
  const quote = sentencesAround(before, start, end);
  const from = before.lastIndexOf(quote, start);
  const to = from + quote.length;
  if (quote === '' || from < 0 || to < end) return { quote: before, replacement: after };
  return { quote, replacement: after.slice(from, after.length - (before.length - to)) };
}

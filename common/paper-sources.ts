import {
  type ArtifactRecord,
  type CaseFile,
  currentVersion,
  type FactRecord,
  type FileVersion,
  type Matter,
  type WorkpaperRecord,
} from './case.ts';
import { type CitedSentence, citedIn, sentencesAround, sentencesIn, withoutCitations } from './cited-sentences.ts';
import { papersIn } from './links.ts';
import { lineOf } from './version-line.ts';

/**
 * What a paper rests on, asked here by the program and the page alike. Papers for others don't show it, and whoever edits
 * one, restores a version of it or saves it in an office program must not lose it.
 */

export type Papers = Pick<Matter, 'artifacts' | 'files'>;

/** The result whose text a version was made of, however often that was edited since. */
export function resultBehind(matter: Papers, file: CaseFile, version: FileVersion): ArtifactRecord | undefined {
  for (const one of lineOf(matter, file, version)) {
    const result = resultOf(matter, one);
    if (result) return result;
  }
  return undefined;
}

/** Where the quotations at the end of a workpaper begin, or -1. */
export function startOfQuotations(passages: readonly { text: string }[]): number {
  return passages.findLastIndex(
    ({ text }, index) => (text === '引用材料' || text === 'Sources') && passages[index + 1]?.text.startsWith('[1] '),
  );
}

export function resultOf({ artifacts }: Papers, { artifactId }: FileVersion): ArtifactRecord | undefined {
  return artifacts.find(({ id }) => id === artifactId);
}

/**
 * The sources of a version whose papers say something else by now, each with the version that says it. Whoever has
 * reviewed this version after that, or one that it goes on from, has seen it.
 */
export function replacedSources(
  matter: Papers,
  file: CaseFile,
  version: FileVersion,
): ReadonlyMap<string, FileVersion> {
  return version.sources?.length
    ? replacedSince(matter, version.sources, lastReview(matter, file, version))
    : new Map();
}

/** Whether the paper that a fact or a question rests on says something else by now, and no lawyer has confirmed it since. */
export function isOutdated(matter: Papers, item: FactRecord | WorkpaperRecord): boolean {
  const [isConfirmed, confirmedAt] =
    'status' in item
      ? [item.status === 'confirmed', item.history.at(-1)?.at]
      : [item.kind === 'confirmed', item.history.at(-1)?.changedAt];
  return replacedSince(matter, item.sources, (isConfirmed && confirmedAt) || '').size > 0;
}

function replacedSince(matter: Papers, sources: readonly string[], reviewedAt: string): Map<string, FileVersion> {
  const replaced = new Map<string, FileVersion>();
  const replacements = new Map<string, FileVersion | undefined>();
  for (const id of sources) {
    const documentId = id.slice(0, id.lastIndexOf('-'));
    if (!replacements.has(documentId)) replacements.set(documentId, replacementOf(matter, documentId));
    const replacement = replacements.get(documentId);
    if (replacement && replacement.createdAt > reviewedAt) replaced.set(id, replacement);
  }
  return replaced;
}

function replacementOf({ files = [] }: Papers, documentId: string): FileVersion | undefined {
  const cited = placesOf(files).get(documentId);
  const current = cited && currentVersion(cited.file);
  return current?.hash === cited?.version.hash ? undefined : current;
}

interface PlaceInCase {
  file: CaseFile;
  version: FileVersion;
}

const known = new WeakMap<readonly CaseFile[], ReadonlyMap<string, PlaceInCase>>();

/** Every version of a case by its document: a list of files asks for each of its papers. */
function placesOf(files: readonly CaseFile[]): ReadonlyMap<string, PlaceInCase> {
  let places = known.get(files);
  if (!places) {
    places = new Map(files.flatMap((file) => file.versions.map((version) => [version.documentId, { file, version }])));
    known.set(files, places);
  }
  return places;
}

function lastReview(matter: Papers, file: CaseFile, version: FileVersion): string {
  const reviews = Array.from(lineOf(matter, file, version), ({ reviewedAt = '' }) => reviewedAt);
  return reviews.sort().at(-1)!;
}

export interface PassageEdit {
  /** The text of the passage before it was edited. */
  passage: string;
  quote: string;
  /** What takes the quotation's place. What it cites is part of it. */
  replacement: string;
}

/** Which sentence rests on what, after one passage was edited. */
export function sentencesAfter(
  matter: Papers,
  sentences: readonly CitedSentence[],
  { passage, quote, replacement }: PassageEdit,
): readonly CitedSentence[] {
  const start = Math.max(passage.indexOf(quote), 0);
  const end = start + quote.length;
  const isTakenOut = withoutCitations(replacement).trim() === '';
  const edited = passage.slice(0, start) + replacement + passage.slice(end);
  const cited = citedIn(replacement);

  const touched: CitedSentence[] = [];
  /** Those of them of which nothing is left. */
  const replaced = new Set<CitedSentence>();
  const after: CitedSentence[] = [];
  let place = -1;
  for (const sentence of sentences) {
    const isCell = cellsOf(sentence).some((cell) => isSame(cell, passage));
    const [from, to] = isCell ? [0, passage.length] : (placeIn(passage, sentence.text) ?? [-1, -1]);
    if (from >= end || to <= start) {
      after.push(sentence);
      continue;
    }
    if (place < 0) place = after.length;
    // A sentence that was taken out rests on nothing any more.
    if (isCell || !isTakenOut || from < start || to > end) touched.push(sentence);
    const left = [passage.slice(from, start).replace(/^[\d.\s]+/, ''), passage.slice(end, to)];
    if (!isCell && !/[\p{L}\p{N}]/u.test(left.join(''))) replaced.add(sentence);
  }
  if (touched.length + cited.length + papersIn(replacement).length === 0) return place < 0 ? sentences : after;

  const row = touched.map(cellsOf).find((cells) => cells.some((cell) => isSame(cell, passage)));
  const written = row
    ? [row.map((cell) => (isSame(cell, passage) ? edited : cell)).join(between)]
    : sentencesIn(sentencesAround(edited, start, start + replacement.length));
  const namesNothing = (sentence: string) => citedIn(sentence).length + papersIn(sentence).length === 0;
  // What the old words rested on stays with those that name nothing else, and otherwise with what is left of the old ones.
  const areAllSourced = !written.some(namesNothing);
  const heirs = areAllSourced ? written.slice(0, 1) : written.filter(namesNothing);
  const left = areAllSourced ? touched.filter((sentence) => !replaced.has(sentence)) : touched;
  const before = {
    sources: left.flatMap(({ sources }) => sources).filter((id) => !cited.some((other) => isNewer(matter, other, id))),
    papers: left.flatMap(({ papers = [] }) => papers),
  };
  const now = written.flatMap((sentence): CitedSentence[] => {
    const kept = heirs.includes(sentence) ? before : undefined;
    const sources = [...new Set([...(kept?.sources ?? []), ...citedIn(sentence)])];
    const papers = [...new Set([...(kept?.papers ?? []), ...papersIn(sentence)])];
    if (sources.length + papers.length === 0) return [];
    return [{ text: withoutCitations(sentence).trim(), sources, ...(papers.length > 0 && { papers }) }];
  });
  after.splice(place < 0 ? after.length : place, 0, ...now);
  return after;
}

/** How the cells of a row are told apart, as `citedSentences` writes them. */
const between = ' · ';

const cellsOf = ({ text }: CitedSentence) => (text.includes(between) ? text.split(between) : []);

const isSame = (one: string, other: string) => one.replace(/\s+/g, '') === other.replace(/\s+/g, '');

/** Where a sentence stands in a passage, whatever blanks and printed numbers lie between its letters. */
function placeIn(passage: string, sentence: string): [number, number] | undefined {
  const places: number[] = [];
  let letters = '';
  for (const { index, 0: letter } of passage.matchAll(/\[\d+\]|\S/g)) {
    if (letter.length > 1) continue;
    letters += letter;
    places.push(index);
  }
  const wanted = sentence.replace(/\s+/g, '');
  const start = letters.indexOf(wanted);
  return start < 0 || wanted === '' ? undefined : [places[start]!, places[start + wanted.length - 1]! + 1];
}

/** Both are passages of the same file, and the first one's version came later. */
function isNewer({ files = [] }: Papers, one: string, other: string): boolean {
  const [newer, older] = [one, other].map((id) => id.slice(0, id.lastIndexOf('-')));
  const [later, earlier] = [newer, older].map((documentId) => placesOf(files).get(documentId!));
  if (!later || later.file !== earlier?.file) return false;
  return later.file.versions.indexOf(later.version) > earlier.file.versions.indexOf(earlier.version);
}

import type { CaseFile, FileVersion, Matter } from './case.ts';

/**
 * The versions of a file as one line, asked here by the program and the page alike: what a version goes on from, and what its
 * author knew of. The one that counts is `currentVersion`.
 */

type Results = Pick<Matter, 'artifacts'>;

/** The version that this one goes on from; none for the first of a line. */
export function forerunnerOf(
  { artifacts }: Results,
  file: Pick<CaseFile, 'versions'>,
  version: FileVersion,
): FileVersion | undefined {
  const { madeFrom = version.restoredFromVersionId, artifactId } = version;
  if (madeFrom !== undefined) return file.versions.find(({ id }) => id === madeFrom);
  if (artifactId !== undefined) {
    const parentId = artifacts.find(({ id }) => id === artifactId)?.parentId;
    return parentId === undefined ? undefined : file.versions.find((one) => one.artifactId === parentId);
  }
  // What somebody saves in the folder replaces what lay there. Older records don't say so of edits either.
  return file.versions.slice(0, file.versions.indexOf(version)).findLast(({ conflict }) => !conflict);
}

/** The version and all that it goes on from, the nearest first. */
export function lineOf(matter: Results, file: Pick<CaseFile, 'versions'>, version: FileVersion): Set<FileVersion> {
  const line = new Set([version]);
  // A set goes on with what is added on the way.
  for (const one of line) {
    const forerunner = forerunnerOf(matter, file, one);
    if (forerunner) line.add(forerunner);
  }
  return line;
}

/** The state of the case that a version of a result takes into account; nothing for other papers. */
export function basisOf(matter: Results, file: CaseFile, version: FileVersion): number | undefined {
  const line = [...lineOf(matter, file, version)];
  const resultOf = ({ artifactId }: FileVersion) => matter.artifacts.find(({ id }) => id === artifactId);
  if (!line.some(resultOf)) return undefined;
  return line.map((one) => one.reviewedRevision ?? resultOf(one)?.basedOnRevision).find((basis) => basis !== undefined);
}

/**
 * The versions whose text nobody misses when this one takes their place: itself, and all that it goes on from. A new draft
 * of the agent also knows what agents corrected in its forerunners, since no draft can name a correction. Who restores a
 * version has seen all others.
 */
export function knownVersions(matter: Results, file: CaseFile, version: FileVersion): ReadonlySet<FileVersion> {
  const earlier = file.versions.slice(0, file.versions.indexOf(version));
  if (version.restoredFromVersionId !== undefined) return new Set([version, ...earlier]);
  const known = lineOf(matter, file, version);
  if (version.artifactId === undefined || version.origin !== 'agent') return known;
  for (const one of earlier) {
    const isCorrection = one.origin === 'agent' && one.artifactId === undefined;
    if (isCorrection && known.has(forerunnerOf(matter, file, one)!)) known.add(one);
  }
  return known;
}

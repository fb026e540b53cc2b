import { type CaseFile, currentVersion } from './case.ts';

/**
 * The files without those that were deleted while the same paper lies in the folder all the same: nothing of them is missed,
 * and whoever has copied a folder and deleted the old one would find each of its papers twice.
 */
export function withoutSpareCopies(files: readonly CaseFile[]): readonly CaseFile[] {
  const hashOf = (file: CaseFile) => currentVersion(file)?.hash;
  const there = new Set(files.filter(({ role, missing }) => role === 'material' && !missing).map(hashOf));
  const isSpare = (file: CaseFile) =>
    file.missing && file.role === 'material' && file.versions.length === 1 && there.has(hashOf(file));
  return files.filter((file) => !isSpare(file));
}

import type { CaseFile } from '../../../common/case.ts';

/** What the register of a case says of its files. */

/**
 * The files by where they lie. A deleted file keeps its path in the register, and another one may have been given the
 * same name since: then the place is the other's.
 */
export function filesByPath(files: readonly CaseFile[] = []): ReadonlyMap<string, CaseFile> {
  const placed = new Map<string, CaseFile>();
  for (const file of files) {
    if (file.relativePath === undefined) continue;
    const other = placed.get(file.relativePath);
    if (!other || other.missing || !file.missing) placed.set(file.relativePath, file);
  }
  return placed;
}

import type { CaseFile, FileVersion, Matter } from '../../../common/case.ts';
import { knownVersions } from '../../../common/version-line.ts';

/** What lies at the place of a version in the case folder now. */
export interface WorkingFile {
  /** Of its contents; nothing when no file is there. */
  hash: string | undefined;
  /** Another program has it open, and holds an older text than the one that would be written. */
  isOpen: boolean;
}

/** `there` is what the file holds already. Of `changed` and `open`, the version stays beside the file. */
export type MayBeWritten = 'yes' | 'there' | 'changed' | 'open';

/**
 * Whether a version may be written into its working file now, asked for drafts, edits, changes in the case graph and
 * restored versions alike. Nothing keeps one out but a text that its author didn't know of, and a program that would save
 * over it.
 */
export function mayBeWritten(
  matter: Pick<Matter, 'artifacts'>,
  file: CaseFile,
  version: FileVersion,
  { hash, isOpen }: WorkingFile,
): MayBeWritten {
  if (hash === version.hash) return 'there';
  if (hash === undefined) return 'yes';
  const isKnown = [...knownVersions(matter, file, version)].some((known) => known.hash === hash);
  if (!isKnown) return 'changed';
  return isOpen ? 'open' : 'yes';
}

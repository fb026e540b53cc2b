/*
 * Compares the files of the last checkpoint with those of a new one and turns the differences into
 * history entries. Files are matched by id, so a new path counts as a move and not as a new file.
 * A file yields at most one event per checkpoint, plus entries for older versions when it first
 * appears. Nothing is saved here; the caller appends the result to the state.
 */
import { randomUUID } from 'node:crypto';
import type { CaseFile, FileHistoryEntry, FileVersion, Matter } from '../../../../common/case.ts';
import type { FileManifestEntry } from './checkpoints.ts';
import type { FileHistoryState } from './history-state.ts';

/** For whom a checkpoint is made. */
export interface RecordContext {
  taskId?: string;
  sessionId?: string;
  origin?: string;
}

interface Checkpoint extends RecordContext {
  at: string;
  oid: string;
  files: readonly FileManifestEntry[];
}

/** The events that lead from the state's files to those of a new checkpoint. */
export function eventsOf(matter: Matter, state: FileHistoryState, checkpoint: Checkpoint): FileHistoryEntry[] {
  const earlier = new Map(state.manifest.map((entry) => [entry.fileId, entry]));
  // Versions that already have an entry, so that they aren't told a second time.
  const recorded = new Set(state.entries.map(({ versionId }) => versionId));
  const files = new Map(matter.files?.map((file) => [file.id, file]));
  return checkpoint.files.flatMap((entry) => {
    const file = files.get(entry.fileId);
    const version = file?.versions.find(({ id }) => id === entry.versionId);
    // Without its file or version in the case, an entry has nothing to tell and is passed over.
    if (!file || !version) return [];
    const previous = earlier.get(entry.fileId);
    const event = eventOf(file, version, previous, entry, checkpoint);
    if (previous) return event ? [event] : [];
    // The file enters the history only now, with versions from before.
    const older = file.versions.filter(({ id }) => id !== version.id && !recorded.has(id));
    return [...older.map((one) => olderVersion(file, one)), ...(event ? [event] : [])];
  });
}

function olderVersion(file: CaseFile, { id, createdAt, origin }: FileVersion): FileHistoryEntry {
  return {
    id: randomUUID(),
    fileId: file.id,
    versionId: id,
    at: createdAt,
    origin,
    kind: 'modified',
    name: file.name,
  };
}

function eventOf(
  file: CaseFile,
  version: FileVersion,
  previous: FileManifestEntry | undefined,
  entry: FileManifestEntry,
  { taskId, sessionId, origin, at, oid }: Checkpoint,
): FileHistoryEntry | undefined {
  // Also true for a file without a previous entry, which is how a new file gets its event.
  const isChanged = previous?.versionId !== entry.versionId;
  const isMoved = previous !== undefined && previous.path !== entry.path;
  const isLost = Boolean(entry.missing) && previous !== undefined && !previous.missing;
  const isBack = Boolean(previous?.missing) && !entry.missing;
  if (!isChanged && !isMoved && !isLost && !isBack) return undefined;

  const { restoredFromVersionId } = version;
  const kindOfContent = restoredFromVersionId !== undefined || isBack ? 'restored' : previous ? 'modified' : 'created';
  // One event must cover all differences: a loss outranks a move, and a move outranks new content.
  // A file that was moved and edited between two checkpoints becomes one `moved` entry with the
  // new version's id. New content keeps the time of its version, unless a task made the
  // checkpoint.
  return {
    id: randomUUID(),
    fileId: entry.fileId,
    versionId: entry.versionId,
    at: isChanged && taskId === undefined ? version.createdAt : at,
    origin: origin ?? (isMoved || isLost || (isBack && !isChanged) ? 'external' : version.origin),
    kind: isLost ? 'missing' : isMoved ? 'moved' : kindOfContent,
    name: file.name,
    ...(entry.path !== undefined && { path: entry.path }),
    ...(isMoved && !isLost && previous.path !== undefined && { fromPath: previous.path }),
    ...(taskId !== undefined && { taskId }),
    ...(sessionId !== undefined && { sessionId }),
    gitCommit: oid,
    ...(restoredFromVersionId !== undefined && { restoredFromVersionId }),
  };
}

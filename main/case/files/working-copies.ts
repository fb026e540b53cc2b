import { randomUUID } from 'node:crypto';
import { linkSync, renameSync, statSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { Observation } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';
import { patiently, patientlySync } from '../../../base/patiently.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { syncDirectory } from '../../../base/atomic-json.ts';
import { actualHash, writeImmutableVersion } from '../../../base/workspace-paths.ts';
import type { FilesContext } from './files-context.ts';
import { exists, hash, observationOf, refusesLinks } from '../record/file-identity.ts';
import { folderProblem, workingFolder } from './available-path.ts';
import { copyFlushed, linkOrCopy, makeFolder, removeSecondName } from './folder-entries.ts';
import { folderOfRole } from './own-papers.ts';
import { fileStamp, stampOf } from '../record/json-file-cache.ts';

/**
 * Writing into the case folder, where the lawyer and other programs write too. A working file is replaced only while it
 * holds what it was seen to hold; whatever anybody else wrote stays. `may-be-written.ts` says what may be replaced.
 */

/** `conflict` is a file that somebody has changed, `open` one that another program doesn't let go of. */
export type Published = 'published' | 'conflict' | 'open';

const never = () => false;

/** The publications of each working file, by its absolute path, whichever case or owner asks. */
const queues = new SerialQueues();

/**
 * Told how the written file looks. Whoever puts that into the file's record as `observed` saves the next scan from reading
 * it again.
 */
export type Written = (observed: Observation) => void;

/** Without `expectedHash` the file must not exist yet. */
export async function publishWorkingVersion(
  path: string,
  bytes: Uint8Array,
  expectedHash?: string,
  cancelled: () => boolean = never,
  written?: Written,
): Promise<Published> {
  const version = { hash: await hash(bytes), stage: (hidden: string) => writeImmutableVersion(hidden, bytes) };
  return publish(path, version, expectedHash, cancelled, written);
}

/** The same for a version that is kept in a file already: large ones needn't pass through the memory. */
export async function publishStoredVersion(
  path: string,
  stored: { path: string; hash: string },
  expectedHash?: string,
  cancelled: () => boolean = never,
  written?: Written,
): Promise<Published> {
  const version = { hash: stored.hash, stage: (hidden: string) => copyFlushed(stored.path, hidden) };
  return publish(path, version, expectedHash, cancelled, written);
}

interface NewContents {
  hash: string;
  /** Puts them beside the file. */
  stage: (hidden: string) => Promise<void>;
}

async function publish(
  given: string,
  { hash: desired, stage }: NewContents,
  expectedHash: string | undefined,
  cancelled: () => boolean,
  written: Written | undefined,
): Promise<Published> {
  const path = resolve(given);
  const refuseCancelled = () => {
    if (cancelled()) throw new Error('任务已取消，工作文件未改变。');
  };
  return queues.run(path, async () => {
    refuseCancelled();
    if ((await actualHash(path)) === desired) return 'published';
    return whileHidden(path, stagedMark, async (staged) => {
      await stage(staged);
      const ours = await stat(staged);
      refuseCancelled();
      // Only now, when nothing but one step is left to do.
      const seen = await fileStamp(path);
      const actual = await actualHash(path);
      if (actual === desired) return 'published';
      if (actual !== expectedHash) return 'conflict';
      refuseCancelled();
      const outcome =
        expectedHash === undefined
          ? await placeNew(staged, path)
          : await replace(staged, path, expectedHash, desired, seen);
      if (outcome !== 'published') return outcome;
      await syncDirectory(path);
      // Before the file is looked at: taking its second name away is a change of it, too.
      await remove(staged);
      const theirs = await stat(path).catch(() => undefined);
      // Somebody may have saved since.
      const isOurs = theirs?.ino === ours.ino && theirs.mtimeMs === ours.mtimeMs && theirs.size === ours.size;
      if (isOurs) written?.(observationOf(theirs));
      return 'published';
    });
  });
}

async function placeNew(staged: string, path: string): Promise<Published> {
  try {
    await linkOrCopy(staged, path);
    return 'published';
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return 'conflict';
    throw error;
  }
}

/**
 * Puts the staged file in the place of one that holds `expectedHash`. Somebody may save between the looking and the
 * replacing, so the old file is taken away under a hidden name first, and looked at once more when the new one is there.
 * After a crash in between, `finishReplacing` brings it back.
 */
async function replace(
  staged: string,
  path: string,
  expectedHash: string,
  stagedHash: string,
  seen?: string,
): Promise<Published> {
  const taken = hiddenName(path, takenMark);
  underWay.add(taken);
  try {
    const known = { stamp: seen };
    let isReplaced: boolean | undefined;
    try {
      isReplaced = await patiently(() => exchange(staged, path, taken, known));
    } catch (error) {
      if (hasCode(error, 'ENOENT')) return 'conflict';
      // The new text lies beside it already, so the folder isn't what refuses.
      if (hasCode(error, 'EBUSY', 'EPERM', 'EACCES', 'UNKNOWN')) return 'open';
      throw error;
    }
    if (isReplaced === undefined) return 'conflict';
    const takenHash = await actualHash(taken);
    // It was their text. It goes back, unless they have saved once more by now.
    const isTheirs = isReplaced && takenHash !== undefined && takenHash !== expectedHash;
    // What can't go back now stays under its mark.
    if (isTheirs && (await replace(taken, path, stagedHash, takenHash)) === 'open') return 'conflict';
    await remove(taken);
    return isReplaced && !isTheirs ? 'published' : 'conflict';
  } finally {
    underWay.delete(taken);
  }
}

/**
 * Takes the old file away and puts the new one there. Nothing else gets a turn in between, so nobody finds the file missing
 * for longer than a moment, and when it fails the old one is back. Who saved since the file was looked at is found out
 * before anything moves: an editor that reads it now would get our text for his. Answers nothing then, and false when
 * somebody saved in that very moment; what was taken is older then.
 */
function exchange(
  staged: string,
  path: string,
  taken: string,
  known: { stamp?: string | undefined },
): boolean | undefined {
  const stamp = () => stampOf(statSync(path, { bigint: true }));
  if (known.stamp !== undefined && stamp() !== known.stamp) return undefined;
  renameSync(path, taken);
  try {
    placeSync(staged, path);
    return true;
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false;
    patientlySync(() => renameSync(taken, path));
    // Being moved there and back counts as a change of the file.
    known.stamp &&= stamp();
    throw error;
  }
}

/** A file system without second names can only do it the plain way. */
function placeSync(staged: string, path: string): void {
  try {
    linkSync(staged, path);
  } catch (error) {
    if (!refusesLinks(error)) throw error;
    renameSync(staged, path);
  }
}

/** What can't go now is found by `finishReplacing`. */
const remove = (hidden: string) => patiently(() => rm(hidden, { force: true })).catch(() => undefined);

/** The new text, until it is in its place; whoever finds such a file later may delete it. */
const stagedMark = '.new';
/** The text that was there, until the new one is. */
const takenMark = '.taken';
const maxNameBytes = 255;
/** The hidden names that something works with now. */
const underWay = new Set<string>();

/** What lies beside a file only while that is being written. */
export const isHiddenName = (name: string) => /\.corvelane-[0-9a-f-]{36}\.tmp$/.test(name);

/** A name beside the file that listings hide. */
function hiddenName(path: string, mark = '', id: string = randomUUID()): string {
  const ending = `${mark}.corvelane-${id}.tmp`;
  const letters = Array.from(basename(path));
  while (Buffer.byteLength(letters.join('') + ending) > maxNameBytes) letters.pop();
  return join(dirname(path), letters.join('') + ending);
}

/** Nothing is left under the name, however the work ends. */
async function whileHidden<Result>(
  path: string,
  mark: string,
  work: (hidden: string) => Promise<Result>,
): Promise<Result> {
  const hidden = hiddenName(path, mark);
  underWay.add(hidden);
  try {
    return await work(hidden);
  } finally {
    await remove(hidden);
    underWay.delete(hidden);
  }
}

/**
 * Ends what a crash caught being written: files that were taken away come back, since until then their names look free,
 * and what was written beside them goes. Answers false when the folder isn't there to be looked at.
 */
export async function finishReplacing(files: FilesContext, id: string): Promise<boolean> {
  const matter = await files.store.get(id);
  const root = workingFolder(files.store, matter);
  if ((await folderProblem(matter)) !== undefined) return false;
  const registered = (matter.files ?? []).filter(({ relativePath }) => relativePath !== undefined);
  const kept = new Set(registered.flatMap(({ versions }) => versions.map((version) => version.hash)));
  const places = registered.map(({ relativePath }) => join(root, relativePath!));
  const folders = Object.values(folderOfRole).map((name) => join(root, name));
  for (const folder of new Set([...folders, ...places.map((path) => dirname(path))])) {
    for (const name of await readdir(folder).catch(() => [])) {
      const [, mark = '', uuid] = /(\.new|\.taken)?\.corvelane-([0-9a-f-]{36})\.tmp$/.exec(name) ?? [];
      const hidden = join(folder, name);
      if (uuid === undefined || underWay.has(hidden)) continue;
      const place = places.find((path) => hiddenName(path, mark, uuid) === hidden);
      if (mark === takenMark && place !== undefined) await giveBack(hidden, place, kept);
      // A text that is kept nowhere else stays.
      if (mark === stagedMark || kept.has((await actualHash(hidden)) ?? '')) await remove(hidden);
    }
  }
  return true;
}

async function giveBack(taken: string, place: string, kept: ReadonlySet<string>): Promise<void> {
  if (!(await exists(place))) {
    await linkOrCopy(taken, place);
    // A file that somebody deletes later must not come back.
    await removeSecondName(taken, place);
    return;
  }
  const [theirs, there] = [await actualHash(taken), await actualHash(place)];
  if (theirs === undefined || there === undefined || kept.has(theirs) || !kept.has(there)) return;
  if ((await replace(taken, place, there, theirs)) === 'published') await remove(taken);
}

/** Copies a file from elsewhere to a free name of the case folder, where it appears only when it is complete. */
export async function copyIntoFolder(source: string, target: string): Promise<void> {
  await makeFolder(dirname(target));
  await whileHidden(target, stagedMark, async (hidden) => {
    await copyFlushed(source, hidden);
    await linkOrCopy(hidden, target);
  });
  await syncDirectory(target);
}

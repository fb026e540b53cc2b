import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import {
  type CaseFile,
  currentVersion,
  type FileVersion,
  type GraphPublication,
  type Matter,
  ordersOf,
} from '../../../common/case.ts';
import { knownVersions } from '../../../common/version-line.ts';
import { hasCode } from '../../../base/has-code.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { actualHash, resolveExistingWorkspacePath, resolveWorkspacePath } from '../../../base/workspace-paths.ts';
import { unchanged } from '../record/case-records.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { systemActor } from '../record/system-actor.ts';
import { availablePath, folderProblem, workingFolder } from './available-path.ts';
import { makeFolder } from './folder-entries.ts';
import { mayBeWritten, type MayBeWritten, type WorkingFile } from './may-be-written.ts';
import { isOpenElsewhere } from './open-elsewhere.ts';
import { followFolder } from './renamed-folder.ts';
import { publishStoredVersion } from './working-copies.ts';
import { writeFailure } from './write-failure.ts';

/**
 * New versions are stored with the case first, together with the order to write them into its folder. What can't be
 * written is tried again with the next change, when the folder is back, and at the next start.
 */

const never = () => false;
/** Disks write several files in the time of one. */
const maxAtOnce = 4;

/** What is said of a version that may not be written. */
export const keptBeside = {
  changed: '文件已在外部更新；候选修改已保留，未覆盖工作文件。',
  open: '文件正在其他程序中打开，未写入；修改已另存为候选版本。请在那里保存并关闭后再写入。',
} as const satisfies Partial<Record<MayBeWritten, string>>;

/** Notes that the case folder is to get a version which has just been registered. */
export function orderVersion(matter: Matter, file: CaseFile, { id: versionId }: FileVersion): void {
  if (file.relativePath === undefined) return;
  const order = { id: randomUUID(), fileId: file.id, versionId, relativePath: file.relativePath };
  (matter.graphPublications ??= []).push({ ...order, status: 'pending' });
}

/** True while the case folder is still to get the file's current version. */
export function isOwed(matter: Matter, { id, currentVersionId }: CaseFile): boolean {
  return ordersOf(matter).some(({ fileId, versionId }) => fileId === id && versionId === currentVersionId);
}

/** The hashes that a file has while it is as this program left it: nobody has changed it. */
export function textsOf(matter: Matter, file: CaseFile): ReadonlySet<string> {
  const current = currentVersion(file);
  if (!current) return new Set();
  const left = isOwed(matter, file) ? [...knownVersions(matter, file, current)] : [];
  return new Set([current, ...left].map(({ hash }) => hash));
}

/** What lies at the file's place. While the whole folder is away, nothing does. */
export async function lookAt(store: MatterStore, matter: Matter, { relativePath }: CaseFile): Promise<WorkingFile> {
  const path = resolveWorkspacePath(workingFolder(store, matter), relativePath!);
  return { hash: await actualHash(path), isOpen: await isOpenElsewhere(path) };
}

export interface HowToWrite {
  cancelled?: () => boolean;
  /** The folder has just been looked through: a file that isn't at its place is gone, and not renamed. */
  isLookedThrough?: boolean;
}

/**
 * Carries out the orders of a case and answers its record as it then stands. A file that can't be written never fails the
 * caller: its order says why.
 */
export async function writeOwed(store: MatterStore, id: string, how: HowToWrite = {}): Promise<Matter> {
  const matter = await store.get(id);
  if (ordersOf(matter).length === 0) return matter;
  // Whoever acts now has written none of this.
  return store.withActor(systemActor(store, 'case-folder'), () =>
    store.mutate(id, (matter) => carryOutOrders(store, matter, how)),
  );
}

/** Once, when an owner's cases open: what an earlier run left, and what it couldn't write then. */
export async function writeAllOwed(store: MatterStore): Promise<void> {
  for (const id of await store.owing()) {
    // One case must not keep the others shut.
    try {
      await followFolder(store, await store.get(id));
      await writeOwed(store, id);
    } catch (error) {
      console.error(`[case-files] the files of the case ${id} could not be written into its folder`, error);
    }
  }
}

async function carryOutOrders(store: MatterStore, matter: Matter, how: HowToWrite): Promise<unknown> {
  const problem = await folderProblem(matter);
  const lanes = new SerialQueues();
  const open = new Set(ordersOf(matter));
  const before = matter.graphPublications!;
  const settled = await Promise.all(
    before.map(async (order, index): Promise<GraphPublication | undefined> => {
      if (!open.has(order)) return order;
      const file = matter.files?.find(({ id }) => id === order.fileId);
      const version = file?.versions.find(({ id }) => id === order.versionId);
      if (!file || !version || isOvertaken(matter, file, version)) return undefined;
      if (problem !== undefined) return failedOrder(order, problem);
      return lanes.run(String(index % maxAtOnce), () =>
        carryOut({ store, matter, file, version, cancelled: never, isLookedThrough: false, ...how }, order),
      );
    }),
  );
  // What still fails as it did is no news, and a case that nobody has changed keeps its place in the lists.
  if (settled.every((order, index) => order === before[index])) return unchanged;
  matter.graphPublications = settled.filter((order) => order !== undefined);
  return undefined;
}

/** Nobody needs the text in the folder any more. One that the newer version doesn't know of is kept for a decision. */
function isOvertaken(matter: Matter, file: CaseFile, version: FileVersion): boolean {
  const current = currentVersion(file);
  if (!current || current === version) return false;
  if (!knownVersions(matter, file, current).has(version)) version.conflict = true;
  return true;
}

interface Writing extends Required<HowToWrite> {
  store: MatterStore;
  matter: Matter;
  file: CaseFile;
  version: FileVersion;
}

async function carryOut(writing: Writing, order: GraphPublication): Promise<GraphPublication> {
  const { store, matter, file, version, cancelled, isLookedThrough } = writing;
  let working: WorkingFile | undefined;
  const beside = (status: 'conflict' | 'cancelled', error: string): GraphPublication => {
    keepBeside(file, version, working?.hash);
    return { ...order, status, error };
  };
  try {
    working = await lookAt(store, matter, file);
    if (cancelled()) return beside('cancelled', '任务取消后，工作副本未发布；已提交版本保留');
    // Written now, a file that somebody has renamed would be there twice. The next look at the folder finds it.
    const mayBeRenamed = matter.projectPath !== undefined && working.hash === undefined && file.observed;
    if (mayBeRenamed && !isLookedThrough) return order;
    const answer = await write(writing, working);
    if (answer === 'open' || answer === 'changed') return beside('conflict', keptBeside[answer]);
    const { error: _, ...done } = order;
    return { ...done, relativePath: file.relativePath!, status: 'synced' };
  } catch (error) {
    if (cancelled()) return beside('cancelled', '任务已取消，成果版本保留，工作副本未发布');
    if (order.status === 'pending') {
      console.error(`[case-files] a file of the case ${matter.id} could not be written into its folder`, error);
    }
    return failedOrder(order, reasonOf(error));
  }
}

function failedOrder(order: GraphPublication, error: string): GraphPublication {
  return order.status === 'failed' && order.error === error ? order : { ...order, status: 'failed', error };
}

/** What lies in the folder counts. The first version of a file counts in any case. */
function keepBeside(file: CaseFile, version: FileVersion, lying: string | undefined): void {
  const earlier = file.versions.slice(0, file.versions.indexOf(version)).filter(({ conflict }) => !conflict);
  const current = earlier.findLast(({ hash }) => hash === lying) ?? earlier.at(-1);
  if (!current) return;
  version.conflict = true;
  file.currentVersionId = current.id;
}

async function write(
  { store, matter, file, version, cancelled }: Writing,
  working: WorkingFile,
): Promise<MayBeWritten> {
  const document = matter.documents.find(({ id }) => id === version.documentId);
  if (!document) throw new Error(`The version ${version.id} has no document.`);
  const root = workingFolder(store, matter);
  const folder = resolveWorkspacePath(root, posix.dirname(file.relativePath!));
  await makeFolder(folder);
  await resolveExistingWorkspacePath(root, folder);
  let { hash } = working;
  let answer = mayBeWritten(matter, file, version, working);
  if (answer === 'changed' && file.versions.length === 1) {
    // Somebody has taken the name of a new file: it gets another one.
    const { relativePath } = await availablePath(store, matter, file.relativePath!);
    Object.assign(file, { relativePath, name: posix.basename(relativePath) });
    [answer, hash] = ['yes', undefined];
  }
  if (answer !== 'yes') return answer;

  const path = resolveWorkspacePath(root, file.relativePath!);
  const original = { path: store.originalPath(matter.id, document), hash: document.hash };
  const outcome = await publishStoredVersion(path, original, hash, cancelled, (observed) => (file.observed = observed));
  if (outcome === 'published') return 'yes';
  return outcome === 'open' ? 'open' : 'changed';
}

function reasonOf(error: unknown): string {
  if (hasCode(error, 'EACCES', 'EPERM', 'EBUSY')) {
    return '工作文件无法写入，请关闭编辑器或检查权限；新版本已保留';
  }
  if (hasCode(error, 'EEXIST', 'EISDIR', 'ENOTDIR')) return '目标位置被同名文件或目录占用，新版本已保留';
  if (hasCode(error, 'EROFS', 'ENOSPC', 'EDQUOT')) return writeFailure(error);
  return '工作文件尚未同步，新版本已保留，可在预览中查看';
}

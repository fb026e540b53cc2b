import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join, posix, relative } from 'node:path';
import { currentVersion, type CaseFile, type Matter } from '../../../common/case.ts';
import { hasCode } from '../../../base/has-code.ts';
import { listWorkspaceFiles } from '../../threads/workspace-files.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { folderProblem } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { exists, maxFileBytes, observationOf, portable, supported } from '../record/file-identity.ts';
import { formatOf } from '../documents/file-format.ts';
import { readAgain } from '../record/read-again.ts';
import { type IncomingFile, registerFiles } from './register-files.ts';
import { registerRecords, type WaitingRecord } from './register-records.ts';
import { filesByPath } from './registered-files.ts';
import { isUnpublished } from './working-copies.ts';

/** Bringing the register of a case into step with its folder. Whatever somebody did there counts; nothing is written. */

const maxEntries = 500;

/** The scan has done its work, but there is something the lawyer should know. Who only needs the case goes on with it. */
export class ScanNotice extends Error {
  /** What is saved in the case and couldn't be written into its folder yet. */
  readonly waiting: readonly WaitingRecord[];
  /** Out of sight of whoever prints the error: it holds the whole case. */
  readonly #matter: Matter;

  constructor(message: string, matter: Matter, waiting: readonly WaitingRecord[] = []) {
    super(message);
    this.name = 'ScanNotice';
    this.waiting = waiting;
    this.#matter = matter;
  }

  get matter(): Matter {
    return this.#matter;
  }
}

/** The scan for those who only need the case. */
export async function scanAnyway(files: FilesContext, id: string): Promise<Matter> {
  try {
    return await scan(files, id);
  } catch (error) {
    if (error instanceof ScanNotice) return error.matter;
    throw error;
  }
}

export async function scan(files: FilesContext, id: string): Promise<Matter> {
  await readAgain(files.store, id);
  const records = await registerRecords(files, id);
  const { waiting } = records;
  let { matter } = records;
  const root = matter.projectPath;
  // While the whole folder is away, nothing can be said of the files in it.
  const problem = await folderProblem(matter);
  if (root === undefined || problem !== undefined) {
    const notice = noticeOfWaiting(waiting) ?? problem;
    if (notice === undefined) return matter;
    files.publish(matter);
    throw new ScanNotice(notice, matter, waiting);
  }
  const listing = await listCaseFolder(root, matter.files ?? []);
  const present = new Set(listing);
  const byPath = filesByPath(matter.files);
  const looks = await Promise.all(listing.slice(0, maxEntries).map((entry) => look(root, entry, byPath.get(entry))));
  const changed = looks.filter((look) => look.kind === 'changed');
  const unreadable = changed.length > 0 ? await registerChanged(files, matter, changed, present) : [];
  matter = await markMissing(files, id, present, waiting);
  files.publish(matter);

  const tooLarge = looks.filter((look) => look.kind === 'too-large').map(({ entry }) => entry);
  // One line for each: whoever reads of a large film should also know that a thousand papers were left out.
  const notices = [noticeOfWaiting(waiting) ?? [], noticesOf(tooLarge, unreadable, listing.length)].flat();
  if (notices.length > 0) throw new ScanNotice(notices.join('\n'), matter, waiting);
  return matter;
}

/** Answers the files that can't be read now. */
async function registerChanged(
  files: FilesContext,
  matter: Matter,
  changed: readonly ChangedLook[],
  present: ReadonlySet<string>,
): Promise<string[]> {
  const gone = filesNotIn(matter, present);
  const unreadable: string[] = [];
  const failures: unknown[] = [];
  const failed = (path: string, error: unknown) => {
    if (hasCode(error, 'EACCES', 'EPERM', 'EBUSY', 'EIO')) unreadable.push(path);
    // A file that was taken away since the folder was listed is left to the next scan.
    else if (!hasCode(error, 'ENOENT')) failures.push(error);
  };
  const incoming = incomingFrom(matter, changed, gone, failed);
  await registerFiles(files, matter.id, incoming, (file, error) => failed(file.relativePath!, error));
  if (failures.length > 0) throw failures[0];
  return unreadable;
}

async function markMissing(
  files: FilesContext,
  id: string,
  present: ReadonlySet<string>,
  waiting: readonly WaitingRecord[],
): Promise<Matter> {
  const matter = await files.store.get(id);
  const unwritten = new Set(waiting.map(({ id }) => id));
  const isExpected = (file: CaseFile) =>
    isUnpublished(matter, file.id, file.currentVersionId) || unwritten.has(currentVersion(file)?.artifactId ?? '');
  const gone = filesNotIn(matter, present).filter((file) => !isExpected(file));
  const missing = new Set(gone.map((file) => file.id));
  const isStale = (file: CaseFile) => file.relativePath !== undefined && Boolean(file.missing) !== missing.has(file.id);
  if (!matter.files?.some(isStale)) return matter;
  return files.store.mutate(id, (matter) => {
    for (const file of matter.files?.filter(isStale) ?? []) {
      if (file.missing) delete file.missing;
      else file.missing = true;
    }
  });
}

/** The files that are not at their place in the folder any more. */
function filesNotIn({ files = [] }: Matter, present: ReadonlySet<string>): CaseFile[] {
  const byPath = filesByPath(files);
  const isGone = (path: string, file: CaseFile) => !present.has(path) || byPath.get(path) !== file;
  return files.filter((file) => file.relativePath !== undefined && isGone(file.relativePath, file));
}

/** What programs leave beside documents: office locks, our own, and the "._contract.docx" that a Mac adds to each file. */
const notes = /^(~\$|\._|\.corvelane-)/;

/** The documents in the folder, and every registered file that is there though the listing leaves it out. */
async function listCaseFolder(root: string, registered: readonly CaseFile[]): Promise<string[]> {
  const paths = await listWorkspaceFiles(root, { force: true });
  const listing = new Set(paths.filter((path) => !notes.test(posix.basename(path)) && supported.has(formatOf(path))));
  const realRoot = await findInside(root, '.');
  for (const { relativePath } of registered) {
    if (realRoot === undefined || relativePath === undefined || listing.has(relativePath)) continue;
    const path = await findInside(root, relativePath);
    if (path === undefined || !(await exists(path))?.isFile()) continue;
    // Where letter case doesn't count, a renamed file still answers to its old name.
    if (!listing.has(portable(relative(realRoot, path)))) listing.add(relativePath);
  }
  return [...listing];
}

type Observation = NonNullable<CaseFile['observed']>;

type Look =
  | { kind: 'changed'; entry: string; path: string; observed: Observation }
  | { kind: 'unchanged' | 'gone' | 'too-large'; entry: string };

type ChangedLook = Extract<Look, { kind: 'changed' }>;

/** For a file that is as it was, one question to the file system. */
async function look(root: string, entry: string, file: CaseFile | undefined): Promise<Look> {
  const stats = await stat(join(root, entry)).catch(() => undefined);
  if (!stats) return { kind: 'gone', entry };
  const observed = observationOf(stats);
  if (isSameObservation(observed, file?.observed)) return { kind: 'unchanged', entry };
  const path = await findInside(root, entry);
  if (path === undefined) return { kind: 'gone', entry };
  if (!stats.isFile() || stats.size > maxFileBytes) return { kind: 'too-large', entry };
  return { kind: 'changed', entry, path, observed };
}

function isSameObservation(one: Observation, other: Observation | undefined): boolean {
  return one.size === other?.size && one.mtimeMs === other.mtimeMs && one.ctimeMs === other.ctimeMs;
}

async function findInside(root: string, path: string): Promise<string | undefined> {
  return resolveExistingWorkspacePath(root, path).catch(() => undefined);
}

/** What the changed entries are to the case: new materials, new contents of known files, or known files moved here. */
async function* incomingFrom(
  matter: Matter,
  looks: readonly ChangedLook[],
  gone: CaseFile[],
  failed: (entry: string, error: unknown) => void,
): AsyncGenerator<IncomingFile> {
  const byPath = filesByPath(matter.files);
  for (const { entry, path, observed } of looks) {
    const registered = byPath.get(entry);
    let hash: string | undefined;
    try {
      // Nothing else can be a known file, so it is read only once, when it is registered.
      if (registered || gone.length > 0) hash = await documentJobs.hash(path);
    } catch (error) {
      failed(entry, error);
      continue;
    }
    const known = registered ?? takeMoved(gone, hash);
    const file = known ?? newMaterial(entry);
    const isCurrent = known && (currentVersion(known)?.hash === hash || awaitsReplacement(matter, known, hash));
    const origin = file.currentVersionId ? 'external' : 'received';
    yield {
      file,
      ...(!isCurrent && { content: { path, size: observed.size, origin } }),
      note: { observed, ...(file.relativePath !== entry && { relativePath: entry, name: posix.basename(entry) }) },
    };
  }
}

/** The working file still holds what a version that the case graph has yet to write is to replace. */
function awaitsReplacement({ graphPublications = [] }: Matter, file: CaseFile, hash: string | undefined): boolean {
  return graphPublications.some(
    (order) =>
      order.fileId === file.id &&
      order.versionId === file.currentVersionId &&
      order.status !== 'synced' &&
      order.expectedHash === hash,
  );
}

/** The file that was moved here: the only one that is gone from its old place and had these contents. */
function takeMoved(gone: CaseFile[], hash: string | undefined): CaseFile | undefined {
  const [file, ...others] = gone.filter((file) => currentVersion(file)?.hash === hash);
  if (!file || others.length > 0) return undefined;
  gone.splice(gone.indexOf(file), 1);
  return file;
}

function newMaterial(entry: string): CaseFile {
  return {
    id: randomUUID(),
    name: posix.basename(entry),
    relativePath: entry,
    role: 'material',
    currentVersionId: '',
    versions: [],
  };
}

function noticeOfWaiting([first, ...others]: readonly WaitingRecord[]): string | undefined {
  if (!first) return undefined;
  const names = [first, ...others].map(({ name }) => name).join('、');
  return `已保存在案件中，但暂时无法写入案件文件夹，稍后会自动重试：${names}。原因：${first.reason}`;
}

function noticesOf(tooLarge: readonly string[], unreadable: readonly string[], listed: number): string[] {
  return [
    tooLarge.length > 0 ? [`以下文件超过单文件 50 MB 上限，未解析：${tooLarge.join('、')}`] : [],
    unreadable.length > 0
      ? [`以下文件无法读取，未更新：${unreadable.join('、')}。请关闭占用它的程序或检查权限后重试。`]
      : [],
    listed > maxEntries ? ['当前显示并处理前 500 份材料，请将大型目录分为多个案件。'] : [],
  ].flat();
}

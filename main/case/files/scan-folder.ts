import { randomUUID } from 'node:crypto';
import { Stats } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { join, posix, relative } from 'node:path';
import { type CaseFile, type CaseFileRole, currentVersion, type Matter, ordersOf } from '../../../common/case.ts';
import { garbledNames, isGarbled } from '../../../base/file-names.ts';
import { hasCode } from '../../../base/has-code.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { listCaseFolderFiles } from '../../threads/workspace-files.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { folderIdentity, folderProblem } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { noticeOfFiles } from './notice-of-files.ts';
import { followFolder } from './renamed-folder.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { exists, maxFileBytes, observationOf, portable } from '../record/file-identity.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { formatOf, isMaterial } from '../../../common/file-formats.ts';
import { tellsMore } from '../../../common/spare-copies.ts';
import { systemActor } from '../record/system-actor.ts';
import { readAgain, readInterrupted } from '../record/read-again.ts';
import { type IncomingFile, registerFiles } from './register-files.ts';
import { registerDocuments, registerResults, type WaitingRecord } from './register-records.ts';
import { roleOfFound } from './own-papers.ts';
import { filesByPath } from './registered-files.ts';
import { NoRoomOnDisk } from './room-on-disk.ts';
import { isAsLeft, isOwed, writeOwed } from './write-owed.ts';

/** Bringing the register of a case into step with its folder. Whatever somebody did there counts. */

/** So many materials are taken in by themselves. Whatever is registered is looked at, however much that is. */
const maxMaterials = 500;
/** Each look at a drive that has stopped answering keeps one of the program's threads. */
const maxLooks = 8;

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

/**
 * First what others did in the folder, so that nothing of it is written over; then what the folder is still to get.
 */
export async function scan(files: FilesContext, id: string): Promise<Matter> {
  const { store } = files;
  // Whoever looks at the folder has made none of these changes, nor written a draft that waited.
  const asSystem = <Result>(work: () => Result) => store.withActor(systemActor(store, 'case-folder'), work);
  await asSystem(async () => followFolder(store, await store.get(id)));
  await asSystem(() => readAgain(store, id));
  await asSystem(() => readInterrupted(store, id));
  const documents = await registerDocuments(files, id);
  const root = documents.matter.projectPath;
  // While the whole folder is away, nothing can be said of the files in it.
  const problem = await folderProblem(documents.matter);
  const isSeen = root !== undefined && problem === undefined;
  if (isSeen) await asSystem(() => rememberFolder(store, documents.matter, root));
  const found = isSeen ? await asSystem(() => lookThrough(files, documents.matter, root)) : [];
  const register = () => registerResults(files, id);
  const results = await (store.actor?.kind === 'human' ? asSystem(register) : register());
  const matter = await writeOwed(files.store, id, { isLookedThrough: isSeen });
  files.publish(matter);

  const waiting = [...documents.waiting, ...results.waiting, ...unwritten(matter)];
  const noticeOfFolder = waiting.length > 0 ? noticeOfWaiting(waiting) : problem;
  // One line for each: whoever reads of a large film should also know that a thousand papers were left out.
  const notices = [noticeOfFolder ?? [], found].flat();
  if (notices.length > 0) throw new ScanNotice(notices.join('\n'), matter, waiting);
  return matter;
}

/** A folder that is renamed or moved takes its case along. */
async function rememberFolder(store: MatterStore, { id, folderId }: Matter, root: string): Promise<void> {
  const identity = await folderIdentity(root);
  if (identity === undefined || identity === folderId) return;
  await store.mutate(id, (matter) => void (matter.folderId = identity));
}

/** Results that are registered, but that the folder couldn't be given. */
function unwritten(matter: Matter): WaitingRecord[] {
  return ordersOf(matter).flatMap(({ fileId, versionId, error = '' }) => {
    const file = matter.files?.find(({ id }) => id === fileId);
    const version = file?.versions.find(({ id }) => id === versionId);
    return file && version ? [{ id: version.artifactId ?? version.documentId, name: file.name, reason: error }] : [];
  });
}

/** Registers what has changed in the folder, and answers what the lawyer should know of it. */
async function lookThrough(files: FilesContext, matter: Matter, root: string): Promise<string[]> {
  const { listing, closed, isCut } = await listCaseFolder(root, matter.files ?? []);
  const present = new Set(listing);
  const byPath = filesByPath(matter.files);
  const find = finder(root);
  const lanes = new SerialQueues();
  const looks = await Promise.all(
    listing.map((entry, index) =>
      lanes.run(String(index % maxLooks), () => look(root, entry, byPath.get(entry), find)),
    ),
  );
  const changed = looks.filter((look) => look.kind === 'changed');
  const { unreadable, withoutRoom, leftOut } = await registerChanged(files, matter, changed, present);
  await markMissing(files, matter.id, present);
  const entriesOf = (kind: Look['kind']) => looks.filter((look) => look.kind === kind).map(({ entry }) => entry);
  const garbled = await namesOfGarbled(root, entriesOf('gone').filter(isGarbled));
  const shut = [
    ...closed.map((folder) => `${folder}/`),
    ...entriesOf('unreadable').filter((entry) => !isIn(closed, entry)),
    ...unreadable,
  ];
  const notices = noticesOf(entriesOf('too-large'), shut, leftOut);
  const full = noticeOfFiles(
    withoutRoom,
    (names) => `磁盘剩余空间不足 2 GB，以下文件未加入案件：${names}。请腾出空间。`,
  );
  return [...notices, ...full, ...garbled, ...(isCut ? [tooManyFiles] : [])];
}

/** Files and folders that are there under names which lead to none. */
async function namesOfGarbled(root: string, entries: readonly string[]): Promise<string[]> {
  const names = new Set<string>();
  for (const entry of entries) {
    const parts = entry.split('/');
    const first = parts.findIndex(isGarbled);
    const parent = parts.slice(0, first);
    const meant = await garbledNames(join(root, ...parent)).catch(() => undefined);
    const name = meant?.get(parts[first]!);
    if (name !== undefined) names.add([...parent, name].join('/'));
  }
  return noticeOfFiles([...names], (list) => `以下文件或文件夹的名称使用旧编码，未加入案件：${list}。请将其改名。`);
}

interface Registered {
  /** The files that can't be read now. */
  unreadable: readonly string[];
  /** Those whose copies would fill the disk. */
  withoutRoom: readonly string[];
  /** What is told when new materials found no room. */
  leftOut: string | undefined;
}

async function registerChanged(
  files: FilesContext,
  matter: Matter,
  changed: readonly ChangedLook[],
  present: ReadonlySet<string>,
): Promise<Registered> {
  if (changed.length === 0) return { unreadable: [], withoutRoom: [], leftOut: undefined };
  const unreadable: string[] = [];
  const withoutRoom: string[] = [];
  const failures: unknown[] = [];
  const failed = (path: string, error: unknown) => {
    // A file that was taken away since the folder was listed is left to the next scan.
    if (hasCode(error, 'ENOENT')) return;
    // What is wrong with the case's own disk is no matter of one file.
    if (error instanceof NoRoomOnDisk) withoutRoom.push(path);
    else if (hasCode(error, 'ENOSPC', 'EDQUOT', 'EROFS')) failures.push(error);
    else unreadable.push(path);
  };
  const materials = (matter.files ?? []).filter(({ role, missing }) => role === 'material' && !missing).length;
  const intake: Intake = {
    matter,
    gone: filesNotIn(matter, present),
    folders: new Set(Array.from(present, (path) => posix.dirname(path))),
    originalOf(file) {
      const document = matter.documents.find(({ id }) => id === currentVersion(file)?.documentId);
      return document && files.store.originalPath(matter.id, document);
    },
    beginnings: new Map(),
    room: maxMaterials - materials,
    leftOut: 0,
    roleOfOwn: (entry) => files.agentFiles.roleOf(matter.id, entry),
    failed,
  };
  const likely = likeliestFirst(changed, intake.gone);
  const ordered = likely.length > intake.room ? copiesLast(likely, matter.files) : likely;
  await registerFiles(files, matter.id, incomingFrom(intake, ordered), (file, error) =>
    failed(file.relativePath!, error),
  );
  if (failures.length > 0) throw failures[0];
  return { unreadable, withoutRoom, leftOut: noticeOfLeftOut(intake.leftOut, materials) };
}

async function markMissing(files: FilesContext, id: string, present: ReadonlySet<string>): Promise<void> {
  const matter = await files.store.get(id);
  const gone = filesNotIn(matter, present).filter((file) => !isOwed(matter, file));
  const missing = new Set(gone.map((file) => file.id));
  const isStale = (file: CaseFile) => file.relativePath !== undefined && Boolean(file.missing) !== missing.has(file.id);
  if (!matter.files?.some(isStale)) return;
  await files.store.mutate(id, (matter) => {
    for (const file of matter.files?.filter(isStale) ?? []) {
      if (file.missing) delete file.missing;
      else if (!takePlaceOfCopy(matter, file, missing)) file.missing = true;
    }
  });
}

/**
 * Many copy a folder before they delete the old one. What is cited, and what somebody has said of a paper, stays with the one
 * that is left; the copy's record goes with the file that was deleted.
 */
function takePlaceOfCopy({ files = [] }: Matter, file: CaseFile, missing: ReadonlySet<string>): boolean {
  if (file.role !== 'material') return false;
  const hash = currentVersion(file)?.hash;
  const isCopy = ({ id, name, role, relativePath, versions, category, source, batch, missing: isGone }: CaseFile) =>
    role === 'material' &&
    // What agents have cited is the one that tells more.
    !tellsMore(name, file.name) &&
    relativePath !== undefined &&
    !isGone &&
    !missing.has(id) &&
    versions.length === 1 &&
    versions[0]!.hash === hash &&
    !category &&
    !source &&
    !batch;
  const nearness = ({ relativePath }: CaseFile) => sharedNames(relativePath!, file.relativePath!);
  const [copy] = files
    .slice(files.indexOf(file) + 1)
    .filter(isCopy)
    .toSorted((one, other) => nearness(other) - nearness(one));
  if (!copy) return false;
  const placeOf = ({ name, relativePath, observed }: CaseFile) => ({
    name,
    relativePath: relativePath!,
    ...(observed && { observed }),
  });
  const [left, deleted] = [placeOf(copy), placeOf(file)];
  Object.assign(file, left);
  Object.assign(copy, deleted, { missing: true });
  return true;
}

/** The files that are not at their place in the folder any more. */
function filesNotIn({ files = [] }: Matter, present: ReadonlySet<string>): CaseFile[] {
  const byPath = filesByPath(files);
  const isGone = (path: string, file: CaseFile) => !present.has(path) || byPath.get(path) !== file;
  return files.filter((file) => file.relativePath !== undefined && isGone(file.relativePath, file));
}

/** The documents in the folder, and every registered file that is there though the listing leaves it out. */
async function listCaseFolder(
  root: string,
  registered: readonly CaseFile[],
): Promise<{ listing: string[]; closed: string[]; isCut: boolean }> {
  const { files: paths, closed, isCut } = await listCaseFolderFiles(root, { force: true });
  const mayHoldPapers = (path: string) => isGarbled(path) && posix.extname(path) === '';
  const listing = new Set(paths.filter((path) => isMaterial(formatOf(path)) || mayHoldPapers(path)));
  const realRoot = await findInside(root, '.');
  for (const { relativePath } of registered) {
    if (realRoot === undefined || relativePath === undefined || listing.has(relativePath)) continue;
    // Of what lies in a closed folder nobody can say that it is gone.
    if (isIn(closed, relativePath)) {
      listing.add(relativePath);
      continue;
    }
    const path = await findInside(root, relativePath);
    if (path === undefined || !(await exists(path))?.isFile()) continue;
    // Where letter case doesn't count, a renamed file still answers to its old name.
    if (!listing.has(portable(relative(realRoot, path)))) listing.add(relativePath);
  }
  return { listing: [...listing], closed, isCut };
}

const isIn = (folders: readonly string[], path: string) => folders.some((folder) => path.startsWith(`${folder}/`));

type Observation = NonNullable<CaseFile['observed']>;

type Look =
  | { kind: 'changed'; entry: string; path: string; observed: Observation }
  | { kind: 'unchanged' | 'gone' | 'unreadable' | 'too-large'; entry: string };

type ChangedLook = Extract<Look, { kind: 'changed' }>;

/** For a file that is as it was, one question to the file system. */
async function look(
  root: string,
  entry: string,
  file: CaseFile | undefined,
  find: ReturnType<typeof finder>,
): Promise<Look> {
  const itself = await lstat(join(root, entry)).catch((error: unknown) => error);
  const isLink = itself instanceof Stats && itself.isSymbolicLink();
  const stats = isLink ? await stat(join(root, entry)).catch((error: unknown) => error) : itself;
  // A link may lead nowhere, or in a circle.
  if (hasCode(stats, 'ENOENT', 'ENOTDIR', 'ELOOP')) return { kind: 'gone', entry };
  if (!(stats instanceof Stats)) return { kind: 'unreadable', entry };
  const observed = observationOf(stats);
  if (file?.observed && isUnchanged(stats, file.observed)) return { kind: 'unchanged', entry };
  const path = await find(entry, isLink);
  // Git also lists what has become a pipe since.
  if (path === undefined || !stats.isFile()) return { kind: 'gone', entry };
  if (stats.size > maxFileBytes) return { kind: 'too-large', entry };
  return { kind: 'changed', entry, path, observed };
}

/** File systems keep shorter texts beside the name, and count no room for them. */
const maxBytesWithoutRoom = 4096;

/**
 * A sync program that frees the room of a file changes nothing but its entry. To read such a file would fetch it again, for
 * which the lawyer's question waits, or fail without a connection.
 */
function isUnchanged({ size, mtimeMs, ctimeMs, blocks }: Stats, last: Observation): boolean {
  if (size !== last.size || mtimeMs !== last.mtimeMs) return false;
  return ctimeMs === last.ctimeMs || (blocks === 0 && size > maxBytesWithoutRoom);
}

/**
 * Finds where entries of a folder really lie, and nothing that lies outside. Of a plain file only its folder is asked, and
 * each folder once: a project may hold many thousand files that are no materials of the case.
 */
function finder(root: string): (entry: string, isLink: boolean) => Promise<string | undefined> {
  const folders = new Map<string, Promise<string | undefined>>();
  return async (entry, isLink) => {
    if (isLink) return findInside(root, entry);
    const name = posix.dirname(entry);
    let folder = folders.get(name);
    if (!folder) folders.set(name, (folder = findInside(root, name)));
    const place = await folder;
    return place === undefined ? undefined : join(place, posix.basename(entry));
  };
}

async function findInside(root: string, path: string): Promise<string | undefined> {
  return resolveExistingWorkspacePath(root, path).catch(() => undefined);
}

interface Intake {
  readonly matter: Matter;
  /** The files that aren't at their place any more. Those that are found elsewhere go. */
  readonly gone: CaseFile[];
  /** Where papers lie now. */
  readonly folders: ReadonlySet<string>;
  /** Where the last version of a file is kept. */
  readonly originalOf: (file: CaseFile) => string | undefined;
  /** What Word documents say of their beginning, by their paths: those that are gone are asked for again and again. */
  readonly beginnings: Map<string, Promise<string | undefined>>;
  /** How many new materials may still come in. */
  room: number;
  leftOut: number;
  /** Of what an agent has written there, or we have saved. */
  readonly roleOfOwn: (entry: string) => CaseFileRole | undefined;
  readonly failed: (entry: string, error: unknown) => void;
}

/** What the changed entries are to the case: new materials, new contents of known files, or known files moved here. */
async function* incomingFrom(intake: Intake, looks: readonly ChangedLook[]): AsyncGenerator<IncomingFile> {
  const { matter, gone } = intake;
  const byPath = filesByPath(matter.files);
  for (const { entry, path, observed } of looks) {
    const registered = byPath.get(entry);
    const mayBeMoved = ({ observed: last }: CaseFile) => last === undefined || last.size === observed.size;
    let hash: string | undefined;
    try {
      // Nothing else can be a known file, so it is read only once, when it is registered.
      if (registered || gone.some(mayBeMoved)) hash = await documentJobs.hash(path);
    } catch (error) {
      intake.failed(entry, error);
      continue;
    }
    const known = registered ?? takeMoved(intake, entry, hash) ?? (await takeRenamed(intake, entry, path));
    const ownRole = intake.roleOfOwn(entry);
    const file = known ?? newFile(entry, ownRole ?? (await roleOfFound(entry, () => beginningOf(intake, path))));
    if (!known && file.role === 'material' && --intake.room < 0) {
      intake.leftOut++;
      continue;
    }
    const isCurrent = known && isAsLeft(matter, known, hash);
    const origin = ownRole ? 'agent' : file.currentVersionId ? 'external' : 'received';
    yield {
      file,
      ...(!isCurrent && { content: { path, size: observed.size, origin } }),
      note: { observed, ...(file.relativePath !== entry && { relativePath: entry, name: posix.basename(entry) }) },
    };
  }
}

/** Where not all papers find room, none is left out for a second copy of another: whole sticks are copied twice. */
function copiesLast(looks: readonly ChangedLook[], files: readonly CaseFile[] = []): readonly ChangedLook[] {
  const keyOf = (name: string, size?: number) => `${size} ${name}`;
  const keyOfLook = ({ entry, observed }: ChangedLook) => keyOf(posix.basename(entry), observed.size);
  const present = files.filter(({ missing }) => !missing);
  const first = new Map<string, ChangedLook | undefined>(
    present.map(({ name, observed }) => [keyOf(name, observed?.size), undefined]),
  );
  for (const look of looks) if (!first.has(keyOfLook(look))) first.set(keyOfLook(look), look);
  const isCopy = (look: ChangedLook) => first.get(keyOfLook(look)) !== look;
  return [...looks.filter((look) => !isCopy(look)), ...looks.filter(isCopy)];
}

/** Somebody may have copied a file and then moved it: what looks more like the file itself is asked first. */
function likeliestFirst(looks: readonly ChangedLook[], gone: readonly CaseFile[]): readonly ChangedLook[] {
  if (gone.length === 0) return looks;
  const likeness = ({ entry, observed: { size, mtimeMs } }: ChangedLook) =>
    gone.reduce((most, { name, observed }) => {
      if (observed?.size !== size) return most;
      return Math.max(most, 1 + (observed.mtimeMs === mtimeMs ? 2 : 0) + (name === posix.basename(entry) ? 1 : 0));
    }, 0);
  const likenesses = new Map(looks.map((look) => [look, likeness(look)]));
  return looks.toSorted((one, other) => likenesses.get(other)! - likenesses.get(one)!);
}

/**
 * The file that was moved here: the only one that is gone from its old place and had these contents. Where a folder that
 * was renamed holds the same paper twice, each goes on under its own name. So does a document that was also changed since
 * the folder was last looked at, which would pass for evidence otherwise. One that was gone before was deleted: what has its
 * name now may be the other side's.
 */
function takeMoved({ matter, gone, folders }: Intake, entry: string, hash: string | undefined): CaseFile | undefined {
  const equal = gone.filter((file) => isAsLeft(matter, file, hash));
  const wentAlong = ({ role, relativePath, missing }: CaseFile) =>
    role !== 'material' &&
    !missing &&
    !folders.has(posix.dirname(relativePath!)) &&
    sharedNames(entry, relativePath!) > 0;
  const candidates = equal.length > 0 ? equal : gone.filter(wentAlong);
  const shared = candidates.map(({ relativePath }) => sharedNames(entry, relativePath!));
  const most = Math.max(...shared);
  const isNearest = (_: CaseFile, index: number) => shared[index] === most;
  const [file, ...others] = candidates.length > 1 && most > 0 ? candidates.filter(isNearest) : candidates;
  if (!file || others.length > 0) return undefined;
  gone.splice(gone.indexOf(file), 1);
  return file;
}

/**
 * The document that was given another name and another text since the folder was last looked at. Only what office programs
 * keep of its beginning tells that.
 */
async function takeRenamed(intake: Intake, entry: string, path: string): Promise<CaseFile | undefined> {
  const { gone, originalOf } = intake;
  const documents = gone.filter(
    ({ role, name, missing }) => role !== 'material' && !missing && formatOf(name) === 'docx',
  );
  if (documents.length === 0 || formatOf(entry) !== 'docx') return undefined;
  const begun = await beginningOf(intake, path);
  if (begun === undefined) return undefined;
  const beginnings = await Promise.all(documents.map((file) => beginningOf(intake, originalOf(file))));
  const [file, ...others] = documents.filter((_, index) => beginnings[index] === begun);
  if (!file || others.length > 0) return undefined;
  gone.splice(gone.indexOf(file), 1);
  return file;
}

function beginningOf({ beginnings }: Intake, path = ''): Promise<string | undefined> {
  const known = beginnings.get(path) ?? documentJobs.docxBeginning(path).catch(() => undefined);
  beginnings.set(path, known);
  return known;
}

/** How many names two paths have in common at their ends. */
function sharedNames(one: string, other: string): number {
  const [names, others] = [one, other].map((path) => path.split('/').toReversed());
  const first = names!.findIndex((name, index) => name !== others![index]);
  return first === -1 ? names!.length : first;
}

function newFile(entry: string, role: CaseFile['role']): CaseFile {
  return {
    id: randomUUID(),
    name: posix.basename(entry),
    relativePath: entry,
    role,
    currentVersionId: '',
    versions: [],
  };
}

function noticeOfWaiting(waiting: readonly WaitingRecord[]): string[] {
  return noticeOfFiles(
    waiting.map(({ name }) => name),
    (names) => `已保存在案件中，但暂时无法写入案件文件夹，稍后会自动重试：${names}。原因：${waiting[0]!.reason}`,
  );
}

function noticesOf(tooLarge: readonly string[], unreadable: readonly string[], leftOut: string | undefined): string[] {
  return [
    noticeOfFiles(tooLarge, (names) => `以下文件超过单文件 50 MB 上限，未解析：${names}`),
    noticeOfFiles(unreadable, (names) => `以下文件无法读取，未更新：${names}。请关闭占用它的程序或检查权限后重试。`),
    leftOut ?? [],
  ].flat();
}

const tooManyFiles = '文件夹中的文件过多，未能全部查看，可能有材料未加入案件。请将大型目录分为多个案件。';

function noticeOfLeftOut(count: number, materials: number): string | undefined {
  if (count === 0) return undefined;
  if (materials <= maxMaterials) return '当前显示并处理前 500 份材料，请将大型目录分为多个案件。';
  return `案件已有 ${materials} 份材料，文件夹中另有 ${count} 份未加入，请将大型目录分为多个案件。`;
}

import { randomUUID } from 'node:crypto';
import { join, posix } from 'node:path';
import { type CaseFile, type DocumentRecord, type Matter, ordersOf } from '../../../common/case.ts';
import { garbledNames, isGarbled } from '../../../base/file-names.ts';
import { hasCode } from '../../../base/has-code.ts';
import { folderIdentity, folderProblem } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { beginningOf, gatherSigns, isIn, listCaseFolder, type Look, lookAt, type SeenFile } from './look-at-folder.ts';
import { noticeOfFiles } from './notice-of-files.ts';
import { followFolder } from './renamed-folder.ts';
import type { MatterStore } from '../record/matter-store.ts';
import { systemActor } from '../record/system-actor.ts';
import { readAgain, readInterrupted } from '../record/read-again.ts';
import { recognisePapers, type Recognised } from './recognise-papers.ts';
import { type IncomingFile, registerFiles } from './register-files.ts';
import { registerDocuments, registerResults, type WaitingRecord } from './register-records.ts';
import { roleOfFound } from './own-papers.ts';
import { filesByPath } from './registered-files.ts';
import { NoRoomOnDisk } from './room-on-disk.ts';
import { settleGone } from './settle-gone.ts';
import { writeOwed } from './write-owed.ts';

/** Bringing the register of a case into step with its folder. Whatever somebody did there counts. */

/** So many materials are taken in by themselves. Whatever is registered is looked at, however much that is. */
const maxMaterials = 500;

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
  asSystem(() => readAgain(store, id, files.publish)).catch(console.error);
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
  const materials = (matter.files ?? []).filter(({ role, missing }) => role === 'material' && !missing).length;
  const room = maxMaterials - materials;
  const leftOut = room > 0 ? new Set<string>() : stillLeftOut(files, matter, listing);
  const looks = await lookAt(
    root,
    matter,
    listing.filter((entry) => !leftOut.has(entry)),
  );
  const unreadable: string[] = [];
  const withoutSpace: string[] = [];
  const failures: unknown[] = [];
  const failed = (path: string, error: unknown) => {
    // A file that was taken away since the folder was listed is left to the next scan.
    if (hasCode(error, 'ENOENT')) return;
    // What is wrong with the case's own disk is no matter of one file.
    if (error instanceof NoRoomOnDisk) withoutSpace.push(path);
    else if (hasCode(error, 'ENOSPC', 'EDQUOT', 'EROFS')) failures.push(error);
    else unreadable.push(path);
  };
  const originalOf = (document: DocumentRecord) => files.store.originalPath(matter.id, document);
  const { papers, found } = await gatherSigns(matter, looks, originalOf, failed);
  const recognised = recognisePapers(papers, found);
  await registerFiles(
    files,
    matter.id,
    incomingFrom({ files, matter, room, leftOut }, found, recognised),
    (file, error) => failed(file.relativePath!, error),
  );
  files.leftOut.set(matter.id, leftOut);
  if (failures.length > 0) throw failures[0];
  await settleGone(files.store, matter.id, recognised);

  const entriesOf = (kind: Look['kind']) => looks.filter((look) => look.kind === kind).map(({ entry }) => entry);
  const garbled = await namesOfGarbled(root, entriesOf('gone').filter(isGarbled));
  const shut = [
    ...closed.map((folder) => `${folder}/`),
    ...entriesOf('unreadable').filter((entry) => !isIn(closed, entry)),
    ...unreadable,
  ];
  const notices = noticesOf(entriesOf('too-large'), shut, noticeOfLeftOut(leftOut.size, materials));
  const full = noticeOfFiles(
    withoutSpace,
    (names) => `磁盘剩余空间不足 2 GB，以下文件未加入案件：${names}。请腾出空间。`,
  );
  return [...notices, ...full, ...garbled, ...(isCut ? [tooManyFiles] : [])];
}

/**
 * The new materials that found no room at the last look. As long as there is none, and no paper has gone that might be one
 * of them, nobody needs to look at them again.
 */
function stillLeftOut(
  files: FilesContext,
  { id, files: registered = [] }: Matter,
  listing: readonly string[],
): Set<string> {
  const present = new Set(listing);
  const isNewlyGone = ({ relativePath, missing }: CaseFile) =>
    relativePath !== undefined && !missing && !present.has(relativePath);
  const known = files.leftOut.get(id);
  if (!known || registered.some(isNewlyGone)) return new Set();
  const byPath = filesByPath(registered);
  const isOut = (entry: string) => known.has(entry) && !byPath.has(entry) && !files.agentFiles.roleOf(id, entry);
  return new Set(listing.filter(isOut));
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

interface Intake {
  files: FilesContext;
  matter: Matter;
  /** How many new materials may still come in. */
  room: number;
  /** Those that found none. */
  leftOut: Set<string>;
}

/** What is to be registered of the files that were found: new materials, and known ones with a new text or place. */
async function* incomingFrom(
  { files, matter, room, leftOut }: Intake,
  found: readonly SeenFile[],
  { answers }: Recognised,
): AsyncGenerator<IncomingFile> {
  const changed = found.filter((file) => !file.isAsSeen);
  const isCopy = ({ path }: SeenFile) => Number(answers.get(path)!.isCopy ?? false);
  // None is left out for a second copy of another.
  const ordered = changed.length > room ? changed.toSorted((one, other) => isCopy(one) - isCopy(other)) : changed;
  for (const { path: entry, realPath: path, observed } of ordered) {
    const { file: known, isChanged } = answers.get(entry)!;
    const ownRole = files.agentFiles.roleOf(matter.id, entry);
    const file = known ?? newFile(entry, ownRole ?? (await roleOfFound(entry, () => beginningOf(path))));
    if (!known && file.role === 'material' && --room < 0) {
      leftOut.add(entry);
      continue;
    }
    const origin = ownRole ? 'agent' : file.currentVersionId ? 'external' : 'received';
    yield {
      file,
      ...((isChanged || !known) && { content: { path, size: observed.size, origin } }),
      note: { observed, ...(file.relativePath !== entry && { relativePath: entry, name: posix.basename(entry) }) },
    };
  }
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

/*
 * Creates, trashes and moves entries in the folder that is linked to a case. `apply` checks the
 * path and picks the operation; a move then writes a pending journal, changes the disk, notes what
 * arrived, and has `finish` update the record and complete the journal. `recover` reads the same
 * journal after a failure and compares file identities to decide whether to finish the move or to
 * cancel it. A case has one journal file, so a pending move must be settled by `recover` before
 * the next one overwrites it.
 */
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { link, mkdir, open, realpath, rename, rmdir, writeFile } from 'node:fs/promises';
import { isAbsolute, join, posix } from 'node:path';
import type { Matter, ProjectEntryMutation } from '../../../common/case.ts';
import { writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { hasCode } from '../../../base/has-code.ts';
import { patiently } from '../../../base/patiently.ts';
import { flushFile } from '../../../base/replace-file.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { exists, type FileIdentity, fileIdentity, portable, refusesLinks, same } from '../record/file-identity.ts';
import { isPlainName, openElsewhere, removeSecondName } from './folder-entries.ts';
import { isOpenElsewhere } from './open-elsewhere.ts';
import { readLatestJson } from '../record/json-file-cache.ts';
import type { MatterStore, ReportMatter } from '../record/matter-store.ts';
import { systemActor } from '../record/system-actor.ts';

/**
 * What the lawyer does to files and folders in the project's tree. A move changes several names one after another, so it
 * is written down first: after a crash it is finished or taken back before anything else touches the case.
 */

export interface ProjectEntryJournal {
  version: 1;
  /**
   * `recover` acts on `pending` alone; the other two tell it that nothing is left to do.
   */
  state: 'pending' | 'completed' | 'cancelled';
  /** The real path of the case folder. */
  root: string;
  fromPath: string;
  toPath: string;
  /** The moved entry. */
  source: FileIdentity;
  /** What stands at the new place: first what was reserved there, then what was moved there. */
  destination?: FileIdentity;
  /** The registered files that move along, with their new paths. */
  files: { id: string; path: string }[];
  /** Where a file waits while it moves. */
  stagingPath?: string;
}

/**
 * Called last in `finish`, after the record is saved and published, and so also for a move that
 * `recover` completes.
 */
export type EntryMoved = (matter: Matter, fromPath: string, toPath: string) => void;

export class ProjectEntryOperations {
  private readonly store: MatterStore;
  private readonly publish: ReportMatter;
  private readonly moved: EntryMoved;

  constructor(store: MatterStore, publish: ReportMatter, moved: EntryMoved = () => undefined) {
    this.store = store;
    this.publish = publish;
    this.moved = moved;
  }

  journalPath(id: string): string {
    return join(this.store.directory(id), 'project-entry-move.json');
  }

  /**
   * Replaces the whole journal, so whoever changes one field has to spread the others.
   */
  async save(id: string, journal: ProjectEntryJournal): Promise<void> {
    await writeFileAtomicQueued(this.journalPath(id), JSON.stringify(journal));
  }

  async apply(id: string, mutation: ProjectEntryMutation, trash: (path: string) => Promise<void>): Promise<void> {
    const matter = await this.store.get(id);
    if (matter.projectPath === undefined) throw new Error('项目尚未关联文件夹。');
    const root = await realpath(matter.projectPath);
    const path = projectRelativePath(mutation.path);
    switch (mutation.operation) {
      case 'create-directory':
        // Without `recursive` this fails if the name is taken, instead of passing an existing
        // folder off as a new one.
        return mkdir(await checkedPath(root, path, true));
      case 'create-file':
        return createEmptyFile(await checkedPath(root, path, true));
      case 'trash':
        // Called for its check alone: what is neither an ordinary file nor a folder is refused
        // before it reaches `trash`.
        await entryAt(root, path);
        return trash(await checkedPath(root, path));
      case 'move':
        return this.move(id, matter, root, path, mutation.toPath);
      default:
        throw new Error('不支持的文件操作。');
    }
  }

  private async move(id: string, matter: Matter, root: string, fromPath: string, target: unknown): Promise<void> {
    const source = await entryAt(root, fromPath);
    const toPath = projectRelativePath(target);
    if (toPath === fromPath) return;
    // The slash matters: `a` may become `ab`, but not `a/b`.
    if (toPath.startsWith(`${fromPath}/`)) throw new Error('不能把文件夹移入它自身或它的子文件夹。');
    const destination = await checkedPath(root, toPath, true);
    // Gives an early answer before anything is changed. A name that is taken after this is still
    // refused by `link`, `mkdir` or the `wx` flag further on.
    if (await exists(destination)) throw new Error('目标位置已存在同名文件或文件夹，未覆盖任何内容。');
    const papers = (matter.files ?? []).flatMap(({ relativePath }) => relativePath ?? []);
    // Locks lie beside each paper, so for a folder the registered papers below it are asked one by
    // one.
    for (const path of new Set([fromPath, ...papers.filter((path) => path.startsWith(`${fromPath}/`))])) {
      if (await isOpenElsewhere(join(root, path))) throw new Error(openElsewhere);
    }

    const hiddenName = `.corvelane-${randomUUID()}.move`;
    // New paths keep what follows the moved entry: when `a/b` becomes `c`, the paper `a/b/x.pdf`
    // gets `c` and `/x.pdf`, thus `c/x.pdf`. Only a file gets a staging path, in the folder where
    // it already lies; a folder is renamed directly.
    const journal: ProjectEntryJournal = {
      version: 1,
      state: 'pending',
      root,
      fromPath,
      toPath,
      source: source.identity,
      files: (matter.files ?? []).flatMap(({ id, relativePath }) =>
        relativePath === fromPath || relativePath?.startsWith(`${fromPath}/`)
          ? [{ id, path: toPath + relativePath.slice(fromPath.length) }]
          : [],
      ),
      ...(source.isFile && { stagingPath: posix.join(posix.dirname(fromPath), hiddenName) }),
    };
    // Must come before the first rename, or a crash would leave a file under its hidden name with
    // nothing to tell where it belongs.
    await this.save(id, journal);
    try {
      if (journal.stagingPath !== undefined) {
        const staged = join(root, journal.stagingPath);
        await patiently(() => rename(source.path, staged));
        // The staged name stays beside the new one until `finish` removes it. Only a copy calls
        // back here, to put its own identity into the journal.
        await publishFile(staged, destination, (reserved) => this.save(id, { ...journal, destination: reserved }));
      } else {
        await moveFolder(source.path, destination);
      }
      // A linked or renamed entry keeps the identity of the source, but a copy has its own.
      // `recover` needs the one that really arrived.
      const arrived = { ...journal, destination: fileIdentity((await exists(destination))!) };
      await this.save(id, arrived);
      await this.finish(id, arrived);
    } catch (error) {
      await this.recover(id);
      // These codes mean that something took the new name in the meantime; other errors go on as
      // they are.
      if (!hasCode(error, 'EEXIST', 'ENOTEMPTY')) throw error;
      throw new Error('目标位置已被占用，未覆盖内容；源文件或恢复副本仍保留。', { cause: error });
    }
  }

  /** Tells the case where its files lie now. */
  async finish(id: string, journal: ProjectEntryJournal): Promise<void> {
    const matter = await this.store.withActor(systemActor(this.store, 'project-file-operation'), () =>
      this.store.mutate(id, (matter) => {
        for (const { id: fileId, path } of journal.files) {
          const file = matter.files?.find((file) => file.id === fileId);
          // The paper may have left the record since the journal was written.
          if (!file) continue;
          file.relativePath = path;
          file.name = posix.basename(path);
          // It describes the file at its old place; a copy has another identity, and a rename may
          // change the ctime.
          delete file.observed;
        }
      }),
    );
    // Comes after the record: a crash between the two leaves the journal pending, and running
    // `finish` again sets the same paths. The staged name goes only afterwards, because `recover`
    // may have to compare its content with a copy.
    await this.save(id, { ...journal, state: 'completed' });
    if (journal.stagingPath !== undefined) {
      await removeSecondName(join(journal.root, journal.stagingPath), join(journal.root, journal.toPath));
    }
    this.publish(matter);
    this.moved(matter, journal.fromPath, journal.toPath);
  }

  /** Finishes an interrupted move or takes it back. Runs before everything else that touches the case's files. */
  async recover(id: string): Promise<void> {
    const { value, corrupted } = await readLatestJson(this.journalPath(id));
    // A damaged journal stops the case only if no readable value was found.
    if (corrupted && value === undefined) throw new Error('文件移动恢复记录损坏，原文件仍保留，请保留项目数据。');
    const journal = value as ProjectEntryJournal | undefined;
    if (journal?.state !== 'pending') return;
    if (journal.version !== 1) throw new Error('文件移动恢复记录格式不受支持。');
    const { projectPath } = await this.store.get(id);
    const root = projectPath === undefined ? undefined : await realpath(projectPath).catch(() => undefined);
    // The drive may not be connected now. Everything else about the case goes on.
    if (root === undefined) return;
    // The paths and identities in the journal belong to the old folder and would prove nothing in
    // another.
    if (root !== journal.root) throw new Error('项目目录已变化，未修改文件移动恢复记录。');

    const { fromPath, toPath, stagingPath } = journal;
    const staged = stagingPath === undefined ? undefined : join(root, stagingPath);
    const source = await identityAt(join(root, fromPath));
    const destination = await identityAt(join(root, toPath));
    // Without a noted destination no copy was begun, so only the source itself can have arrived
    // there.
    if (same(destination, journal.destination ?? journal.source)) {
      // A folder arrives by one rename and a link is the source itself, so both are whole. A copy
      // has the noted identity from its first byte on, and only equal hashes show that it was
      // written to the end.
      const isWhole =
        staged === undefined ||
        same(destination, journal.source) ||
        (await actualHash(staged)) === (await actualHash(join(root, toPath)));
      if (isWhole) return this.finish(id, { ...journal, destination: destination! });
      // A copy that was never finished must not pass for the file.
      const hidden = join(root, posix.dirname(toPath), `.corvelane-${randomUUID()}.move`);
      await patiently(() => rename(join(root, toPath), hidden));
    }
    // The old name is given back only if it is free and the staged file is still the one that was
    // moved. If the first rename never happened, the source is in place and this is skipped.
    if (!source && staged !== undefined && same(await identityAt(staged), journal.source)) {
      await publishFile(staged, join(root, fromPath));
    }
    await this.save(id, { ...journal, state: 'cancelled' });
  }
}

/**
 * Refuses the empty path, which is the root itself, and drive letters on every platform, as
 * `isAbsolute` accepts `C:x` as relative.
 */
function projectRelativePath(value: unknown): string {
  const isInside = typeof value === 'string' && value !== '' && !isAbsolute(value) && !/^[a-z]:|\0/i.test(value);
  if (!isInside) throw new Error('请选择项目内的文件或文件夹，不能修改项目根目录。');
  const parts = portable(value).split('/');
  if (!parts.every(isPlainName)) throw new Error('名称无效，或路径指向受保护的项目数据。');
  return parts.join('/');
}

/** Walks down to an entry and follows no link. With `isDestination` the entry itself needn't exist. */
async function checkedPath(root: string, path: string, isDestination = false): Promise<string> {
  const parts = path.split('/');
  // For `a/b/c` this looks at `a`, `a/b` and `a/b/c` in turn. Parents must exist even for a
  // destination; none are created on the way.
  for (const [index] of parts.entries()) {
    const isWhole = index === parts.length - 1;
    const place = join(root, ...parts.slice(0, index + 1));
    const entry = await exists(place);
    if (!entry && isWhole && isDestination) return place;
    if (!entry) throw new Error('文件或目标文件夹不存在，请刷新后重试。');
    if (entry.isSymbolicLink()) throw new Error('不能通过符号链接修改文件，请选择项目中的原始文件夹。');
    if (!isWhole && !entry.isDirectory()) throw new Error('目标的上级路径不是文件夹。');
  }
  return resolveExistingWorkspacePath(root, path);
}

async function entryAt(root: string, path: string): Promise<{ path: string; identity: FileIdentity; isFile: boolean }> {
  const place = await checkedPath(root, path);
  const entry = await exists(place);
  if (!entry?.isFile() && !entry?.isDirectory()) throw new Error('只支持项目内的普通文件和文件夹。');
  return { path: place, identity: fileIdentity(entry), isFile: entry.isFile() };
}

async function identityAt(path: string): Promise<FileIdentity | undefined> {
  const entry = await exists(path);
  return entry && fileIdentity(entry);
}

/**
 * `wx` fails on a name that is taken, even if that happened after `checkedPath` looked.
 */
async function createEmptyFile(path: string): Promise<void> {
  const file = await open(path, 'wx');
  await file.sync().finally(() => file.close());
}

/**
 * Gives a file a second name, which must be free. Where the file system has no second names the file is copied, and
 * `reserve` learns which entry the copy is before a byte of it is written.
 */
async function publishFile(
  source: string,
  destination: string,
  reserve: (destination: FileIdentity) => Promise<void> = async () => undefined,
): Promise<void> {
  try {
    // `link` fails where a name exists, whereas `rename` could replace the file there.
    await patiently(() => link(source, destination));
  } catch (error) {
    if (!refusesLinks(error)) throw error;
    await copyReserved(source, destination, reserve);
  }
  await flushFile(destination);
}

async function copyReserved(
  source: string,
  destination: string,
  reserve: (destination: FileIdentity) => Promise<void>,
): Promise<void> {
  const target = await open(destination, 'wx');
  try {
    const reserved = fileIdentity(await target.stat({ bigint: true }));
    // Has to be saved before the first byte: after a crash `recover` would otherwise not know the
    // unfinished copy as its own and would leave it at the new place.
    await reserve(reserved);
    await writeFile(target, createReadStream(source));
    await target.sync();
    // The open handle goes on writing to its own file even if another one has been put at that
    // path.
    if (!same(await identityAt(destination), reserved)) {
      throw new Error('目标文件在移动期间被替换，原文件副本仍保留。');
    }
  } finally {
    await target.close();
  }
}

/** The new name is reserved first, so that nothing that appears there meanwhile is replaced. */
async function moveFolder(source: string, destination: string): Promise<void> {
  await mkdir(destination);
  const reserved = await identityAt(destination);
  try {
    // Windows doesn't rename onto an existing folder, so the reservation is removed just before.
    // Elsewhere the rename replaces the empty folder, and fails if something was put into it.
    if (process.platform === 'win32') {
      if (!same(await identityAt(destination), reserved)) throw new Error('目标位置在移动前已变化。');
      await rmdir(destination);
    }
    await patiently(() => rename(source, destination));
  } catch (error) {
    // Takes back only its own reservation, and `rmdir` only while it is empty.
    if (same(await identityAt(destination), reserved)) await rmdir(destination).catch(() => undefined);
    throw error;
  }
}

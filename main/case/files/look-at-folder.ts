import { Stats } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { join, posix, relative } from 'node:path';
import {
  type CaseFile,
  type DocumentRecord,
  currentVersion,
  type Matter,
  type Observation,
} from '../../../common/case.ts';
import { isGarbled } from '../../../base/file-names.ts';
import { hasCode } from '../../../base/has-code.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { formatOf, isMaterial } from '../../../common/file-formats.ts';
import { listCaseFolderFiles } from '../../threads/workspace-files.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { exists, maxFileBytes, observationOf, portable } from '../record/file-identity.ts';
import type { FoundFile, KnownPaper } from './recognise-papers.ts';
import { filesByPath } from './registered-files.ts';
import { textsOf } from './write-owed.ts';

/** What lies in a case folder now, and the signs by which `recognise-papers.ts` tells which papers these are. */

/** Each look at a drive that has stopped answering keeps one of the program's threads. */
const maxLooks = 8;

/** The documents in the folder, and every registered file that is there though the listing leaves it out. */
export async function listCaseFolder(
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

export const isIn = (folders: readonly string[], path: string) =>
  folders.some((folder) => path.startsWith(`${folder}/`));

export type Look =
  | { kind: 'changed'; entry: string; path: string; observed: Observation }
  | { kind: 'unchanged' | 'gone' | 'unreadable' | 'too-large'; entry: string };

/** A look at each of these entries of the folder. */
export async function lookAt(root: string, { files }: Matter, entries: readonly string[]): Promise<Look[]> {
  const byPath = filesByPath(files);
  const find = finder(root);
  return inLanes(entries, (entry) => look(root, entry, byPath.get(entry), find));
}

async function inLanes<Item, Result>(items: readonly Item[], work: (item: Item) => Promise<Result>): Promise<Result[]> {
  const lanes = new SerialQueues();
  return Promise.all(items.map((item, index) => lanes.run(String(index % maxLooks), () => work(item))));
}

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

/** A file that may be another paper than before, or another text. */
export interface ChangedFile extends FoundFile {
  isAsSeen?: false;
  /** With all links resolved. */
  realPath: string;
  observed: Observation;
}

export type SeenFile = ChangedFile | (FoundFile & { isAsSeen: true });

/**
 * A file is read for this only where a known paper lies, or while one of its size is away; the beginning of a Word document
 * only while one of ours is. In a new folder nothing is read.
 */
export async function gatherSigns(
  matter: Matter,
  looks: readonly Look[],
  originalOf: (document: DocumentRecord) => string,
  failed: (entry: string, error: unknown) => void,
): Promise<{ papers: KnownPaper[]; found: SeenFile[] }> {
  const { files = [] } = matter;
  const byPath = filesByPath(files);
  const present = new Set(looks.map(({ entry }) => byPath.get(entry)));
  const away = new Set(files.filter((file) => file.relativePath !== undefined && !present.has(file)));
  const sizes = new Set(Array.from(away, ({ observed }) => observed?.size));
  const documents = new Map(matter.documents.map((document) => [document.id, document]));
  /** The Word documents of our own that aren't at their places. */
  const begunHere = new Map<CaseFile, DocumentRecord>();
  for (const file of away) {
    const document = documents.get(currentVersion(file)?.documentId ?? '');
    if (document?.format === 'docx' && file.role !== 'material' && !file.missing) begunHere.set(file, document);
  }

  const sign = async (look: Look): Promise<SeenFile | undefined> => {
    const { entry } = look;
    const isKnown = byPath.has(entry);
    // Of what can't be read now nobody can say that it has changed.
    const asSeen = isKnown ? ({ path: entry, isAsSeen: true } as const) : undefined;
    if (look.kind !== 'changed') return asSeen;
    const { path: realPath, observed } = look;
    try {
      const isRead = isKnown || sizes.has(observed.size) || sizes.has(undefined);
      const hash = isRead ? await documentJobs.hash(realPath) : undefined;
      const isBegun = !isKnown && begunHere.size > 0 && formatOf(entry) === 'docx';
      return { path: entry, realPath, observed, hash, beginning: isBegun ? await beginningOf(realPath) : undefined };
    } catch (error) {
      failed(entry, error);
      return asSeen;
    }
  };
  const found = (await inLanes(looks, sign)).filter((file) => file !== undefined);
  const papers = await inLanes(files, async (file): Promise<KnownPaper> => {
    const document = begunHere.get(file);
    const beginning = document && (await beginningOf(originalOf(document)));
    return { file, texts: textsOf(matter, file), beginning };
  });
  return { papers, found };
}

/** What a Word document says of its beginning, if this program began it. */
export function beginningOf(path: string): Promise<string | undefined> {
  return documentJobs.docxBeginning(path).catch(() => undefined);
}

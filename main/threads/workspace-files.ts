import { type FileHandle, readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { formatOf, isDrawn } from '../../common/file-formats.ts';
import { holdsNoPapers, isLeftBeside, isPaper } from '../../common/unread-papers.ts';
import type { WorkspaceDirectoryEntry, WorkspaceFilePreview, WorkspaceFileText } from '../../common/workspace-files.ts';
import { isGarbled } from '../../base/file-names.ts';
import { hasCode } from '../../base/has-code.ts';
import { readStart, withRegularFile } from '../../base/read-regular-file.ts';
import { runGit } from '../../base/run-git.ts';
import { resolveExistingWorkspacePath } from '../../base/workspace-paths.ts';
import { beginningOfMail } from '../store/reading-process.ts';
import { userDataDir } from '../store/user-data-dir.mjs';

/** Reading a workspace's folder for a page: nothing outside the folder, and never more than a bounded amount. */

const MAX_PREVIEW_BYTES = 200 * 1024;
const MAX_DOCUMENT_BYTES = 50 * 1024 * 1024;
const MAX_GIT_OUTPUT_BYTES = 5 * 1024 * 1024;
/** A firm's archive of many years. Whoever opens a whole disk as a case still gets an answer. */
const MAX_WALKED_ENTRIES = 100_000;
const CACHE_TTL_MS = 30_000;
const CACHE_MAX_ENTRIES = 20;

/** Besides git's own folder: what publishing a case file and moving a project entry leave there while they work. */
const uuid = '[0-9a-fA-F]{8}(-[0-9a-fA-F]{4}){3}-[0-9a-fA-F]{12}';
const hiddenName = new RegExp(`^\\.git$|^\\.corvelane-${uuid}\\.move$|\\.corvelane-${uuid}\\.tmp$`);
const byName = new Intl.Collator(undefined, { numeric: true });

export async function listWorkspaceDirectory(
  workspacePath: string,
  folder: string,
): Promise<WorkspaceDirectoryEntry[]> {
  if (typeof folder !== 'string') throw new Error('Invalid directory path');
  const entries = await readdir(await resolveExistingWorkspacePath(workspacePath, folder), { withFileTypes: true });
  const parent = folder.replaceAll('\\', '/').replace(/\/$/, '');
  const listed: WorkspaceDirectoryEntry[] = [];
  for (const entry of entries) {
    const kind = entry.isDirectory() ? 'directory' : entry.isSymbolicLink() ? 'symlink' : entry.isFile() && 'file';
    if (!kind || hiddenName.test(entry.name)) continue;
    listed.push({ name: entry.name, path: parent ? `${parent}/${entry.name}` : entry.name, kind });
  }
  const group = (entry: WorkspaceDirectoryEntry) => (entry.kind === 'directory' ? 0 : 1);
  return listed.sort((a, b) => group(a) - group(b) || byName.compare(a.name, b.name));
}

export async function previewWorkspaceFile(workspacePath: string, filePath: string): Promise<WorkspaceFilePreview> {
  if (typeof filePath !== 'string') throw new Error('Invalid file path');
  const format = formatOf(filePath);
  const documentFormat = isDrawn(format) ? format : undefined;
  const path = await resolveExistingWorkspacePath(workspacePath, filePath);
  if (!(await stat(path)).isFile()) throw new Error('Select a file to preview');
  return withRegularFile(path, async (file, stats) => {
    const preview: WorkspaceFilePreview = {
      path: filePath,
      format: documentFormat ?? 'txt',
      revision: `${stats.size}:${stats.mtimeMs}`,
      sizeBytes: stats.size,
      data: '',
      truncated: false,
    };
    if (documentFormat && stats.size > MAX_DOCUMENT_BYTES) return { ...preview, unavailable: 'too-large' };
    if (documentFormat) return { ...preview, data: (await readStart(file, stats.size)).toString('base64') };
    const { bytes, truncated } = await readShownText(path, file, stats.size, format);
    if (bytes.includes(0)) return { ...preview, unavailable: 'unsupported' };
    return { ...preview, data: bytes.toString('base64'), truncated };
  });
}

export async function readWorkspaceFile(workspacePath: string, filePath: string): Promise<WorkspaceFileText> {
  const path = await resolveExistingWorkspacePath(workspacePath, filePath);
  const stats = await stat(path);
  const nothing = { path: filePath, content: '', truncated: false, binary: true, sizeBytes: stats.size };
  if (!stats.isFile()) return nothing;
  return withRegularFile(path, async (file, { size }) => {
    const { bytes, truncated } = await readShownText(path, file, size, formatOf(filePath));
    if (bytes.includes(0)) return { ...nothing, truncated };
    return { ...nothing, content: bytes.toString('utf8'), truncated, binary: false };
  });
}

/** The beginning of a text. Most mails are coded, and nobody could read what stands in the file. */
async function readShownText(
  path: string,
  file: FileHandle,
  size: number,
  format: string,
): Promise<{ bytes: Buffer; truncated: boolean }> {
  if (format !== 'eml' || size > MAX_DOCUMENT_BYTES) {
    return { bytes: await readStart(file, Math.min(size, MAX_PREVIEW_BYTES)), truncated: size > MAX_PREVIEW_BYTES };
  }
  const { bytes, truncated } = await beginningOfMail(path, MAX_DOCUMENT_BYTES, MAX_PREVIEW_BYTES);
  return { bytes: Buffer.from(bytes), truncated };
}

const fileCache = new Map<string, { files: readonly string[]; timestamp: number }>();
const walks = new Map<string, WalkedFolder & { timestamp: number }>();

/** Forgets the oldest when there are too many. */
function keep<Value>(cache: Map<string, Value>, workspacePath: string, value: Value): Value {
  const [oldest] = cache.keys();
  if (oldest !== undefined && cache.size >= CACHE_MAX_ENTRIES) cache.delete(oldest);
  cache.set(workspacePath, value);
  return value;
}

/**
 * Every file of the workspace, sorted, but for what programs put beside them: who names a letter that is open in Word means
 * the letter, and not its lock. In a repository that the user trusts its ignore rules leave out what programs make, but no
 * paper.
 */
export async function listWorkspaceFiles(
  workspacePath: string,
  options: { trusted: boolean; force?: boolean },
): Promise<readonly string[]> {
  const cached = fileCache.get(workspacePath);
  const isLatest = cached && cached.timestamp >= (walks.get(workspacePath)?.timestamp ?? 0);
  if (!options.force && isLatest && Date.now() - cached.timestamp < CACHE_TTL_MS) return cached.files;
  const [known, walked] = await Promise.all([
    options.trusted ? listWithGit(workspacePath).catch(() => undefined) : undefined,
    listCaseFolderFiles(workspacePath, options),
  ]);
  const files = known ? [...new Set([...known, ...walked.files.filter(isPaper)])].sort() : walked.files;
  return keep(fileCache, workspacePath, { files, timestamp: Date.now() }).files;
}

async function listWithGit(workspacePath: string): Promise<string[]> {
  const args = ['ls-files', '-z', '--cached', '--others', '--exclude-standard'];
  const output = await runGit(workspacePath, args, { trusted: true, maxBytes: MAX_GIT_OUTPUT_BYTES });
  // A repository inside the folder is listed as one name that ends with a slash, and a file that is being merged under
  // the same name several times.
  return [...new Set(output.split('\0'))].filter((path) => path !== '' && !path.endsWith('/') && !isLeftBeside(path));
}

interface WalkedFolder {
  files: string[];
  /** Folders that nobody may look into now. */
  closed: string[];
  /** There is more than was looked at. */
  isCut: boolean;
}

/**
 * Whoever opens a whole user's folder has our own records below it, with the papers of every case: each of them would be
 * taken in and copied there, and the copy taken in again.
 */
export function isPassedOver(folderName: string, path: string): boolean {
  return holdsNoPapers(folderName) || path === resolve(userDataDir());
}

/** So many folders are read at once: on a network drive each takes its time. */
const FOLDERS_AT_ONCE = 8;

/**
 * The files in a folder, sorted, whatever git thinks of them; without links. What lies deep comes last, so that thousands
 * of photographs in one folder keep no letter beside it from being found.
 */
export async function listCaseFolderFiles(
  workspacePath: string,
  { force = false }: { force?: boolean } = {},
): Promise<WalkedFolder> {
  const last = walks.get(workspacePath);
  if (!force && last && Date.now() - last.timestamp < CACHE_TTL_MS) return last;
  const walked = await walk(workspacePath);
  return keep(walks, workspacePath, { ...walked, timestamp: Date.now() });
}

async function walk(workspacePath: string): Promise<WalkedFolder> {
  const files: string[] = [];
  const closed: string[] = [];
  const folders = [''];
  const read = (folder: string) =>
    readdir(join(workspacePath, folder), { withFileTypes: true }).catch((error: unknown) => {
      // Somebody must hear that there is more than can be listed.
      if (isGarbled(folder)) files.push(folder);
      else if (folder !== '' && !hasCode(error, 'ENOENT', 'ENOTDIR')) closed.push(folder);
      return [];
    });
  let seen = 0;
  while (folders.length > 0) {
    const batch = folders.splice(0, FOLDERS_AT_ONCE);
    const listings = await Promise.all(batch.map(read));
    for (const [index, folder] of batch.entries()) {
      for (const entry of listings[index]!) {
        if (++seen > MAX_WALKED_ENTRIES) return { files: files.sort(), closed, isCut: true };
        const path = folder ? `${folder}/${entry.name}` : entry.name;
        if (entry.isFile()) {
          if (!isLeftBeside(path)) files.push(path);
        } else if (entry.isDirectory() && !isPassedOver(entry.name, join(workspacePath, path))) folders.push(path);
      }
    }
  }
  return { files: files.sort(), closed, isCut: false };
}

import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { access, constants, readdir, readFile, rm, stat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { promisify } from 'node:util';

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  size?: number;
  changed?: number;
}

export interface Listing {
  path: string;
  /** Absent at the top. */
  parent?: string;
  entries: readonly FolderEntry[];
}

export interface Place {
  id: 'home' | 'desktop' | 'documents' | 'computer' | 'recent';
  path: string;
}

/** Sizes and times of more entries than this take longer to read than anybody looks at them. */
const detailedEntries = 2000;
/** Drives stand side by side on Windows; this stands for the place above them. */
const computer = process.platform === 'win32' ? '' : '/';
/** What programs leave beside documents, and nobody opens. */
const clutter = /^~\$|^(desktop\.ini|thumbs\.db)$/i;

/** A path as users type it: `~` is their own folder. */
export function typedPath(text: string, folder: string): string {
  const path = text.trim().replace(/^~(?=$|[/\\])/, homedir());
  return isAbsolute(path) ? resolve(path) : resolve(folder || homedir(), path);
}

export async function listFolder(path: string): Promise<Listing> {
  if (path === computer && process.platform === 'win32') return { path, entries: await drives() };
  const found = (await readdir(path, { withFileTypes: true })).filter(({ name }) => !clutter.test(name));
  const entries = await Promise.all(
    found.map(async (entry): Promise<FolderEntry> => {
      const own = join(path, entry.name);
      const described = { name: entry.name, path: own, isFolder: entry.isDirectory() };
      if (found.length > detailedEntries && !entry.isSymbolicLink()) return described;
      const facts = await stat(own).catch(() => undefined);
      if (!facts) return described;
      return { ...described, isFolder: facts.isDirectory(), size: facts.size, changed: facts.mtimeMs };
    }),
  );
  const parent = dirname(path);
  if (parent !== path) return { path, parent, entries };
  return process.platform === 'win32' ? { path, parent: computer, entries } : { path, entries };
}

async function drives(): Promise<FolderEntry[]> {
  const letters = Array.from({ length: 26 }, (_, index) => `${String.fromCharCode(65 + index)}:\\`);
  const there = await Promise.all(letters.map((path) => isThere(path)));
  return letters.filter((_, index) => there[index]).map((path) => ({ name: path, path, isFolder: true }));
}

/** What a path that is being typed could become. */
export async function completions(text: string, folder: string): Promise<FolderEntry[]> {
  const endsInFolder = /[/\\]$/.test(text);
  const path = typedPath(text, folder);
  const [parent, start] = endsInFolder ? [path, ''] : [dirname(path), basename(path).toLowerCase()];
  const { entries } = await listFolder(parent).catch(() => ({ entries: [] }));
  return entries
    .filter(({ name }) => name.toLowerCase().startsWith(start) && (start !== '' || !name.startsWith('.')))
    .slice(0, 50);
}

export async function isThere(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

export async function mayWriteIn(folder: string): Promise<boolean> {
  return access(folder, constants.W_OK).then(
    () => true,
    () => false,
  );
}

/** The user's own folders, where they exist, and those that were chosen last. */
export async function listPlaces(recent: readonly string[]): Promise<Place[]> {
  const home = homedir();
  const named = await namedFolders(home);
  const places: Place[] = [
    { id: 'home', path: home },
    { id: 'desktop', path: named.DESKTOP ?? join(home, 'Desktop') },
    { id: 'documents', path: named.DOCUMENTS ?? join(home, 'Documents') },
    { id: 'computer', path: computer },
    ...recent.map((path): Place => ({ id: 'recent', path })),
  ];
  const there = await Promise.all(places.map(({ path }) => isThere(path)));
  return places.filter(
    (place, index) => (there[index] || place.path === computer) && (place.id === 'home' || place.path !== home),
  );
}

interface NamedFolders {
  DESKTOP?: string;
  DOCUMENTS?: string;
}

async function namedFolders(home: string): Promise<NamedFolders> {
  if (process.platform === 'win32') return windowsFolders();
  return process.platform === 'linux' ? linuxFolders(home) : {};
}

/** Sync programs move these folders into their own. The registry knows where they are. */
async function windowsFolders(): Promise<NamedFolders> {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';
  const reg = join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32', 'reg.exe');
  const file = join(tmpdir(), `corvelane-folders-${randomUUID()}.reg`);
  try {
    // What the program prints would have the signs of an old code page: Chinese names could be lost.
    await promisify(execFile)(reg, ['export', key, file, '/y'], { windowsHide: true, timeout: 3000 });
    return foldersInRegistry(await readFile(file, 'utf16le'));
  } catch {
    return {};
  } finally {
    await rm(file, { force: true }).catch(() => undefined);
  }
}

/** Paths with variables stand there as the bytes of their text, on several lines. */
export function foldersInRegistry(text: string): NamedFolders {
  const folder = (name: string) => {
    const [, bytes] = new RegExp(`^"${name}"=hex\\(2\\):((?:[\\da-f]{2}|[,\\\\\\s])+)`, 'm').exec(text) ?? [];
    const [, plain] = new RegExp(`^"${name}"="(.+)"`, 'm').exec(text) ?? [];
    const path = bytes
      ? Buffer.from(bytes.replace(/[^\da-f]/g, ''), 'hex')
          .toString('utf16le')
          .replace('\0', '')
      : plain?.replaceAll('\\\\', '\\');
    return path?.replace(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole);
  };
  const [desktop, documents] = [folder('Desktop'), folder('Personal')];
  return { ...(desktop && { DESKTOP: desktop }), ...(documents && { DOCUMENTS: documents }) };
}

/** Linux names these folders in the user's language and keeps the names in a file. */
async function linuxFolders(home: string): Promise<NamedFolders> {
  const file = join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), 'user-dirs.dirs');
  const text = await readFile(file, 'utf8').catch(() => '');
  const found = [...text.matchAll(/^XDG_(DESKTOP|DOCUMENTS)_DIR="(.*)"$/gm)];
  return Object.fromEntries(found.map(([, name, path]) => [name, (path ?? '').replace('$HOME', home)]));
}

/** Why a name can't be one, or nothing. */
export function isFileName(name: string): boolean {
  if (name === '' || name === '.' || name === '..' || name.includes('/') || name.includes(sep)) return false;
  return process.platform !== 'win32' || !/[<>:"|?*]|[. ]$/.test(name);
}

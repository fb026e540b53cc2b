import { createHash, randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { deflateSync, inflateSync } from 'node:zlib';
import { patientlySync } from '../../../../base/patiently.ts';

/**
 * The few parts of git that a case's history needs, written so that any git program can read it. Everything here waits
 * for the disk and runs in a thread of its own.
 */

/** The only branch, where git keeps it. */
export const branch = 'refs/heads/history';

/** Git knows this name too, and passes over such files. */
const unfinished = 'tmp_obj_';
const cleaned = new Set<string>();

/** Where git keeps an object. */
export function objectName(id: string): string {
  return `objects/${id.slice(0, 2)}/${id.slice(2)}`;
}

/** False when the file is missing or damaged. */
export function isCommit(path: string): boolean {
  return readObject(path).startsWith('commit ');
}

/** For commits, which are small. What can't be read says nothing. */
function readObject(path: string): string {
  try {
    return inflateSync(readFileSync(path)).toString('utf8');
  } catch {
    return '';
  }
}

/** A folder's contents: the id of each file, and the folders in it. */
export type Tree = Map<string, string | Tree>;

export class GitRepository {
  private readonly directory: string;
  /** Where names were added that a power cut could still take back. */
  private readonly changedFolders = new Set<string>();

  /** Makes the repository when there is none. */
  constructor(directory: string) {
    this.directory = directory;
    // Somebody may have cleaned up a part of it.
    mkdirSync(join(directory, 'objects'), { recursive: true });
    mkdirSync(dirname(join(directory, branch)), { recursive: true });
    if (existsSync(join(directory, 'HEAD'))) {
      this.removeUnfinished();
      return;
    }
    // A git program of the lawyer's own must not pack what is read here as single files.
    this.writeFile('config', '[core]\n\trepositoryformatversion = 0\n\tbare = true\n[gc]\n\tauto = 0\n');
    this.writeFile('HEAD', `ref: ${branch}\n`);
  }

  writeBlob(bytes: Uint8Array): string {
    return this.writeObject('blob', bytes);
  }

  /** Folders are written from the innermost outwards. */
  writeTree(tree: Tree): string {
    const entries = [...tree].map(([name, child]) => {
      const isFolder = typeof child !== 'string';
      return {
        // Git sorts a folder as if its name ended with a slash.
        key: Buffer.from(isFolder ? `${name}/` : name),
        line: Buffer.from(`${isFolder ? '40000' : '100644'} ${name}\0`),
        id: Buffer.from(isFolder ? this.writeTree(child) : child, 'hex'),
      };
    });
    entries.sort((one, other) => Buffer.compare(one.key, other.key));
    return this.writeObject('tree', Buffer.concat(entries.flatMap(({ line, id }) => [line, id])));
  }

  writeCommit({ tree, parent, at, message }: { tree: string; parent?: string; at: string; message: string }): string {
    const who = `Corvelane <history@corvelane.invalid> ${Math.floor(Date.parse(at) / 1000)} +0000`;
    const parentLine = parent === undefined ? '' : `parent ${parent}\n`;
    const text = `tree ${tree}\n${parentLine}author ${who}\ncommitter ${who}\n\n${message}\n`;
    return this.writeObject('commit', Buffer.from(text));
  }

  /** From here on a power cut takes back nothing that was written. */
  flush(): void {
    for (const folder of this.changedFolders) flushFolder(folder);
    this.changedFolders.clear();
  }

  /** Nothing when it is missing or damaged: the trail knows the last commit, too, and every commit names the one before. */
  readBranch(): string | undefined {
    const path = join(this.directory, branch);
    const id = existsSync(path) ? readFileSync(path, 'utf8').trim() : '';
    return /^[0-9a-f]{40}$/.test(id) ? id : undefined;
  }

  /** Where a broken history can go on from. */
  lastWhole(): string | undefined {
    const id = this.readBranch();
    return id !== undefined && this.holdsCommit(id) ? id : undefined;
  }

  writeBranch(id: string): void {
    this.writeFile(branch, `${id}\n`);
    flushFolder(dirname(join(this.directory, branch)));
  }

  holdsCommit(id: string): boolean {
    return isCommit(this.objectPath(id));
  }

  /** True when `ancestor` is the commit or lies before it. */
  descendsFrom(commit: string, ancestor: string): boolean {
    for (let id: string | undefined = commit; id !== undefined; id = this.parentOf(id))
      if (id === ancestor) return true;
    return false;
  }

  private parentOf(commit: string): string | undefined {
    return /^commit \d+\0tree [0-9a-f]{40}\nparent ([0-9a-f]{40})\n/.exec(readObject(this.objectPath(commit)))?.[1];
  }

  private writeObject(type: 'blob' | 'tree' | 'commit', bytes: Uint8Array): string {
    const header = Buffer.from(`${type} ${bytes.length}\0`);
    const id = createHash('sha1').update(header).update(bytes).digest('hex');
    const path = this.objectPath(id);
    const folder = dirname(path);
    this.changedFolders.add(folder);
    if (existsSync(path)) return id;
    if (!existsSync(folder)) {
      mkdirSync(folder);
      this.changedFolders.add(dirname(folder));
    }
    const packed = deflateSync(Buffer.concat([header, bytes]), { level: isPacked(bytes) ? 0 : 1 });
    this.writeFile(objectName(id), packed);
    return id;
  }

  private objectPath(id: string): string {
    return join(this.directory, objectName(id));
  }

  /** Under its final name a file is complete or not there at all: an object that exists is never written again. */
  private writeFile(name: string, contents: string | Uint8Array): void {
    const temporary = join(this.directory, 'objects', `${unfinished}${randomUUID()}`);
    writeFileSync(temporary, contents, { flag: 'wx', flush: true });
    patientlySync(() => renameSync(temporary, join(this.directory, name)));
  }

  /** What a crash left half written. Nobody else writes here, and this thread does one thing at a time. */
  private removeUnfinished(): void {
    if (cleaned.has(this.directory)) return;
    cleaned.add(this.directory);
    const objects = join(this.directory, 'objects');
    for (const name of readdirSync(objects)) if (name.startsWith(unfinished)) rmSync(join(objects, name));
  }
}

/** PDF and DOCX files and pictures don't shrink any more, and trying takes four times as long as writing them. */
function isPacked(bytes: Uint8Array): boolean {
  const sample = bytes.subarray(0, 64 * 1024);
  return sample.length > 1024 && deflateSync(sample, { level: 1 }).length > sample.length * 0.9;
}

/** Not every system can flush a folder; the files themselves are flushed already. */
function flushFolder(path: string): void {
  try {
    const folder = openSync(path, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // As said above.
  }
}

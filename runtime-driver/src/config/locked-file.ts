import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  realpathSync,
  renameSync,
  statSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { dirname } from 'node:path';
import { codeOf } from '../caught-errors.ts';
import type { FailureHelp } from '../records.ts';
import { readRegularFileSync, type RegularFile } from '../regular-file.ts';
import { toText } from '../text-encoding.ts';
import { StoreConflictError } from './store-conflict.ts';
import { patientlySync } from '../patiently.ts';

export interface LockedFileOptions {
  /** The file keeps the permissions it has, and a new one gets the usual ones. Otherwise only its owner may read it. */
  shared?: boolean;
  /** What a failure calls the file, where its path says nothing to the user. */
  name?: string;
}

/** A lock is held for milliseconds: whoever is older stands still, and its file name is free again. */
const ABANDONED_AFTER_MS = 10_000;
/** A holder that was killed between making its lock and signing it. */
const UNSIGNED_AFTER_MS = 2_000;

const heldHere = new Set<string>();

/**
 * Changes a file that other processes change too. `update` gets its text (nothing when there is no file) and gives
 * the next one; without `next` nothing is written. The text is replaced as a whole, and it is there when this returns.
 * `done` is called when it is there and nobody else can have changed it yet. A throw of `update` writes nothing and
 * reaches the caller.
 */
export function withLockedFile(
  path: string,
  update: (text: string | undefined) => { next?: string; done?: () => void },
  options: LockedFileOptions = {},
): void {
  const target = followLinks(path);
  const { name = path } = options;
  if (heldHere.has(target)) throw new Error(`${path} is being changed already.`);
  const id = randomUUID();
  inWords(name, () => takeLock(target, id));
  heldHere.add(target);
  try {
    const { next, done } = update(readText(target));
    if (next !== undefined) inWords(name, () => replaceText(target, next, id, options));
    done?.();
  } finally {
    heldHere.delete(target);
    if (holdsLock(target, id)) removeFile(lockOf(target));
  }
}

export function readText(path: string, limits: RegularFile = { maxBytes: Infinity }): string | undefined {
  try {
    return toText(readRegularFileSync(path, limits));
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

const lockOf = (target: string) => `${target}.lock`;
const successorOf = (target: string, id: string) => `${target}.${id}.tmp`;
const signature = (id: string) => JSON.stringify({ pid: process.pid, host: hostname(), id });

const REASONS: Readonly<Record<string, string>> = {
  EACCES: 'you have no right to write there',
  EPERM: 'you have no right to write there',
  EROFS: 'you have no right to write there',
  ENOSPC: 'the disk is full',
  EDQUOT: 'the disk is full',
};

/** Does what may fail for a reason that the user can do something about. */
export function inWords<Result>(name: string, write: () => Result): Result {
  try {
    return write();
  } catch (error) {
    const code = codeOf(error);
    if (!code) throw error;
    const failure = new Error(`${name} can't be saved: ${REASONS[code] ?? code}.`, { cause: error });
    throw Object.assign(failure, { help: 'cause' satisfies FailureHelp });
  }
}

/** A settings file may be a link into a folder of its own: the link stays, what it points to is changed. */
function followLinks(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

function takeLock(target: string, id: string): void {
  let seen: string | undefined;
  let since = 0;
  for (let pause = 1; !createSigned(lockOf(target), signature(id)); pause = Math.min(pause * 2, 25)) {
    const holder = readLock(lockOf(target));
    if (holder === undefined) continue;
    if (holder !== seen) since = performance.now();
    seen = holder;
    // A file's date tells nothing after the clock was set back, or when that of a network drive is ahead.
    const waited = performance.now() - since;
    if (!removeAbandoned(target, holder, waited)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
  }
}

/** A lock that is just being deleted can't be read on Windows; it counts as one that nobody has signed yet. */
function readLock(lock: string): string | undefined {
  try {
    return readText(lock);
  } catch {
    return '';
  }
}

/** The lock is a new file as well, which a virus scanner may look at just now. */
function holdsLock(target: string, id: string): boolean {
  try {
    return patientlySync(() => readText(lockOf(target))) === signature(id);
  } catch {
    return false;
  }
}

/** False when the file exists already. */
function createSigned(path: string, text: string): boolean {
  let file: number;
  try {
    file = patientlySync(() => openSync(path, 'wx', 0o600));
  } catch (error) {
    const code = codeOf(error);
    if (code === 'EEXIST') return false;
    if (code !== 'ENOENT') throw error;
    mkdirSync(dirname(path), { recursive: true });
    return createSigned(path, text);
  }
  try {
    writeFileSync(file, text);
  } catch (error) {
    // On a full disk: everybody else would wait for whoever has made it.
    removeFile(path);
    throw error;
  } finally {
    closeSync(file);
  }
  return true;
}

/**
 * Frees a lock whose holder is gone. Only one waiter at a time may do so, and only after seeing the same dead holder
 * again: else it could remove the lock that another waiter has just taken.
 */
function removeAbandoned(target: string, holder: string, waited: number): boolean {
  const lock = lockOf(target);
  if (!isAbandoned(holder, Math.max(ageOf(lock), waited))) return false;
  const reaper = `${lock}.reap`;
  if (!createSigned(reaper, '')) {
    if (Math.max(ageOf(reaper), waited - ABANDONED_AFTER_MS) > UNSIGNED_AFTER_MS) removeFile(reaper);
    return false;
  }
  try {
    if (readLock(lock) !== holder) return true;
    const id = readSignature(holder)?.id;
    // Without its half-written successor a holder that wakes up again fails instead of undoing what came after it.
    if (id) removeFile(successorOf(target, id));
    removeFile(lock);
    return true;
  } finally {
    removeFile(reaper);
  }
}

function isAbandoned(text: string, age: number): boolean {
  const holder = readSignature(text);
  if (!holder) return age > UNSIGNED_AFTER_MS;
  if (age > ABANDONED_AFTER_MS) return true;
  if (holder.host !== hostname()) return false;
  // Left by an earlier process whose number this one was given.
  if (holder.pid === process.pid) return age > process.uptime() * 1000;
  return !isAlive(holder.pid);
}

/** An answer of "not permitted" comes from a living process too. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codeOf(error) === 'EPERM';
  }
}

function readSignature(text: string): { pid: number; host: string; id: string } | undefined {
  try {
    return JSON.parse(text) as { pid: number; host: string; id: string };
  } catch {
    return undefined;
  }
}

function ageOf(path: string): number {
  try {
    return Date.now() - statSync(path).mtimeMs;
  } catch {
    return 0;
  }
}

function replaceText(target: string, text: string, id: string, { shared }: LockedFileOptions): void {
  const successor = successorOf(target, id);
  const mode = shared ? statSync(target, { throwIfNoEntry: false })?.mode : 0o600;
  const file = openSync(successor, 'wx', shared ? 0o666 : 0o600);
  try {
    try {
      if (mode !== undefined) fchmodSync(file, mode & 0o777);
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    if (!holdsLock(target, id))
      throw new StoreConflictError(`Another process has changed ${target} meanwhile. Try again.`);
    patientlySync(() => renameSync(successor, target));
  } catch (error) {
    removeFile(successor);
    throw error;
  }
}

function removeFile(path: string): void {
  try {
    patientlySync(() => unlinkSync(path));
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
  }
}

import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { dirname } from 'node:path';

/**
 * Does what only one command at a time may do. The others wait, and say so; they go on also when the first was killed.
 * @param {string} lock the file that tells whose turn it is
 * @param {() => void} work
 */
export function inTurn(lock, work) {
  mkdirSync(dirname(lock), { recursive: true });
  let isTold = false;
  while (!take(lock)) {
    if (!isTold) console.log('Another command is installing or building Corvelane. Waiting until it is done …');
    isTold = true;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
  }
  const release = () => rmSync(lock, { force: true });
  // The work may end the process.
  process.once('exit', release);
  work();
  process.off('exit', release);
  release();
}

function take(/** @type {string} */ lock) {
  try {
    writeFileSync(lock, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code !== 'EEXIST') throw error;
  }
  const holder = holderOf(lock);
  // Since the computer was started anew, its number may be that of any program.
  const isHeld = isRunning(Number(holder)) && ageOf(lock) < uptime() * 1000;
  if (holder ? !isHeld : ageOf(lock) > 5000) giveBack(lock, holder);
  return false;
}

/** Empty for the moment in which it is being taken, and when it has just been released. */
function holderOf(/** @type {string} */ lock) {
  try {
    return readFileSync(lock, 'utf8');
  } catch {
    return '';
  }
}

function ageOf(/** @type {string} */ lock) {
  return Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
}

/** Of several that wait only one can move the lock away, and what it moved may be that of another one by now. */
function giveBack(/** @type {string} */ lock, /** @type {string} */ killed) {
  const moved = `${lock}-${process.pid}`;
  try {
    renameSync(lock, moved);
  } catch {
    return;
  }
  if (holderOf(moved) === killed) rmSync(moved, { force: true });
  else renameSync(moved, lock);
}

export function isRunning(/** @type {number} */ id) {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === 'EPERM';
  }
}

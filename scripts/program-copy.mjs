import {
  accessSync,
  constants,
  copyFileSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { inTurn, isRunning } from './in-turn.mjs';

const mark = 'running-';

/**
 * The folder from which the program is started: a copy of this build, below the packages that it was built on. A program
 * stays open for days and loads much of its code only when that is needed, so neither `git pull` nor the next build or
 * installation may change anything under it. Copies that nobody runs any more go when a new one is made.
 *
 * @param {string} root
 * @param {{ installed: string, built: string }} state what was installed, and what was built on it
 */
export function takeProgramCopy(root, { installed, built }) {
  const copies = join(root, '.program');
  const packages = join(copies, installed.slice(0, 16));
  const copy = join(packages, built.slice(0, 16));
  if (!existsSync(copy)) {
    // Somebody else looks after a folder that this user can't write to. There the build itself is run.
    if (!isWritable(root)) return root;
    inTurn(join(copies, 'preparing'), () => {
      makeWhole(join(packages, 'node_modules'), (folder) => linkPackages(root, folder));
      makeWhole(copy, (folder) => {
        for (const part of ['build', 'resources']) bringFolder(join(root, part), join(folder, part), copyFileSync);
        copyFileSync(join(root, 'package.json'), join(folder, 'package.json'));
      });
      removeUnused(copies, copy);
    });
  }
  if (isWritable(copy)) markAsRunning(copy);
  return copy;
}

function isWritable(/** @type {string} */ folder) {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** It gets its name when nothing is missing in it. */
function makeWhole(/** @type {string} */ folder, /** @type {(folder: string) => void} */ fill) {
  if (existsSync(folder)) return;
  const growing = `${folder}.new`;
  rmSync(growing, { recursive: true, force: true });
  mkdirSync(growing, { recursive: true });
  fill(growing);
  renameSync(growing, folder);
}

/** The packages that the program needs. A link takes no room, and keeps a file that the next installation removes. */
function linkPackages(/** @type {string} */ root, /** @type {string} */ folder) {
  /** @type {{ packages: Record<string, { dev?: boolean, link?: boolean }> }} */
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  for (const [path, { dev, link }] of Object.entries(packages)) {
    // Those within a package come with it.
    const [, name] = /^node_modules\/((?:@[^/]+\/)?[^/]+)$/.exec(path) ?? [];
    if (name && !dev && !link && existsSync(join(root, path))) {
      bringFolder(join(root, path), join(folder, name), linkOrCopy);
    }
  }
}

function linkOrCopy(/** @type {string} */ from, /** @type {string} */ to) {
  try {
    linkSync(from, to);
  } catch {
    copyFileSync(from, to);
  }
}

/**
 * @param {string} from
 * @param {string} to
 * @param {(from: string, to: string) => void} bringFile
 */
function bringFolder(from, to, bringFile) {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) bringFolder(source, target, bringFile);
    else if (entry.isFile()) bringFile(source, target);
  }
}

function markAsRunning(/** @type {string} */ copy) {
  const own = join(copy, `${mark}${process.pid}`);
  writeFileSync(own, '');
  process.once('exit', () => rmSync(own, { force: true }));
}

function removeUnused(/** @type {string} */ copies, /** @type {string} */ newest) {
  const foldersIn = (/** @type {string} */ folder) =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? [join(folder, entry.name)] : [],
    );
  const isUsed = (/** @type {string} */ copy) =>
    copy === newest ||
    readdirSync(copy).some((name) => name.startsWith(mark) && isRunning(Number(name.slice(mark.length))));
  for (const packages of foldersIn(copies)) {
    const built = foldersIn(packages).filter((folder) => folder !== join(packages, 'node_modules'));
    const unused = built.filter((copy) => !isUsed(copy));
    const leaving = unused.length === built.length ? [packages] : unused;
    for (const folder of leaving) rmSync(folder, { recursive: true, force: true });
  }
}

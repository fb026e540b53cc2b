// The first step of every command: brings a fresh clone, or one whose sources have changed, to where the program runs.
// Uses nothing but Node itself, because nothing else may be installed yet.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import './node-rule.cjs';
import { findBrowser } from '../desktop-shell/src/find-browser.mjs';
import { inTurn } from './in-turn.mjs';

export const root = resolve(import.meta.dirname ?? fileURLToPath(new URL('.', import.meta.url)), '..');
const at = (/** @type {string} */ path) => join(root, path);
const turn = at('.program/preparing');
const sourceFolders = [
  'base',
  'bridge',
  'case-graph-worker',
  'common',
  'desktop-shell',
  'main',
  'renderer',
  'runtime-driver',
  'resources',
];

function stop(/** @type {string} */ sentence) {
  console.error(sentence);
  process.exit(1);
}

function run(/** @type {string} */ program, /** @type {string[]} */ args) {
  const { status, error } = spawnSync(program, args, { cwd: root, stdio: 'inherit' });
  if (error) console.error(error.message);
  return status === 0;
}

/**
 * A step is done when its stamp tells that it was done for the same state, or for one with `more` to it. The stamp is away
 * while the step runs: one that is broken off starts anew.
 * @typedef {{ stamp: string, state: string, more?: string, run: () => boolean }} Step
 */
const isDone = (/** @type {Step} */ { stamp, state, more = state }) =>
  existsSync(stamp) && [state, more].includes(readFileSync(stamp, 'utf8'));

function perform(/** @type {Step} */ { stamp, state, run }) {
  rmSync(stamp, { force: true });
  if (!run()) process.exit(1);
  mkdirSync(dirname(stamp), { recursive: true });
  writeFileSync(stamp, state);
}

function install(/** @type {boolean} */ withTools) {
  console.log('Installing what Corvelane is built on …');
  // Without a shell: npm's own start file on Windows would need one.
  const beside = join(dirname(process.execPath), 'node_modules', 'npm', 'bin', 'npm-cli.js');
  const npm = process.env['npm_execpath'] ?? (process.platform === 'win32' ? beside : undefined);
  // Errors only: some packages name a newer Node than the parts of them need that are used here.
  const args = ['ci', '--no-audit', '--no-fund', '--loglevel=error', withTools ? '--include=dev' : '--omit=dev'];
  return npm ? run(process.execPath, [npm, ...args]) : run('npm', args);
}

function build() {
  console.log('Building Corvelane …');
  return run(process.execPath, [at('node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'warn']);
}

/**
 * Path, size and time of every source file but tests: deleted files and switched branches count too. Every start waits for
 * this, so its thousand paths are put together by hand and hashed at once.
 */
function stateOfSources(/** @type {string} */ lock) {
  let state = lock;
  const add = (/** @type {string} */ path) => {
    const { size, mtimeMs } = statSync(path);
    state += `${path} ${size} ${mtimeMs}\n`;
  };
  const walk = (/** @type {string} */ folder) => {
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory() && entry.name !== 'node_modules') walk(path);
      else if (entry.isFile() && !/\.test\.tsx?$|\.tsbuildinfo$|^README\.md$/.test(entry.name)) add(path);
    }
  };
  for (const folder of sourceFolders) if (existsSync(at(folder))) walk(at(folder));
  for (const file of ['package.json', 'vite.config.ts']) add(at(file));
  return createHash('sha256').update(state).digest('hex');
}

/** Debian and Ubuntu have the browser as a package, which root can install. */
function installBrowser() {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return;
  console.log('Installing Chromium, which shows the windows …');
  process.env['DEBIAN_FRONTEND'] = 'noninteractive';
  run('apt-get', ['update', '-q']);
  // The sandbox is a package of its own, which users who are not root need. Ubuntu's browser has another name.
  [['chromium', 'chromium-sandbox'], ['chromium-browser']].some((names) =>
    run('apt-get', ['install', '-y', '-q', '--no-install-recommends', ...names]),
  );
}

/**
 * Earlier versions ran from `dist/` and from the packages of this folder, without a copy of their own: one that is still
 * open would break when others are installed.
 */
async function spareEarlierVersion(/** @type {boolean} */ isToBeInstalled) {
  if (!existsSync(at('dist'))) return;
  const { greetInstance } = await import('../desktop-shell/src/running-instance.mjs');
  const { userDataDir } = await import('../main/store/user-data-dir.mjs');
  if ((await greetInstance(userDataDir())) !== '') rmSync(at('dist'), { recursive: true, force: true });
  else if (isToBeInstalled) {
    stop('An earlier version of Corvelane is still running. Close it and start again to install the new one.');
  }
}

/**
 * Answers for what it was installed and built. Who only wants to work with the program needn't fetch what tests, checks and
 * measurements need.
 */
export async function makeReady({ withTools = false } = {}) {
  const lock = readFileSync(at('package-lock.json'), 'utf8');
  const installed = createHash('sha256').update(lock).update(`${process.platform} ${process.arch}`).digest('hex');
  const built = stateOfSources(installed);
  const all = `${installed} with tools`;
  const installation = {
    stamp: at('node_modules/.installed'),
    state: withTools ? all : installed,
    more: all,
    run: () => install(withTools),
  };
  const steps = [installation, { stamp: at('build/.built'), state: built, run: build }];
  await spareEarlierVersion(!isDone(installation));
  // What is missing is looked for again once it is this command's turn: another one may have done it meanwhile.
  if (!steps.every(isDone)) {
    inTurn(turn, () => {
      for (const step of steps) if (!isDone(step)) perform(step);
    });
  }
  findOrInstallBrowser();
  return { installed, built };
}

function findOrInstallBrowser() {
  if (findBrowser()) return;
  const setting = process.env['CORVELANE_BROWSER'];
  if (setting) stop(`CORVELANE_BROWSER names no program that can be started: ${setting}`);
  inTurn(turn, () => findBrowser() ?? installBrowser());
  if (!findBrowser()) {
    stop(
      'Corvelane shows its windows in Chromium, Chrome or Edge: please install one, or name its program in CORVELANE_BROWSER.',
    );
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await makeReady({ withTools: true });

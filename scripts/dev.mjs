// Runs the program while its sources change: the build follows every saved file, the pages load themselves anew, and the
// program starts again when its own files have changed.
import { spawn } from 'node:child_process';
import { rmSync, watch } from 'node:fs';
import { fileURLToPath } from 'node:url';

const at = (/** @type {string} */ path) => fileURLToPath(new URL(`../${path}`, import.meta.url));
process.env['NODE_ENV'] = 'development';
process.env['CORVELANE_DEV'] = '1';
process.env['CORVELANE_DEFAULT_SERVICE_URL'] ??= '';

// What it builds from now on isn't what users get.
rmSync(at('build/.built'), { force: true });
const build = spawn(
  process.execPath,
  [at('node_modules/vite/bin/vite.js'), 'build', '--watch', '--mode', 'development', '--logLevel', 'warn'],
  {
    cwd: at(''),
    stdio: 'inherit',
  },
);
/** @type {import('node:child_process').ChildProcess | undefined} */
let program;
let restarting = false;

function start() {
  restarting = false;
  program = spawn(process.execPath, ['--enable-source-maps', at('build/main.js')], { stdio: 'inherit' });
  program.once('exit', (code) => {
    if (restarting) start();
    else stop(code ?? 1);
  });
}

function stop(/** @type {number} */ code) {
  build.kill();
  process.exit(code);
}

/** @type {NodeJS.Timeout | undefined} */
let written;
watch(at('build'), (_event, name) => {
  if (!name?.endsWith('.js')) return;
  clearTimeout(written);
  written = setTimeout(() => {
    restarting = true;
    program?.kill('SIGTERM');
  }, 200);
});
// The terminal itself sends Ctrl+C to the program.
process.on('SIGINT', () => undefined);
process.on('SIGTERM', () => program?.kill('SIGTERM'));
start();

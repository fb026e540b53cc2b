import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, delimiter, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { moveToTrash, openExternal, openPath } from './system.ts';

const trashed = vi.hoisted((): string[] => []);
vi.mock('trash', async (original) => {
  const { default: trash } = await original<typeof import('trash')>();
  const moveOrNote: typeof trash = async (paths, options) =>
    process.platform === 'win32' ? void trashed.push(...[paths].flat()) : trash(paths, options);
  return { default: moveOrNote };
});
// As Windows names them; a folder of the network has no letter of its own.
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>();
  const realpath = async (path: string) => (path.endsWith('share') ? '\\\\firm\\cases' : `${basename(path)}:\\cases`);
  return { ...fs, realpath };
});

let folder: string;
beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), 'system-test-'))));
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

/** Puts a program in the opener's place that writes down what it is given. */
async function watchOpener(exitCode = 0) {
  const program = join(folder, 'xdg-open');
  await writeFile(program, `#!/bin/sh\nprintf '%s' "$1" > '${folder}/opened'\nexit ${exitCode}\n`);
  await chmod(program, 0o755);
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
  return () => readFile(join(folder, 'opened'), 'utf8');
}

test.runIf(process.platform === 'linux')('the opener gets the address as it is, never as a command', async () => {
  const opened = await watchOpener();
  await openExternal('https://example.com/?a=$(touch%20x)&b=`id`;c');
  expect(await opened()).toBe('https://example.com/?a=$(touch%20x)&b=`id`;c');
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', 'no address']) {
    await expect(openExternal(address)).rejects.toThrow();
  }
});

test.runIf(process.platform === 'linux')('what can’t be opened is told in words', async () => {
  await watchOpener(3);
  expect(await openPath(folder)).toBe('The system has no application that opens it.');
  expect(await openPath(join(folder, 'gone'))).toContain('ENOENT');
});

test.runIf(process.platform === 'linux')('without a trash nothing is deleted', async () => {
  const file = join(folder, 'evidence.pdf');
  await writeFile(file, 'x');
  const notAFolder = join(folder, 'no-folder');
  await writeFile(notAFolder, '');
  vi.stubEnv('XDG_DATA_HOME', notAFolder);
  await expect(moveToTrash(file)).rejects.toThrow();
  expect(await readFile(file, 'utf8')).toBe('x');
  await expect(moveToTrash(join(folder, 'gone'))).rejects.toThrow('ENOENT');
});

test.runIf(process.platform === 'linux')('where Windows would delete for good, nothing is deleted', async () => {
  // Answers as Windows does: C is a disk of the machine, E a memory stick, N a drive of the network.
  const powerShell = join(folder, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  await mkdir(dirname(powerShell), { recursive: true });
  await writeFile(powerShell, '#!/bin/sh\ncase "$DRIVE" in C:) echo 3;; E:) echo 2;; N:) echo 4;; esac\n');
  await chmod(powerShell, 0o755);
  vi.stubEnv('SystemRoot', folder);
  Object.defineProperty(process, 'platform', { value: 'win32' });
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: 'linux' }));
  for (const drive of ['C', 'E', 'N', 'share']) {
    const file = join(folder, drive, 'evidence.pdf');
    await mkdir(dirname(file));
    await writeFile(file, 'x');
    const moved = moveToTrash(file);
    if (drive === 'C') await moved;
    else await expect(moved).rejects.toThrow('This drive has no Trash');
  }
  expect(trashed).toEqual([join(folder, 'C', 'evidence.pdf')]);
});

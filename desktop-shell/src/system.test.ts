import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { moveToTrash, openExternal, openPath } from './system.ts';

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

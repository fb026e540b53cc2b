/*
 * Plays three builds in one temporary repository and starts a real process from each, to show that
 * a copy shields an open program from what happens to the sources. `build` overwrites the
 * repository, `start` takes the copy and runs its main file, and `answerOf` reads what the process
 * says. The order matters: both programs are asked for their late-loaded part after the second
 * build has replaced the first.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

/** Loads a part of its code when it is asked to, and ends when nobody can ask any more. */
const program = `process.stdin.on('data', async () => {
  const [{ part }, { name }] = await Promise.all([import('./part.js'), import('some-package')]);
  process.stdout.write(part + ' with ' + name);
});
process.stdout.write('ready');`;

/**
 * `dev` keeps some-tool out of the copied packages.
 */
const packages = { 'node_modules/some-package': {}, 'node_modules/some-tool': { dev: true } };

/** What a build and an installation leave in the repository. */
async function build(root: string, version: string) {
  const files = {
    'package.json': JSON.stringify({ type: 'module' }),
    'package-lock.json': JSON.stringify({ packages }),
    'resources/skill.md': version,
    'build/main.js': program,
    'build/part.js': `export const part = '${version}';`,
    'node_modules/some-package/package.json': JSON.stringify({ type: 'module', exports: './index.js' }),
    'node_modules/some-package/index.js': `export const name = 'packages of ${version}';`,
    'node_modules/some-tool/index.js': '',
  };
  // Copied packages may be hard links to these files. Writing over them in place would change the
  // copies too, while removing them first leaves the copies their old content.
  await rm(join(root, 'node_modules'), { recursive: true, force: true });
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  }
}

async function start(root: string, version: string) {
  const copy = new URL('program-copy.mjs', import.meta.url).href;
  // Folder names keep 16 characters of these, so `packages of second` becomes `packages of seco`.
  const state = { installed: `packages of ${version}`, built: version };
  const text = `import { takeProgramCopy } from ${JSON.stringify(copy)};
    import { pathToFileURL } from 'node:url';
    const copy = takeProgramCopy(${JSON.stringify(root)}, ${JSON.stringify(state)});
    await import(pathToFileURL(copy + '/build/main.js').href);`;
  const child = spawn(process.execPath, ['--input-type=module', '-e', text]);
  onTestFinished(() => void child.kill('SIGKILL'));
  expect(await answerOf(child)).toBe('ready');
  return child;
}

const answerOf = async ({ stdout }: ChildProcessWithoutNullStreams) => String((await once(stdout, 'data'))[0]);

test('a program that is open keeps its build and its packages when newer ones are made, for as long as it runs', async () => {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-copies-'));
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
  await build(root, 'first');
  const first = await start(root, 'first');
  await build(root, 'second');
  const second = await start(root, 'second');
  for (const [running, version] of [
    [first, 'first'],
    [second, 'second'],
  ] as const) {
    running.stdin.write('go on');
    expect(await answerOf(running)).toBe(`${version} with packages of ${version}`);
  }

  // A killed process can't remove its `running-` mark, so the third start has to find out that its
  // number runs no more. The second program is still open, which keeps its folder.
  first.kill('SIGKILL');
  await once(first, 'exit');
  await build(root, 'third');
  await start(root, 'third');
  expect((await readdir(join(root, '.program'))).toSorted()).toEqual(['packages of seco', 'packages of thir']);
});

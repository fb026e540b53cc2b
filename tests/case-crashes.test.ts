/*
 * Kills a child process that works on a case, while this process saves into the same folder, and
 * then checks that nothing was lost. Four lanes run side by side, two for each kind of storage.
 * The child prints a JSON line for a version it has kept, and the lane collects these lines and
 * the marks of its own saves over all its rounds. After a kill the case is opened here, checked
 * against both lists and closed again before the next child starts.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ending, type KeptVersion, openCases, randomNumbers } from './support/case-work.ts';
import { buildNodeScript } from './support/node-script.ts';

/**
 * The program is killed again and again while it works on a case and somebody else saves in the same folder.
 *
 * All 200 moments: `CRASHES=200 npx vitest run --project program tests/case-crashes`; with the `SEED` of a failure the
 * same work is done once more.
 */
const crashes = Number(process.env['CRASHES'] ?? 16);
const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9));
/**
 * The crashes are shared out: 16 make four rounds in each lane. A number that does not divide
 * evenly is rounded up, so 10 give three rounds per lane and twelve in all.
 */
const lanes = 4;

const repository = fileURLToPath(new URL('..', import.meta.url));
let program: Awaited<ReturnType<typeof buildNodeScript>>;

beforeAll(async () => {
  console.log(`${crashes} crashes, SEED=${seed}`);
  // The child gets its work through its arguments, and its standard output carries only JSON
  // lines, which the lane parses one by one.
  const source = `
    import { workOnCase } from ${JSON.stringify(join(repository, 'tests/support/case-work.ts'))};
    const [root, storage, id, seed] = process.argv.slice(2);
    await workOnCase(root, storage === 'a graph', id, Number(seed), (version) => console.log(JSON.stringify(version)));
  `;
  program = await buildNodeScript(source, repository);
});
afterAll(() => program.remove());

/**
 * With a seed of 500 the lanes get 500 and 502 with files, 501 and 503 with a graph.
 */
const cases = Array.from({ length: lanes }, (_, lane) => [seed + lane, lane % 2 === 0 ? 'files' : 'a graph'] as const);

// The time allowed grows with the number of crashes: 16 give 120 + 16 × 20 = 440 seconds.
test.concurrent.for(cases)(
  'A killed program loses no version, no file and nobody else’s text (seed %i, with %s)',
  { timeout: 120_000 + crashes * 20_000 },
  async ([laneSeed, storage], { onTestFinished }) => {
    const random = randomNumbers(laneSeed);
    const root = await mkdtemp(join(tmpdir(), 'corvelane-crashes-'));
    onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
    const folder = join(root, '案件');
    await mkdir(folder);
    const { store, close } = await openCases(root, storage === 'a graph');
    const { id } = await store.create({ name: '案', position: '原告', objective: '付款' });
    await store.mutate(id, (matter) => (matter.projectPath = folder));
    // The case is closed here before a child opens the same storage.
    await close();

    // Both lists grow over the rounds, so a version or a text from the first round is looked for
    // again after the last one.
    const kept: KeptVersion[] = [];
    const marks: string[] = [];
    let child: ChildProcess | undefined;
    // Covers a round that fails before it reaches its own kill; otherwise the child would go on
    // writing into a folder that is being removed.
    onTestFinished(() => void child?.kill('SIGKILL'));
    for (let crash = 0; crash < crashes / lanes; crash++) {
      // Each round does other work: with a lane seed of 501 the third child gets 2501. Lanes
      // differ by less than 1000, so no two children share a seed.
      child = spawn(process.execPath, [program.path, root, storage, id, String(laneSeed + crash * 1000)], {
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      // Listened for before the kill, so the event cannot be missed. It comes only after the
      // child's output has closed too.
      const ended = once(child, 'close');
      createInterface(child.stdout!).on('line', (line) => kept.push(JSON.parse(line) as KeptVersion));
      // Between 0.3 and 1 second after the start, and not before the child has reported two more
      // versions.
      const until = Date.now() + 300 + random() * 700;
      // On a busy machine it may not have begun by then.
      const enough = kept.length + 2;
      while (Date.now() < until || kept.length < enough) {
        await new Promise((resolve) => setTimeout(resolve, random() * 200));
        // A folder may be moved away just while somebody saves in it.
        const mark = await saveFromOutside(folder, random).catch(() => undefined);
        // Only a save that was carried through leaves a mark, so a mark in the list must be found
        // later.
        if (mark) marks.push(mark);
      }
      // SIGKILL cannot be caught, so the child gets no chance to finish or tidy up.
      child.kill('SIGKILL');
      await ended;
      // Opening the case in this process is the restart after the crash; the checks see what it
      // makes of the files left behind.
      const opened = await openCases(root, storage === 'a graph');
      await checkCase(opened, id, folder, kept, marks);
      await opened.close();
    }
  },
);

/** The texts that people see in the folder, by path. */
async function visibleTexts(folder: string): Promise<Map<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const texts = new Map<string, string>();
  for (const entry of entries) {
    // The ending also leaves out the half-saved “.txt.saving” files of saveFromOutside.
    if (!entry.isFile() || entry.name.includes('.corvelane-') || !entry.name.endsWith('.txt')) continue;
    const path = join(entry.parentPath, entry.name);
    // The program may be moving it just now.
    const text = await readFile(path, 'utf8').catch(() => undefined);
    // Compared with undefined, because an empty file is a text too and has to reach the check for
    // its ending.
    if (text !== undefined) texts.set(path, text);
  }
  return texts;
}

/** Adds a line to one of the files, as an editor saves: a new file takes the place of the old one. */
async function saveFromOutside(folder: string, random: () => number): Promise<string | undefined> {
  const texts = [...(await visibleTexts(folder))];
  // An empty folder gives no entry, so path is undefined and nothing is saved.
  const [path, text] = texts[Math.floor(random() * texts.length)] ?? [];
  if (path === undefined || !existsSync(path)) return undefined;
  const mark = randomUUID();
  // The mark goes before a new ending, so a text saved from outside passes the same test of
  // wholeness as one from the program.
  await writeFile(`${path}.saving`, `${text}\n${mark}${ending}`);
  // An editor, too, leaves a file alone that is no longer where it was opened.
  if (!existsSync(path)) return undefined;
  // A rename within one folder swaps the file in one step, so nobody reads half of it under its
  // real name.
  await rename(`${path}.saving`, path);
  return mark;
}

async function checkCase(
  { store, files }: Awaited<ReturnType<typeof openCases>>,
  id: string,
  folder: string,
  kept: readonly KeptVersion[],
  marks: readonly string[],
): Promise<void> {
  // Comes first, since the checks below rest on the files and versions that this returns.
  const matter = await files.sync(id);
  const registered = matter.files ?? [];
  const versions = new Map(registered.flatMap((file) => file.versions.map((version) => [version.id, version])));
  // A version that is gone gives undefined and fails just like one with another hash.
  for (const { versionId, hash } of kept) expect(versions.get(versionId)?.hash, 'a kept version').toBe(hash);

  const everything: string[] = [];
  // Goes through every registered version, not only the reported ones: its stored bytes must still
  // have the recorded hash.
  for (const { id: versionId, hash } of versions.values()) {
    const document = matter.documents.find((document) => document.id === versionId)!;
    const bytes = await readFile(store.originalPath(id, document));
    expect(createHash('sha256').update(bytes).digest('hex'), document.name).toBe(hash);
    if (document.format === 'txt') everything.push(bytes.toString());
  }
  const visible = await visibleTexts(folder);
  for (const [path, text] of visible) expect(text.endsWith(ending), `${path} is whole`).toBe(true);
  // A text from outside may since have been replaced in the folder. It counts as saved if its mark
  // is in a stored version or in a visible file.
  const all = [...everything, ...visible.values()].join('\n');
  expect(
    marks.filter((mark) => !all.includes(mark)),
    'texts saved by somebody else',
  ).toEqual([]);

  // A file counts as gone if the case says so or if the disk does, so the two cannot disagree
  // unnoticed.
  const gone = registered.filter((file) => file.missing || !existsSync(join(folder, file.relativePath!)));
  expect(
    gone.map(({ relativePath }) => relativePath),
    'files that are gone',
  ).toEqual([]);
  const { tasks } = await files.history(id);
  // The killed process cannot end its own task, so a task left as running would never finish.
  expect(tasks.filter(({ status }) => status === 'running')).toEqual([]);
  // A non-zero exit of git throws and fails the round. Objects that nothing refers to are not
  // reported, since a kill between two writes may leave some.
  execFileSync('git', ['--git-dir', files.versions.gitdir(id), 'fsck', '--strict', '--no-dangling'], { stdio: 'pipe' });
}

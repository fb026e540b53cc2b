/*
 * Plays seeded sequences of folder changes, edits, moves, undos, restores and restarts against a
 * temporary case, and after every third action compares the register and the Git history with the
 * disk. `pick` draws the choices from a generator seeded with the run's number, while fresh UUIDs
 * go into many texts. The actions share one mutable `Scene`, whose `opened` a restart replaces, so
 * an action must take it from the scene when it is called. A refused action is noted in `done` and
 * the run goes on; a failing scan or a mismatch ends it and shows what was done before.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { currentVersion } from '../../../common/case.ts';
import { randomNumbers } from '../../../tests/support/case-work.ts';
import { hash, portable } from '../record/file-identity.ts';
import { openCase, type OpenCase, temporaryFolder } from '../testing/open-case.ts';

/**
 * Whatever people and agents do to a case folder, in whatever order: the register and the history tell what lies there.
 *
 * `RUNS=200 npx vitest run --project node main/case/files/any-order` tries many more orders.
 */
const runs = Number(process.env['RUNS'] ?? 4);

/** Few, so that names are taken, given up and taken again. */
const places = ['a.txt', 'b.txt', '证据/a.txt', '文书/a-工作稿.txt', '文书/意见.docx', '归档/子/b.txt'];

interface Scene {
  opened: OpenCase;
  /** A folder from which files are imported. */
  outside: string;
  pick: <Item>(items: readonly Item[]) => Item;
}

const actions: Readonly<Record<string, (scene: Scene) => Promise<unknown>>> = {
  // The first four places end in .txt, so plain text is not put under the name of a Word file. Two
  // of the three texts are fixed, which brings equal contents to several places.
  write: ({ opened, pick }) => opened.write(pick(places.slice(0, 4)), `正文 ${pick(['一', '二', randomUUID()])}`),
  // In an empty folder `pick` gives undefined and `join` throws. Since the function is async this
  // becomes a rejection, which the loop notes like any refusal.
  delete: async ({ opened, pick }) => rm(join(opened.folder, pick([...(await contents(opened)).keys()]))),
  rename: (scene) => placeAgain(scene, rename),
  copy: (scene) => placeAgain(scene, copyFile),
  async import({ opened, outside, pick }) {
    const path = join(outside, pick(['a.txt', 'b.txt']));
    await writeFile(path, `正文 ${randomUUID()}`);
    await opened.files.receive(opened.id, path, '');
  },
  async edit({ opened: { id, files, store }, pick }) {
    const { id: fileId, versions } = pick((await store.get(id)).files!);
    await files.edit(id, { fileId, versionId: pick(versions).id }, '正文', '改文');
  },
  async organise({ opened: { id, files, store }, pick }) {
    const registered = (await store.get(id)).files!;
    const moves = [pick(registered), pick(registered)].map((file) => ({ fileId: file.id, toPath: pick(places) }));
    await files.organize(id, moves, { commandId: randomUUID(), title: '归档' });
  },
  async undo({ opened: { id, files }, pick }) {
    const { token } = await files.previewUndo(id, pick((await files.history(id)).tasks).id);
    await files.applyRestore(id, token);
  },
  async restore({ opened: { id, files, store }, pick }) {
    const { id: fileId, versions } = pick((await store.get(id)).files!);
    const { token } = await files.previewRestore(id, { fileId, versionId: pick(versions).id });
    await files.applyRestore(id, token);
  },
  async move({ opened, pick }) {
    // `dirname` adds the folders, so whole folders are moved too; for a file at the top it gives
    // '.', the case folder itself.
    const path = pick([...(await contents(opened)).keys()].flatMap((path) => [path, dirname(path)]));
    const mutation = { operation: 'move', path, toPath: pick([...places, '归档 2']) } as const;
    await opened.files.mutateProjectEntry(opened.id, mutation, async () => undefined);
  },
  draft: ({ opened: { id, store }, pick }) =>
    store.mutate(id, ({ artifacts }) => {
      // The undefined among the choices begins a new chain of versions. Every draft has the same
      // title, so that several chains compete for one file name.
      const parent = pick([undefined, ...artifacts]);
      const chain = parent ? { fileId: parent.fileId!, parentId: parent.id } : { fileId: randomUUID() };
      const text = { kind: 'draft', title: '意见', body: randomUUID(), status: 'draft' } as const;
      artifacts.push({ id: randomUUID(), ...chain, ...text, createdAt: '', basedOnRevision: 0 });
    }),
  async restart(scene) {
    await scene.opened.files.drain();
    scene.opened = await scene.opened.reopen();
  },
};

async function placeAgain({ opened, pick }: Scene, place: (from: string, to: string) => Promise<void>): Promise<void> {
  const [from, to] = [pick([...(await contents(opened)).keys()]), pick(places)];
  if (from === to) return;
  await mkdir(dirname(join(opened.folder, to)), { recursive: true });
  // Both `rename` and `copyFile` replace a file that is already there, so a name can pass from one
  // paper to another between two scans.
  await place(join(opened.folder, from), join(opened.folder, to));
}

/** The hash of every file that people see in the folder, by its path. */
async function contents({ folder }: OpenCase): Promise<Map<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const shown = entries.filter((entry) => entry.isFile() && !entry.name.includes('.corvelane-'));
  const paths = shown.map((entry) => portable(join(entry.parentPath, entry.name).slice(folder.length + 1))).toSorted();
  return new Map(
    await Promise.all(paths.map(async (path) => [path, await hash(await readFile(join(folder, path)))] as const)),
  );
}

test.each(Array.from({ length: runs }, (_, run) => run + 1))(
  'The register follows the folder through everything (order %i)',
  async (seed) => {
    const random = randomNumbers(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    const scene: Scene = { opened: await openCase(), outside: await temporaryFolder(), pick };
    const done: string[] = [];
    for (let round = 0; round < 12; round++) {
      for (let step = 0; step < 3; step++) {
        const name = pick(Object.keys(actions));
        // Much of this is rightly refused; what counts is what the case says afterwards.
        const outcome = await actions[name]!(scene).then(
          () => '',
          (error: Error) => `: ${error.message}`,
        );
        done.push(name + outcome);
      }
      const { id, files } = scene.opened;
      // The error is thrown anew with the list of actions, since the run's number alone doesn't
      // tell which step led there.
      const matter = await files.sync(id).catch((error: Error) => {
        throw new Error(`${error.message}, after ${done.join(', ')}`);
      });
      const shown = await contents(scene.opened);
      // A deleted paper stays registered as missing, so it has no counterpart on the disk.
      const registered = (matter.files ?? []).filter(({ missing }) => !missing);
      const paths = registered.map((file) => file.relativePath!).toSorted();
      expect(paths, done.join(', ')).toEqual([...shown.keys()]);
      for (const file of registered) expect(currentVersion(file)?.hash).toBe(shown.get(file.relativePath!));

      // With `-z` Git ends each path with a null character and leaves Chinese names unquoted.
      // Splitting "workspace/a.txt\0" gives the path and an empty rest, which `slice(0, -1)`
      // drops.
      const list = ['ls-tree', '-r', '-z', '--name-only', 'history', 'workspace/'];
      const tree = execFileSync('git', ['--git-dir', files.versions.gitdir(id), ...list], { encoding: 'utf8' });
      const recorded = tree.split('\0').slice(0, -1);
      expect(recorded.map((path) => path.slice('workspace/'.length)).toSorted()).toEqual(paths);
    }
  },
);

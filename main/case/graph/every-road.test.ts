/*
 * Plays a random but repeatable row of actions on one case and compares everything that speaks of
 * its documents. The actions work on one shared Life, whose store, files and graph a restart
 * replaces. An action that fails is only noted in the trace, since many are refused for good
 * reason; what fails the test is a failed check, which follows about seven of ten steps. Each
 * saved text leaves a mark, and the check looks for all marks again. One life runs with a graph, a
 * second with the record alone.
 */
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, extname, join, relative, sep } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type CaseFile, currentVersion, type FileVersion, type Matter, ordersOf } from '../../../common/case.ts';
import { replacedSources } from '../../../common/paper-sources.ts';
import { randomNumbers } from '../../../tests/support/case-work.ts';
import { buildDocx } from '../documents/build-docx.ts';
import { type CaseFiles, caseFiles } from '../files/case-files.ts';
import { writeAllOwed } from '../files/write-owed.ts';
import { hash } from '../record/file-identity.ts';
import { MatterStore } from '../record/matter-store.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { CaseGraphService } from './case-graph-service.ts';
import { lawyer } from './testing/open-graph.ts';

/**
 * The life of a result on all roads: drafts, quoted edits, changes in the graph and in the folder, locks, a drive that
 * comes and goes, reviews, papers that change, and restarts. Several things may happen before anybody looks at the folder
 * again. Whenever somebody does, record, graph, folder, reader and handoff say the same of every document, none of them has
 * become evidence, and no text is lost.
 *
 * `STEPS=2000 npx vitest run --project node main/case/graph/every-road`; another `SEED` leads another life, and that
 * of a failure the same one again.
 */
const steps = Number(process.env['STEPS'] ?? 24);
/**
 * The seed decides only what is picked. Ids are random UUIDs and times come from the clock, so
 * these differ between two runs of one seed.
 */
const firstSeed = Number(process.env['SEED'] ?? 1);

const agent = { kind: 'agent', id: 'thread', sessionId: 'thread', accountId: 'local' } as const;
/**
 * The one piece of evidence that the test itself writes. Drafts cite it, and the check allows it
 * among the materials.
 */
const paper = '聊天.txt';

/**
 * The members that aren't readonly are those a restart replaces. The folder, the marks and the row
 * of random picks go on across it.
 */
interface Life {
  readonly id: string;
  readonly folder: string;
  store: MatterStore;
  files: CaseFiles;
  graph: CaseGraphService | undefined;
  /** Every text that anybody has saved, each with a mark of its own. */
  readonly marks: string[];
  /**
   * An empty list gives undefined in spite of the type; the action that picked from it then fails
   * like any refused one.
   */
  readonly pick: <Item>(items: readonly Item[]) => Item;
}

/**
 * Paths are relative with forward slashes on every platform, so they can be compared with the
 * relativePath of the record.
 */
const pathsIn = async (folder: string) =>
  (await readdir(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)).replaceAll(sep, '/'));

const isAway = ({ folder }: Life) => !existsSync(folder);
const matterOf = ({ store, id }: Life) => store.get(id);
const resultsOf = ({ files = [] }: Matter) => files.filter(({ role }) => role === 'document');

/**
 * Picks among the results of the record as it is now. The file may be missing from the folder, and
 * then actions that need it there fail.
 */
async function result(life: Life): Promise<{ matter: Matter; file: CaseFile }> {
  const matter = await matterOf(life);
  return { matter, file: life.pick(resultsOf(matter)) };
}

/** A new text. It counts once it was accepted. */
async function saving(life: Life, save: (mark: string) => Promise<unknown>): Promise<void> {
  // The closing 号 keeps the marks apart: without it, 句1 would also be found in 句12. A refused save
  // doesn't lengthen the list, so the next one uses the same mark again.
  const mark = `句${life.marks.length + 1}号`;
  await save(mark);
  life.marks.push(mark);
}

/** Who overwrites or takes away what nobody has looked at yet has lost it himself: these look at the folder first. */
const actions: Readonly<Record<string, (life: Life) => Promise<unknown>>> = {
  draft: (life) =>
    saving(life, async (mark) => {
      const { store, id, files, pick } = life;
      const { artifacts, documents, files: registered = [] } = await matterOf(life);
      const chat = currentVersion(registered.find(({ name }) => name === paper)!)!;
      const [passage] = documents.find(({ id }) => id === chat.documentId)!.anchors;
      // With no or one artifact the draft starts a file of its own. From two on it continues one
      // of the last three, taking over its file id and title, so older drafts get successors as
      // well as the newest.
      const parent = artifacts.length < 2 ? undefined : pick(artifacts.slice(-3));
      await store.withActor(agent, async () => {
        await store.mutate(id, (matter) => {
          matter.artifacts.push({
            id: crypto.randomUUID(),
            fileId: parent?.fileId ?? crypto.randomUUID(),
            ...(parent && { parentId: parent.id }),
            kind: 'draft',
            title: parent?.title ?? `文书${artifacts.length}`,
            body: `请求付款${pick(['', `[[${passage!.id}]]`])}。\n\n${mark}`,
            status: 'draft',
            createdAt: new Date().toISOString(),
            basedOnRevision: matter.revision,
          });
        });
        // Part of the save: if this fails, the mark isn't counted, though the artifact is already
        // in the record.
        await files.syncAnyway(id);
      });
    }),
  edit: (life) =>
    saving(life, async (mark) => {
      const { matter, file } = await result(life);
      // The current version, the last one and any other may be three different ones. Edits of a
      // text that is no longer current are thus tried, too.
      const version = life.pick([currentVersion(file)!, file.versions.at(-1)!, life.pick(file.versions)]);
      const text = textOf(matter, version);
      // The newest mark in that version is the passage to be replaced. It vanishes from the new
      // version but must stay in the old one, which is why the check searches the texts of all
      // versions.
      const quote = life.marks.findLast((one) => text.includes(one))!;
      const ref = { fileId: file.id, versionId: version.id };
      const actor = life.pick([agent, lawyer]);
      await life.store.withActor(actor, () => life.files.edit(life.id, ref, quote, mark));
    }),
  'write in the graph': (life) =>
    saving(life, async (mark) => {
      const { file } = await result(life);
      const node = await life.graph!.node(life.id, file.id);
      // Half the time the text grows, half the time it is written anew with nothing kept but the
      // mark.
      const body = `${life.pick([node.revision.data.body ?? '', '另写。'])}\n\n${mark}`;
      await changeGraph(life, { op: 'updateNode', nodeId: file.id, data: { body } });
    }),
  'bring an old text back in the graph': async (life) => {
    const { file } = await result(life);
    const { commit } = await life.graph!.snapshot(life.id);
    // Any commit may be picked, even one from before the result existed.
    const fromCommit = life.pick((await life.graph!.history(life.id)).map(({ number }) => number));
    const request = { expectedCaseCommit: commit, reason: '恢复', fromCommit, nodeIds: [file.id] };
    await life.graph!.restore(life.id, request, lawyer);
  },
  'write a new result in the graph': (life) =>
    saving(life, (mark) =>
      changeGraph(life, { op: 'createNode', kind: 'artifact', parentId: life.id, data: { title: '新写', body: mark } }),
    ),
  'edit the chat': (life) =>
    saving(life, async (mark) => {
      const { documents, files = [] } = await matterOf(life);
      const { id: fileId, currentVersionId: versionId } = files.find(({ name }) => name === paper)!;
      const [passage] = documents.find(({ id }) => id === versionId)!.anchors;
      await life.files.edit(life.id, { fileId, versionId }, passage!.text, mark);
    }),
  'save in Word': (life) =>
    saving(life, async (mark) => {
      await life.files.syncAnyway(life.id);
      const { file } = await result(life);
      const path = join(life.folder, file.relativePath!);
      // Without this, writeFile would create the missing file again, which is no longer the saving
      // of an existing document.
      if (!existsSync(path)) throw new Error('The file is gone.');
      const isText = extname(path) === '.txt';
      await writeFile(
        path,
        isText ? mark : await buildDocx({ title: '', subtitle: '', body: mark, platform: 'linux' }),
      );
    }),
  'rename in the folder': async (life) => {
    // Under another name and with another text, nobody knows it again.
    await life.files.syncAnyway(life.id);
    const { file } = await result(life);
    const path = join(life.folder, file.relativePath!);
    await rename(path, join(dirname(path), `改名${life.marks.length}${extname(path)}`));
  },
  'rename the folder': (life) => rename(join(life.folder, '文书'), join(life.folder, `文书 旧${life.marks.length}`)),
  'copy in the folder': async (life) => {
    // A copy may be registered as a material, so the check lets names that begin with 副本 pass
    // among the evidence.
    const { relativePath = '' } = (await result(life)).file;
    await copyFile(
      join(life.folder, relativePath),
      join(life.folder, `副本${life.marks.length}${extname(relativePath)}`),
    );
  },
  delete: async (life) => {
    await life.files.syncAnyway(life.id);
    await rm(join(life.folder, (await result(life)).file.relativePath!));
  },
  'move by the agent': async (life) => {
    const { file } = await result(life);
    const operation = { fileId: file.id, toPath: `整理${life.marks.length}/${file.name}` };
    await life.files.organize(life.id, [operation], { commandId: crypto.randomUUID(), title: '整理' });
  },
  'open in Word': async (life) => {
    const { file } = await result(life);
    // An empty lock file beside the document stands for an open editor. It stays until some later
    // step closes Word, and the check leaves it out when it counts the folder's files.
    await writeFile(join(life.folder, dirname(file.relativePath!), `.~lock.${file.name}#`), '');
  },
  'close Word': async (life) => {
    for (const path of await pathsIn(life.folder)) if (path.includes('.~lock.')) await rm(join(life.folder, path));
  },
  async 'unplug the drive'(life) {
    await life.files.syncAnyway(life.id);
    // The folder only gets another name, so everything in it comes back unchanged. Until then
    // isAway holds, and the check skips what needs the folder.
    await rename(life.folder, `${life.folder} away`);
  },
  'plug it in': (life) => rename(`${life.folder} away`, life.folder),
  restore: async (life) => {
    const { file } = await result(life);
    const { id } = life;
    // A restore takes two steps: the preview gives a token, and only that token is applied.
    const { token } = await life.files.previewRestore(id, { fileId: file.id, versionId: life.pick(file.versions).id });
    await life.store.withActor(lawyer, () => life.files.applyRestore(id, token));
  },
  review: async (life) => {
    const { file } = await result(life);
    await life.store.withActor(lawyer, () => life.files.review(life.id, { fileId: file.id }, 'review'));
  },
  'confirm in the graph': async (life) =>
    changeGraph(life, { op: 'confirmNode', nodeId: (await result(life)).file.id }),
  'take a review back': async (life) =>
    changeGraph(life, { op: 'updateNode', nodeId: (await result(life)).file.id, data: { notes: '再核' } }),
  'go on chatting': (life) =>
    writeFile(join(life.folder, paper), `付款。${life.marks.length} ${life.pick(['甲', '乙'])}`),
  // The files are drained before the store and the graph is closed last, so no work is under way
  // when the same root is opened again. Object.assign keeps the Life itself, with its marks.
  async restart(life) {
    await life.files.drain();
    await life.store.drain();
    await life.graph?.close();
    Object.assign(life, await open(life.store.root, life.graph !== undefined));
  },
};

async function changeGraph(life: Life, change: Parameters<CaseGraphService['change']>[1]['changes'][number]) {
  // The commit is read right before the change, so the request isn't refused as outdated.
  const { commit } = await life.graph!.snapshot(life.id);
  await life.graph!.change(life.id, { expectedCaseCommit: commit, reason: '改', changes: [change] }, lawyer);
}

async function open(root: string, withGraph: boolean): Promise<Pick<Life, 'store' | 'files' | 'graph'>> {
  const graph = withGraph ? new CaseGraphService(root, 'local') : undefined;
  // Each opened graph is closed at the end of the test, also when it fails. One that a restart has
  // closed is asked to close again.
  onTestFinished(() => graph?.close());
  const store = new MatterStore(root, graph);
  await store.initialize();
  await writeAllOwed(store);
  return { store, files: caseFiles(store), graph };
}

const textOf = ({ documents }: Matter, { documentId }: FileVersion) =>
  documents
    .find(({ id }) => id === documentId)!
    .anchors.map(({ text }) => text)
    .join('\n');

/** Who may have made a version, as the graph tells it. A draft may have waited for its folder. */
const makers: Readonly<Record<FileVersion['origin'], readonly string[]>> = {
  agent: ['agent', 'system'],
  user: ['human'],
  restored: ['human'],
  external: ['system'],
  received: ['system'],
  legacy: ['system'],
};

/**
 * Looks at the folder once and holds everything else against the matter that this returns: first
 * the texts, then each result, last the folder as a whole.
 */
async function check(life: Life): Promise<void> {
  const { id, store, files, graph, folder, marks, pick } = life;
  // Who looks at a case has changed nothing in it.
  const { matter } = await store.withActor(pick([agent, lawyer]), () => files.syncAnyway(id));
  // Bodies of artifacts count beside the documents, since a draft may not have become a file yet.
  const texts = [
    ...matter.documents.flatMap(({ anchors }) => anchors.map(({ text }) => text)),
    ...matter.artifacts.map(({ body }) => body),
  ].join('\n');
  expect(
    marks.filter((mark) => !texts.includes(mark)),
    'lost texts',
  ).toEqual([]);
  // While the drive is away, orders for the folder may wait. Once it is back, one look must have
  // settled them all.
  if (!isAway(life)) expect(ordersOf(matter), 'what the folder still lacks').toEqual([]);

  for (const file of resultsOf(matter)) {
    const version = currentVersion(file)!;
    const { name, id: fileId } = file;
    expect(version.conflict, `${name} counts, though it isn’t in the folder`).toBeUndefined();
    // The bytes in the folder and those of the working path must both be the current version.
    if (!isAway(life) && !file.missing) {
      const lying = await readFile(join(folder, file.relativePath!));
      expect(await hash(lying), `${name} in the folder`).toBe(version.hash);
      const opened = await readFile(await files.workingPath(id, { fileId }));
      expect(await hash(opened), `${name} opened`).toBe(version.hash);
    }
    const preview = await files.preview(id, { fileId });
    expect([preview.version.id, preview.version.reviewedAt], `${name} in the reader`).toEqual([
      version.id,
      version.reviewedAt,
    ]);
    // The handoff is asked for the file without a version and must choose the current one itself.
    expect((await files.handoff(id, [{ fileId }])).refs).toEqual([{ fileId, versionId: version.id }]);
    const { entries } = await files.history(id, { fileId });
    // Moves and losses don't tell who wrote the text. A version with no other entry is passed
    // over.
    const origins = entries
      .filter(({ versionId, kind }) => versionId === version.id && kind !== 'moved' && kind !== 'missing')
      .map(({ origin }) => origin);
    if (origins.length > 0) expect(origins, `who changed ${name}`).toContain(version.origin);
    if (!graph) continue;
    const { nodeRevisions } = (await graph.state(id)).graph;
    // The first revision with this version is the one that brought it. Later ones may carry the
    // same version, as a confirmation does, and name another actor.
    const brought = nodeRevisions.find(({ nodeId, data }) => nodeId === fileId && data.file?.versionId === version.id);
    expect(makers[version.origin], `who changed ${name}`).toContain(brought!.actor.kind);
    const { revision, needsReview = false } = await graph.node(id, fileId);
    // Three answers are compared at once: the version, whether it is reviewed, and whether a
    // source of it was replaced. A reviewed result whose chat has changed since must give true for
    // both of the last two.
    const said = [revision.data.file?.versionId, revision.review.status === 'confirmed', needsReview];
    const known = [version.id, version.reviewedAt !== undefined, replacedSources(matter, file, version).size > 0];
    expect(said, `${name}: the graph says ${String(said)}, the record ${String(known)}`).toEqual(known);
  }
  if (isAway(life)) return;
  const placed = (matter.files ?? []).filter(({ missing }) => !missing);
  const lying = (await pathsIn(folder)).filter((path) => !path.includes('.~lock.'));
  expect(new Set(placed.map(({ relativePath }) => relativePath)), 'the folder').toEqual(new Set(lying));
  // The sets hide duplicates: two records with the path a.docx and one such file make equal sets,
  // but 2 isn't 1 here.
  expect(placed).toHaveLength(lying.length);
  const materials = placed.filter(({ role }) => role === 'material').map(({ name }) => name);
  expect(
    materials.filter((name) => name !== paper && !name.startsWith('副本')),
    'documents among the evidence',
  ).toEqual([]);
}

// The second life takes the next seed: by default the one with a graph runs from 1, the one
// without from 2.
test.each([
  ['with a graph', firstSeed, true],
  ['without one', firstSeed + 1, false],
])(
  'All roads say the same of every document, %s from seed %i',
  { timeout: 60_000 + steps * 5000 },
  async (_, seed, withGraph) => {
    vi.spyOn(console, 'error').mockReturnValue();
    const random = randomNumbers(seed);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    const root = await temporaryFolder();
    const folder = join(root, '张某诉王某');
    const opened = await open(join(root, 'store'), withGraph);
    const { id } = await opened.store.create({ name: '张某诉王某', position: '原告', objective: '收回租金' });
    await opened.store.mutate(id, (matter) => (matter.projectPath = folder));
    const life: Life = { ...opened, id, folder, marks: [], pick };
    await mkdir(folder);
    await writeFile(join(folder, paper), '付款。');
    // Registers the chat, which the first draft looks up to cite. That draft is called directly,
    // so its failure ends the test, and it gives the later actions a result to pick.
    await opened.files.sync(id);
    await actions['draft']!(life);
    // Goes by the names of the actions. A new one that uses the graph must have the word in its
    // name or be added here, or it would also run in the life without a graph.
    const isOfGraph = (name: string) => name.includes('graph') || name === 'take a review back';
    const rare = (name: string) =>
      ['delete', 'unplug the drive', 'open in Word', 'write a new result in the graph'].includes(name);
    // Rare actions stand in the list once and the others twice, so they come half as often.
    // Plugging in is left out, as it makes sense only while the drive is away.
    const names = Object.keys(actions)
      .filter((name) => name !== 'plug it in' && (withGraph || !isOfGraph(name)))
      .flatMap((name) => (rare(name) ? name : [name, name]));
    const done: string[] = [];
    for (let step = 0; step < steps; step++) {
      // A drive isn't away for long.
      const name = isAway(life) && random() < 0.3 ? 'plug it in' : pick(names);
      // The error becomes part of the trace, so a refused action doesn't end the life.
      const outcome = await actions[name]!(life).then(
        () => '',
        (error: Error) => `: ${error.message}`,
      );
      done.push(name + outcome);
      // Skipping about three checks in ten lets changes pile up before the folder is looked at
      // again.
      if (random() < 0.3) continue;
      await check(life).catch((error: Error) => {
        throw new Error(`SEED=${seed} fails after step ${step + 1}:\n${done.slice(-12).join('\n')}\n${error.message}`);
      });
    }
  },
);

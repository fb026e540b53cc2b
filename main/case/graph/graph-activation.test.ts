/*
 * Moves old case records into a graph database within temporary folders and checks that a move
 * either succeeds whole or leaves the old cases in use. A test writes old cases, asks for the
 * graph with `requestGraphActivation` and plays the next start of the program with
 * `prepareGraphActivation`, whose result says whether the graph is in use from then on. The
 * request only takes effect at a start that comes after it. In between, `status` shows what the
 * owner would be told, and the folders are read directly to see what was kept, published or set
 * aside.
 */
import { execFileSync } from 'node:child_process';
import { appendFile, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { GraphActivationStatus, Matter } from '../../../common/case.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { MatterStore } from '../record/matter-store.ts';
import { databasePath } from './database-path.ts';
import {
  caseGraphEnabled,
  getGraphActivationState,
  prepareGraphActivation,
  requestGraphActivation,
} from './graph-activation.ts';
import { GraphWorkerClient } from './graph-worker-client.ts';
import { inventory } from './inventory.ts';
import { migrateCases } from './migrate-cases.ts';
import { openGraph } from './testing/open-graph.ts';
import { writeOldCases } from './testing/old-cases.ts';

const ownerId = 'local';

// What a refused migration tells whoever looks into the log.
beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());

/**
 * The root lies two levels down because backups are put beside it, in its parent folder, and
 * should still be inside the temporary one.
 */
async function openOwner(count?: number) {
  const folder = await temporaryFolder();
  const root = join(folder, 'matters', '0123456789abcdef01234567');
  const cases = await writeOldCases(root, folder, count);
  return { folder, root, cases };
}

/**
 * The start is set a second ahead, so that it surely comes after a request made just before, even
 * within the same millisecond.
 */
const nextStart = () => ({ startupAt: new Date(Date.now() + 1000).toISOString() });
const status = (root: string) => getGraphActivationState(root, ownerId);

const firstOriginal = (root: string, { id, documents }: Matter) =>
  new MatterStore(root).originalPath(id, documents[0]!);

async function caseById(root: string, { id }: Matter): Promise<Matter> {
  return new MatterStore(root).get(id);
}

test('All cases move into the graph at the start after the request, and lose nothing', async () => {
  const { root, cases } = await openOwner();
  expect(await status(root)).toEqual({ ownerId, enabled: false, needsRestart: false, canEnable: true });
  // Taken before the request. The run that is already going must not migrate, so the call below
  // answers false.
  const thisRun = { startupAt: new Date().toISOString() };
  expect(await requestGraphActivation(root, ownerId)).toMatchObject({ needsRestart: true, canEnable: false });
  expect(await prepareGraphActivation(root, ownerId, thisRun)).toBe(false);

  /** What the windows are told as soon as it has begun. */
  const told: Promise<GraphActivationStatus>[] = [];
  // The status is asked for at once but not awaited here, so it is read while the migration is
  // under way.
  const onBegin = () => void told.push(status(root));
  // Two starts at the same time must not get in each other's way: both have to end with the graph
  // in use.
  const both = [nextStart(), nextStart()].map((run) => prepareGraphActivation(root, ownerId, { ...run, onBegin }));
  expect(await Promise.all(both)).toEqual([true, true]);
  const inProgress = { needsRestart: false, canEnable: false, blockedReason: expect.stringContaining('正在备份') };
  expect(await told[0]).toMatchObject(inProgress);
  const { backupPath, ...rest } = await status(root);
  expect(rest).toEqual({ ownerId, enabled: true, needsRestart: false, canEnable: false, migratedCases: 3 });
  const manifest = JSON.parse(await readFile(join(backupPath!, 'manifest.json'), 'utf8')) as {
    phase: string;
    cases: { id: string }[];
  };
  const idsOf = (cases: readonly { id: string }[]) => cases.map(({ id }) => id).sort();
  expect([manifest.phase, idsOf(manifest.cases)]).toEqual(['validated', idsOf(cases)]);
  // The backup has to equal the root except for the new database. The whole first part of a path
  // is compared, so `graph/cases.lbug` is left out, but a name that merely begins with graph
  // isn't.
  expect(await inventory(join(backupPath!, 'account'))).toEqual(
    (await inventory(root)).filter(({ path }) => path.split('/')[0] !== 'graph'),
  );

  const { store, graph } = await openGraph(root);
  expect(await store.list()).toHaveLength(3);
  for (const matter of cases) {
    expect(await store.get(matter.id)).toEqual(matter);
    const { nodes, milestones } = await graph.snapshot(matter.id);
    // Confirmations from the old records are carried over and marked as such, not given anew.
    const review = { status: 'confirmed', legacy: true };
    expect(nodes.find(({ kind }) => kind === 'fact')!.revision.review).toMatchObject(review);
    expect(Object.values(milestones)).toEqual([['delivered']]);
    // The graph says all that the record does.
    await store.mutate(matter.id, () => undefined);
    // A save that changes nothing must find nothing to sync. Any commit here would mean that the
    // migration had left out something the record says.
    expect((await graph.state(matter.id)).graph.currentCommit).toBe(0);
  }
});

// Each row holds the expected error, a step that spoils the folder and one that mends it again.
test.for<
  [string, (root: string, matter: Matter) => Promise<unknown>, (root: string, matter: Matter) => Promise<unknown>]
>([
  [
    '案件 张某诉王某 1 的原件缺失或哈希不一致，迁移未发布。',
    (root, matter) => appendFile(firstOriginal(root, matter), '+'),
    async (root, matter) => {
      const path = firstOriginal(root, matter);
      // Takes off the one byte that was appended, which gives the original its old content and
      // hash back.
      await writeFile(path, (await readFile(path)).subarray(0, -1));
    },
  ],
  [
    '发现已有办理图目录，未覆盖任何数据库；请保留现有数据后检查。',
    (root) => mkdir(join(root, 'graph')),
    (root) => rm(join(root, 'graph'), { recursive: true }),
  ],
  [
    '案件目录含不支持的特殊文件：管道',
    async (root) => execFileSync('mkfifo', [join(root, '管道')]),
    (root) => rm(join(root, '管道')),
  ],
])('Refused with “%s”, the old cases go on, and a second request succeeds', async ([error, spoil, mend]) => {
  const { root, cases } = await openOwner(1);
  await spoil(root, cases[0]!);
  // A folder that can't be listed gives undefined instead of ending the test. The same is done
  // after the refusal, so both sides stay comparable.
  const before = await inventory(root).catch(() => undefined);
  await requestGraphActivation(root, ownerId);
  expect(await prepareGraphActivation(root, ownerId, { ...nextStart(), migrate: migrateCases })).toBe(false);
  // `canEnable` has to be true again, or the owner could not ask a second time once the folder is
  // mended.
  expect(await status(root)).toMatchObject({ enabled: false, canEnable: true, error });
  expect(await inventory(root).catch(() => undefined)).toEqual(before);
  expect(await caseById(root, cases[0]!)).toEqual(cases[0]);

  await mend(root, cases[0]!);
  // The new request clears the error of the last attempt, so an old refusal isn't shown while the
  // next start is awaited.
  expect(await requestGraphActivation(root, ownerId)).not.toHaveProperty('error');
  expect(await prepareGraphActivation(root, ownerId, { ...nextStart(), migrate: migrateCases })).toBe(true);
});

test('A file that somebody writes meanwhile keeps the old storage', async () => {
  const { root, cases } = await openOwner(1);
  await requestGraphActivation(root, ownerId);
  const migrate: typeof migrateCases = (order) =>
    migrateCases(order, (path) => {
      const client = new GraphWorkerClient(path);
      // The method is kept before it is replaced. Calling `client.close` from within the new one
      // would call itself without end.
      const close = client.close.bind(client);
      client.close = async () => {
        // The file appears just before the database is closed, when the cases have been copied
        // already. Only a look at the folder after that can notice it.
        await writeFile(join(root, cases[0]!.id, '新文件'), '');
        await close();
      };
      return client;
    });
  expect(await prepareGraphActivation(root, ownerId, { ...nextStart(), migrate })).toBe(false);
  expect((await status(root)).error).toBe('校验期间原案件发生变化，未切换存储；原案件和备份均保留。');
  expect(await readdir(root)).not.toContain('graph');
});

test('Old cases are never blocked by a database that holds nothing', async () => {
  const { root, cases } = await openOwner(1);
  const [old] = cases;
  const refused = '旧案件迁移尚未通过目标平台验证';
  const { store, graph } = await openGraph(root);
  // Without a migration old cases can still be read, but their graph can't be asked for and they
  // can't be changed through this store.
  expect(await store.get(old!.id)).toEqual(old);
  await expect(graph.state(old!.id)).rejects.toThrow(refused);
  await expect(store.mutate(old!.id, () => undefined)).rejects.toThrow(refused);
  await graph.close();
  // Opening the store and being refused leaves no folder behind. A later migration would take one
  // for an existing graph and refuse.
  expect(await readdir(root)).not.toContain('graph');

  // As a crash leaves it right before the first case is stored.
  const path = databasePath(root);
  const client = new GraphWorkerClient(path);
  await client.call('create', []);
  await client.close();
  // The bytes are kept to show below that the empty database was moved aside as it was, not
  // deleted.
  const empty = await readFile(path);
  vi.spyOn(console, 'warn').mockReturnValue();
  const both = [nextStart(), nextStart()].map((run) => prepareGraphActivation(root, ownerId, run));
  // Nobody has asked for the graph yet, so both starts clear the way and stay with the old
  // storage.
  expect(await Promise.all(both)).toEqual([false, false]);
  expect(await status(root)).toMatchObject({ enabled: false, canEnable: true });
  const aside = join(dirname(root), '.graph-backups', basename(root));
  const [stamp] = await readdir(aside);
  expect(await readFile(join(aside, stamp!, 'graph', 'cases.lbug'))).toEqual(empty);

  await requestGraphActivation(root, ownerId);
  expect(await prepareGraphActivation(root, ownerId, nextStart())).toBe(true);
  expect(await status(root)).toMatchObject({ enabled: true, migratedCases: 1 });
});

test('A database with a single case stays, although old cases lie beside it', async () => {
  const { root, cases } = await openOwner(2);
  // Lets a single old case move into the graph when it is changed, which is refused without this
  // setting. The other case stays an old record.
  vi.stubEnv('CORVELANE_CASE_GRAPH_ALLOW_LEGACY_MIGRATION', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { store, graph } = await openGraph(root);
  const { id } = await store.mutate(cases[0]!.id, (matter) => (matter.name = '新名称'));
  await graph.close();
  // No request was made here. A database that holds a case is enough for the graph to count as in
  // use, and setting it aside would lose the new name.
  expect(await prepareGraphActivation(root, ownerId, nextStart())).toBe(true);
  const reopened = await openGraph(root);
  expect((await reopened.store.get(id)).name).toBe('新名称');
  expect(await reopened.store.list()).toHaveLength(2);
});

test('An owner without cases gets his graph too', async () => {
  const { root } = await openOwner(0);
  await requestGraphActivation(root, ownerId);
  // The first start migrates and the second finds the graph in use. With no cases in it, the
  // database must not be taken for one left by a crash and moved aside.
  for (let start = 0; start < 2; start++) expect(await prepareGraphActivation(root, ownerId, nextStart())).toBe(true);
  expect(await status(root)).toMatchObject({ enabled: true, migratedCases: 0 });
});

test('A graph that is gone is never replaced by the old records', async () => {
  const { root } = await openOwner(0);
  const record = join(root, 'graph-activation.json');
  await mkdir(join(root, 'graph'), { recursive: true });
  await writeFile(join(root, 'graph', 'cases.lbug'), '');
  // As a crash leaves it right after the database has arrived.
  await writeFile(record, JSON.stringify({ version: 1, phase: 'migrating', requestedAt: '2027' }));
  // The database is there although the record still says migrating, so this start completes the
  // activation. The next one can then tell that a graph has been lost.
  expect(await prepareGraphActivation(root, ownerId, nextStart())).toBe(true);
  await rm(join(root, 'graph'), { recursive: true });
  const lost = '已启用的办理图数据库缺失，未退回旧 JSON 记录。';
  // The start fails instead of answering false, because false would let the old records be used
  // without what was done in the graph since.
  await expect(prepareGraphActivation(root, ownerId, nextStart())).rejects.toThrow(lost);
  expect(await status(root)).toMatchObject({ canEnable: false, error: /未退回旧记录/ });
  await expect(requestGraphActivation(root, ownerId)).rejects.toThrow('办理图暂时无法启用。');

  // The copy is spoiled as well, so that the record can't be restored from it. A lone brace is
  // JSON that breaks off.
  for (const path of [record, `${record}.bak`]) await writeFile(path, '{');
  // With no readable record nothing tells that a graph was in use, so the start goes on with the
  // old cases. The status still forbids a new request until the record is repaired.
  expect(await prepareGraphActivation(root, ownerId, nextStart())).toBe(false);
  expect(await status(root)).toMatchObject({ canEnable: false, blockedReason: '启用记录需要修复，现有案件未改变。' });
  expect(await caseGraphEnabled(root)).toBe(false);
});

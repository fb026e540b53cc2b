/*
 * Lets a child process save cases with a graph, kills it at random moments and opens what it left
 * on the disk. The child prints a line of JSON for each save it considers done, and the test
 * gathers these lines over all rounds of a lane. After each kill the case is opened as at a next
 * start and compared with that growing list, so a save from the first round must still be there
 * after the last. Two lanes run side by side, each with its own folder, case and seed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { syncMatterGraph } from '../main/case/graph/from-record/sync-matter-graph.ts';
import { onThisMachine } from './support/busy-machine.ts';
import { openCases, randomNumbers } from './support/case-work.ts';
import type { Acknowledged } from './support/graph-work.ts';
import { buildNodeScript } from './support/node-script.ts';

/**
 * The program is killed again and again while it saves cases with a graph, and kills the graph's process itself.
 *
 * All 200 moments: `CRASHES=200 npx vitest run --project program tests/graph-crashes`; with the `SEED` of a failure the
 * same work is done once more.
 */
const crashes = Number(process.env['CRASHES'] ?? 8);
const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9));
const lanes = 2;

const repository = fileURLToPath(new URL('..', import.meta.url));
let program: Awaited<ReturnType<typeof buildNodeScript>>;

beforeAll(async () => {
  console.log(`${crashes} crashes, SEED=${seed}`);
  // The path is written as a JSON string, which is also a valid literal in the script, whatever
  // characters the folder has.
  const source = `
    import { workOnGraph } from ${JSON.stringify(join(repository, 'tests/support/graph-work.ts'))};
    const [root, id, seed] = process.argv.slice(2);
    await workOnGraph(root, id, Number(seed), (what) => console.log(JSON.stringify(what)));
  `;
  program = await buildNodeScript(source, repository);
});
afterAll(() => program.remove());

test.concurrent.for(Array.from({ length: lanes }, (_, lane) => seed + lane))(
  'A killed program loses no save, and record and graph stay together (seed %i)',
  { timeout: 120_000 + crashes * 20_000 },
  async (laneSeed, { onTestFinished }) => {
    const random = randomNumbers(laneSeed);
    const root = await mkdtemp(join(tmpdir(), 'corvelane-crashes-'));
    onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
    const folder = join(root, '案件');
    await mkdir(folder);
    const { store, close } = await openCases(root, true);
    const { id } = await store.create({ name: '案', position: '原告', objective: '付款' });
    await store.mutate(id, (matter) => (matter.projectPath = folder));
    // Closed before the first child starts, because that child opens the same folder.
    await close();

    const acknowledged: Acknowledged[] = [];
    let child: ChildProcess | undefined;
    onTestFinished(() => void child?.kill('SIGKILL'));
    // The crashes are shared between the lanes: 8 give 4 rounds in each. An odd number is rounded
    // up, so 7 also give 4.
    for (let crash = 0; crash < crashes / lanes; crash++) {
      // The seed moves on by 1000 with each round, so the rounds do different work and can still
      // be repeated.
      child = spawn(process.execPath, [program.path, root, id, String(laneSeed + crash * 1000)], {
        stdio: ['ignore', 'pipe', 'ignore'],
      });
      // Waits for close and not for exit: close comes when the output has ended too, so the last
      // lines before the kill are counted.
      const ended = once(child, 'close');
      createInterface(child.stdout!).on('line', (line) => acknowledged.push(JSON.parse(line) as Acknowledged));
      // On a busy machine it may not have begun for a while.
      const enough = acknowledged.length + 2;
      // Waits at least once, up to 700 ms at a time, until two more saves are reported. With 5 on
      // the list it goes on to 7 or more, and the kill then falls at a random point of the work.
      do await new Promise((resolve) => setTimeout(resolve, random() * 700));
      while (acknowledged.length < enough);
      child.kill('SIGKILL');
      await ended;
      await checkCase(root, id, acknowledged);
    }
  },
);

async function checkCase(root: string, id: string, acknowledged: readonly Acknowledged[]): Promise<void> {
  const start = performance.now();
  const { store, graph, close } = await openCases(root, true);
  try {
    const { matter, graph: state } = await graph!.state(id);
    expect(performance.now() - start, 'time of the next start').toBeLessThan(onThisMachine(4000));
    // The graph may be ahead of the list, since a save can be complete just before its line is
    // printed. It must not be behind.
    expect(state.currentCommit).toBeGreaterThanOrEqual(Math.max(...acknowledged.map(({ commit }) => commit)));
    const nodes = new Set(state.nodes.map((node) => node.id));
    const facts = new Set(matter.facts.map((fact) => fact.id));
    // A fact has to be in the record and in the graph; a node is looked for in the graph alone.
    const lost = acknowledged.filter(
      ({ factId, nodeId }) =>
        (factId !== undefined && !(facts.has(factId) && nodes.has(factId))) ||
        (nodeId !== undefined && !nodes.has(nodeId)),
    );
    expect(lost, 'acknowledged saves').toEqual([]);
    for (const document of matter.documents) {
      const bytes = await readFile(store.originalPath(id, document));
      expect(createHash('sha256').update(bytes).digest('hex'), document.name).toBe(document.hash);
    }
    // A record that says more or less than its graph would bring a commit.
    expect(syncMatterGraph(state, matter, graph!.context()).currentCommit, 'record and graph').toBe(
      state.currentCommit,
    );
  } finally {
    // Also after a failed check, and before the next child opens the same folder.
    await close();
  }
}

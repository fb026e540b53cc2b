/*
 * Copies a set of old cases for each round, starts their migration in a child process and kills it
 * after a random time. What remains must be either the untouched old files or a finished graph,
 * recognised by whether its database exists. The same migration is then run to its end in the
 * test's own process, and the cases are read through the graph and compared with the originals.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { Matter } from '../common/case.ts';
import { MatterStore } from '../main/case/record/matter-store.ts';
import { CaseGraphService } from '../main/case/graph/case-graph-service.ts';
import {
  hasCaseGraphDatabase,
  prepareGraphActivation,
  requestGraphActivation,
} from '../main/case/graph/graph-activation.ts';
import { inventory } from '../main/case/graph/inventory.ts';
import { writeOldCases } from '../main/case/graph/testing/old-cases.ts';
import { randomNumbers } from './support/case-work.ts';
import { buildNodeScript } from './support/node-script.ts';

/**
 * The program is killed while it moves old cases into a graph. More often: `CRASHES=50 npx vitest run --project program
 * tests/graph-migration`; with the `SEED` of a failure at the same moments.
 */
const crashes = Number(process.env['CRASHES'] ?? 4);
const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9));

const repository = fileURLToPath(new URL('..', import.meta.url));
const ownerId = 'local';

test(
  'A killed migration leaves the old cases or the complete new ones, and the next start finishes',
  { timeout: 120_000 + crashes * 60_000 },
  async ({ onTestFinished }) => {
    console.log(`${crashes} crashes, SEED=${seed}`);
    const random = randomNumbers(seed);
    const program = await buildNodeScript(
      `
        import { prepareGraphActivation } from ${JSON.stringify(join(repository, 'main/case/graph/graph-activation.ts'))};
        const [root, startupAt] = process.argv.slice(2);
        await prepareGraphActivation(root, ${JSON.stringify(ownerId)}, { startupAt });
      `,
      repository,
    );
    onTestFinished(() => program.remove());
    const folder = await mkdtemp(join(tmpdir(), 'corvelane-migration-'));
    onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
    const old = join(folder, 'old');
    const cases = await writeOldCases(old, folder);
    // Taken once from the source, which is only copied afterwards, so it can serve as the measure
    // for each round.
    const before = await inventory(old);

    // The latest moment for a kill, in milliseconds. It stays at 4000 until a child finishes
    // first; if that took 1500, later kills fall between 0 and 1500.
    let longest = 4000;
    for (let crash = 0; crash < crashes; crash++) {
      const root = join(folder, String(crash), 'matters', 'owner');
      await cp(old, root, { recursive: true });
      await requestGraphActivation(root, ownerId);
      // A second after the request, so the start counts as a later one. The child and the
      // finishing call get the same time.
      const startupAt = new Date(Date.now() + 1000).toISOString();
      const child = spawn(process.execPath, [program.path, root, startupAt], { stdio: 'ignore' });
      const start = performance.now();
      const ended = once(child, 'exit');
      const timer = setTimeout(() => child.kill('SIGKILL'), random() * longest);
      // The code is null after a kill and 0 when the migration was faster. Such a round counts
      // too, as the checks below hold for a complete migration as well.
      const [code] = await ended;
      clearTimeout(timer);
      // The moments spread over the whole migration, however fast the machine is.
      if (code === 0) longest = performance.now() - start;

      // Without a database the migration must have changed nothing, and a store without a graph
      // must still read the cases.
      if (!hasCaseGraphDatabase(root)) {
        expect(await inventory(root)).toEqual(before);
        await expectCases(root, cases, new MatterStore(root));
      }
      // Stands for the next start: it has to succeed from whatever state the kill left, also when
      // there is nothing more to do.
      expect(await prepareGraphActivation(root, ownerId, { startupAt })).toBe(true);
      const graph = new CaseGraphService(root, ownerId);
      await expectCases(root, cases, new MatterStore(root, graph));
      // The graph lets go of its files before the folder is removed.
      await graph.close();
      await rm(join(folder, String(crash)), { recursive: true });
    }
  },
);

async function expectCases(root: string, cases: readonly Matter[], store: MatterStore): Promise<void> {
  // Compares the whole content of each case. The count afterwards shows that no case has been
  // added or doubled.
  for (const matter of cases) expect(await store.get(matter.id), root).toEqual(matter);
  expect(await store.list()).toHaveLength(cases.length);
}

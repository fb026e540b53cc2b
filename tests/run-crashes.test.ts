/*
 * Kills a child process again and again while it saves documents for one case, and opens the same
 * case afterwards to see what is left. The child prints the id of each saved artifact, and the
 * parent keeps these ids as the list of what must have survived. After each kill the interrupted
 * runs must be marked as failed, each known artifact must be there exactly once with its file, and
 * a new run must complete. The parent closes its own store before a child starts, so the two don't
 * work on the case at the same time.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { openRuns } from './support/case-runs.ts';
import { randomNumbers } from './support/case-work.ts';
import { startModelServer } from './support/model-server.ts';
import { buildNodeScript } from './support/node-script.ts';

/**
 * The program is killed while a model writes documents for a case. All 20 moments:
 * `CRASHES=20 npx vitest run --project program tests/run-crashes`; with the `SEED` of a failure the same ones again.
 */
const crashes = Number(process.env['CRASHES'] ?? 4);
/**
 * Printed at the start of the test, so that a failure can be repeated.
 */
const seed = Number(process.env['SEED'] ?? Math.floor(Math.random() * 1e9));
const repository = fileURLToPath(new URL('..', import.meta.url));

test(
  'A killed run counts as failed; its results are there once, and the next run works',
  { timeout: 300_000 },
  async ({ onTestFinished }) => {
    console.log(`${crashes} crashes, SEED=${seed}`);
    // The delays of the model and the moments of the kills both draw from this one generator.
    const random = randomNumbers(seed);
    const root = await mkdtemp(join(tmpdir(), 'corvelane-runs-'));
    onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
    // The child takes its folder, case id and server address from the command line and writes one
    // artifact id per line, which is what the parent reads.
    const program = await buildNodeScript(
      `import { runWithoutEnd } from ${JSON.stringify(join(repository, 'tests/support/case-runs.ts'))};
    const [root, id, baseUrl] = process.argv.slice(2);
    await runWithoutEnd(root, id, baseUrl, (artifactId) => console.log(artifactId));`,
      repository,
    );
    onTestFinished(() => program.remove());
    const server = await startModelServer();
    onTestFinished(() => server.close());
    server.respond(({ messages }) => {
      // A tool answer at the end means that the document was saved, so the run may close.
      // Otherwise another draft of 1000 characters is ordered, after less than 50 ms.
      if (messages.at(-1)?.role === 'tool') return '已保存。';
      const artifacts = [{ kind: 'draft', title: '法律意见', body: '应当付款。'.repeat(200) }];
      return { delayMs: random() * 50, pieces: [{ tool: 'save_result', arguments: { facts: [], artifacts } }] };
    });

    const folder = join(root, '案件');
    await mkdir(folder);
    await writeFile(join(folder, '借条.txt'), '今借到五万元。');
    const { store, files, end } = await openRuns(root, server.baseUrl);
    const { id } = await store.create({ name: '案', position: '原告', objective: '付款' });
    await store.mutate(id, (matter) => (matter.projectPath = folder));
    await files.sync(id);
    await end();

    // Grows over all rounds, so each restart checks the results of earlier rounds again.
    const kept = new Set<string>();
    for (let crash = 0; crash < crashes; crash++) {
      const child = spawn(process.execPath, [program.path, root, id, server.baseUrl], {
        stdio: ['ignore', 'pipe', 'inherit'],
      });
      onTestFinished(() => void child.kill('SIGKILL'));
      // Listened for before the kill, so the event can't be missed. `close` also waits for the end
      // of the output, so ids that were printed just before the kill are still read.
      const ended = once(child, 'close');
      const before = kept.size;
      createInterface(child.stdout).on('line', (artifactId) => kept.add(artifactId));
      // At least one new document has to be saved in this round; the kill then falls at some
      // moment within the next 600 ms.
      await vi.waitFor(() => expect(kept.size).toBeGreaterThan(before), { timeout: 30_000 });
      await new Promise((resolve) => setTimeout(resolve, random() * 600));
      child.kill('SIGKILL');
      await ended;

      const restarted = await openRuns(root, server.baseUrl);
      const { runs } = await restarted.store.get(id);
      // No run may still look active after the restart: what isn't completed has failed, with this
      // message.
      for (const run of runs.filter(({ status }) => status !== 'completed')) {
        expect(run).toMatchObject({ status: 'failed', error: '上次运行已中断，已完成的结果已保留，可重新运行。' });
      }
      const matter = await restarted.files.sync(id);
      const versions = matter.files!.flatMap((file) => file.versions.map((version) => ({ file, version })));
      for (const artifactId of kept) {
        expect(matter.artifacts.filter((artifact) => artifact.id === artifactId)).toHaveLength(1);
        // Exactly one version in the whole folder belongs to the artifact. Two would mean that it
        // was written again after the crash, none that it was lost.
        const written = versions.filter(({ version }) => version.artifactId === artifactId);
        expect(written).toHaveLength(1);
        expect(existsSync(join(folder, written[0]!.file.relativePath!))).toBe(true);
      }
      await restarted.workflow.start(id, 'draft', '再写一份');
      await vi.waitFor(
        async () => expect((await restarted.store.get(id)).runs.at(-1)).toMatchObject({ status: 'completed' }),
        { timeout: 60_000 },
      );
      await restarted.end();
    }
  },
);

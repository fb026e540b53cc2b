import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { ModelServer } from '../../tests/support/model-server.ts';
import { buildNodeScript } from '../../tests/support/node-script.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';

/** `KILLS=100 npx vitest run crash` for a long look. */
const kills = Number(process.env['KILLS'] ?? 10);
const sideBySide = 5;

/** Talks, queues and lets the agent write, without pause, and names what was acknowledged. */
const program = (helper: string) => `
import { writeSync } from 'node:fs';
import { createTestDriver, partsFor } from ${JSON.stringify(helper)};
const [root, origin] = process.argv.slice(2);
const { driver, startThread } = await createTestDriver(partsFor({ origin, baseUrl: origin + '/v1' }, 'chat'), { root });
const threads = (await driver.listSessions()).map((session) => session.sessionRef);
while (threads.length < 2) threads.push((await startThread()).ref);
await Promise.all(threads.map(async (ref) => {
  await driver.openSession(ref);
  for (let count = 0; ; count++) {
    const text = process.pid + '.' + count;
    const { completion } = await driver.beginUserMessage(ref, { text });
    writeSync(1, ref.sessionId + ' ' + text + '\\n');
    const now = new Date().toISOString();
    const { queuedMessages = [] } = await driver.openSession(ref);
    await driver.replaceQueuedMessages(ref, [...queuedMessages, { id: text + 'q', mode: count % 2 ? 'steer' : 'followUp', text: text + 'q', createdAt: now, updatedAt: now }]);
    writeSync(1, ref.sessionId + ' ' + text + 'q\\n');
    await completion;
  }
}));
`;

let server: ModelServer;
let script: Awaited<ReturnType<typeof buildNodeScript>>;
beforeAll(async () => {
  server = await startModelServer();
  server.respond((request) =>
    request.messages.at(-1)?.role === 'user'
      ? {
          pieces: [
            'I look. ',
            { wait: 3 },
            { tool: 'ls' },
            { tool: 'write', arguments: { path: 'a.md', content: 'x' } },
          ],
        }
      : { pieces: ['So ', { wait: 3 }, 'it is.'] },
  );
  script = await buildNodeScript(program(join(import.meta.dirname, 'testing/test-driver.ts')));
});
afterAll(async () => {
  await script.remove();
  await server.close();
});

test(
  'killed at any moment, nothing that was acknowledged is lost and nothing stays locked',
  { timeout: 10_000 + kills * 2000 },
  async () => {
    await Promise.all(
      Array.from({ length: sideBySide }, async () => {
        const root = mkdtempSync(join(tmpdir(), 'corvelane-crash-'));
        const acknowledged: string[] = [];
        for (let kill = 0; kill < kills / sideBySide; kill++) {
          acknowledged.push(...(await runAndKill(root, Math.random() * 120)));
          await checkThreads(root, acknowledged);
        }
        expect(acknowledged.length).toBeGreaterThan(0);
        rmSync(root, { recursive: true, force: true });
      }),
    );
  },
);

function runAndKill(root: string, afterMs: number): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [script.path, root, server.origin], { stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    let problems = '';
    child.stdout.on('data', (part: Buffer) => {
      if (!output) setTimeout(() => child.kill('SIGKILL'), afterMs);
      output += part.toString();
    });
    child.stderr.on('data', (part: Buffer) => (problems += part.toString()));
    child.once('close', (_code, signal) => {
      if (signal === 'SIGKILL') resolve(output.split('\n').slice(0, -1));
      else reject(new Error(problems));
    });
  });
}

async function checkThreads(root: string, acknowledged: readonly string[]): Promise<void> {
  const { driver } = await createTestDriver(partsFor(server, 'chat'), { root });
  const found = new Set<string>();
  for (const { sessionRef, status } of await driver.listSessions()) {
    expect(status).not.toBe('running');
    const { queuedMessages = [] } = await driver.openSession(sessionRef);
    const transcript = await driver.getTranscript(sessionRef);
    expect(transcript.filter((item) => item.kind === 'tool' && item.status === 'running')).toEqual([]);
    // A question that was cut off doesn't stand there as if it were still being answered.
    expect(transcript.at(-1)).not.toMatchObject({ kind: 'message', role: 'user' });
    const said = [
      ...transcript.flatMap((item) => (item.kind === 'message' && item.role === 'user' ? [item.text] : [])),
      ...queuedMessages.map((message) => message.text),
    ];
    expect(new Set(said).size).toBe(said.length);
    for (const text of said) found.add(`${sessionRef.sessionId} ${text}`);
  }
  expect(acknowledged.filter((line) => !found.has(line))).toEqual([]);
  await driver.close();
}

/*
 * Runs the driver in child processes, kills them with SIGKILL and opens the same folder with a new
 * driver to see what survived. The first child script prints a line as soon as a message is
 * acknowledged; `runAndKill` collects these lines and `checkThreads` looks for them in transcripts
 * and queues. One model server answers the children and the drivers in this process alike, so each
 * test sets its answers before it starts a child.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { ModelServer } from '../../tests/support/model-server.ts';
import { buildNodeScript } from '../../tests/support/node-script.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';
import type { TestDriver } from './testing/test-driver.ts';

/** `KILLS=100 npx vitest run crash` for a long look. */
const kills = Number(process.env['KILLS'] ?? 10);
/**
 * So many folders are worked on at once, and the kills are shared out among them, rounded up: 10
 * kills make 2 per folder, 12 make 3 per folder and thus 15 in all.
 */
const sideBySide = 5;

type Script = Awaited<ReturnType<typeof buildNodeScript>>;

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

/** Asks one question and says every word of the answer on a line of its own. */
const reader = (helper: string) => `
import { writeSync } from 'node:fs';
import { createTestDriver, partsFor } from ${JSON.stringify(helper)};
const [root, origin] = process.argv.slice(2);
const { driver, startThread } = await createTestDriver(partsFor({ origin, baseUrl: origin + '/v1' }, 'chat'), { root });
const { ref } = await startThread();
driver.subscribe(ref, (event) => event.type === 'assistantDelta' && writeSync(1, event.text + '\\n'));
await driver.sendUserMessage(ref, { text: 'Tell me everything' });
`;

let server: ModelServer;
let script: Script;
let readerScript: Script;
beforeAll(async () => {
  server = await startModelServer();
  // The path is written into the scripts as their import, so it has to hold wherever the built
  // script lies.
  const helper = join(import.meta.dirname, 'testing/test-driver.ts');
  [script, readerScript] = await Promise.all([buildNodeScript(program(helper)), buildNodeScript(reader(helper))]);
});
afterAll(async () => {
  await Promise.all([script.remove(), readerScript.remove()]);
  await server.close();
});

test(
  'killed at any moment, nothing that was acknowledged is lost and nothing stays locked',
  { timeout: 60_000 + kills * 10_000 },
  async () => {
    // A user's message at the end brings tool calls, a tool result brings the closing words. A
    // plain question thus takes two requests, and a kill can hit an answer, a tool or the time
    // between.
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
    await Promise.all(
      Array.from({ length: sideBySide }, async () => {
        // The folder outlives the kills of its lane, and so does the list of acknowledged lines:
        // what was acknowledged before the first kill must still be there after the second.
        const root = mkdtempSync(join(tmpdir(), 'corvelane-crash-'));
        const acknowledged: string[] = [];
        for (let kill = 0; kill < kills / sideBySide; kill++) {
          acknowledged.push(...(await runAndKill(script, root, () => pause(Math.random() * 120))));
          // This has to end, and close its driver, before the next child opens the same folder.
          await checkThreads(root, acknowledged);
        }
        // Without a single acknowledged line the comparison in `checkThreads` would pass and prove
        // nothing.
        expect(acknowledged.length).toBeGreaterThan(0);
        rmSync(root, { recursive: true, force: true });
      }),
    );
  },
);

test('of an answer that is cut off by a kill stays what could be read', { timeout: 90_000 }, async () => {
  const root = mkdtempSync(join(tmpdir(), 'corvelane-crash-'));
  // 9999 words with 5 ms behind each take about 50 seconds, longer than the 20 seconds of waiting
  // below, so the kill falls into the middle of the answer.
  server.respond(() => ({ pieces: Array.from({ length: 9999 }, (_, word) => [`${word} `, { wait: 5 }]).flat() }));
  const onlyThread = async ({ driver }: TestDriver) => {
    const [session] = await driver.listSessions();
    return session?.sessionRef ?? { workspaceId: '', sessionId: '' };
  };
  const words = await runAndKill(readerScript, root, async () => {
    // A second driver looks at the same folder while the child is still receiving its answer.
    const elsewhere = await createTestDriver(partsFor(server, 'chat'), { root });
    const path = (await elsewhere.driver.getSessionFilePath(await onlyThread(elsewhere))) ?? '';
    // `[^]` also matches line breaks. Once this holds, the words 0 to 3 have reached the file,
    // which the checks after the kill rely on.
    await vi.waitFor(() => expect(readFileSync(path, 'utf8')).toMatch(/"arriving"[^]* 3 /), 20_000);
    // While it is still being said, it is nobody else's to keep.
    expect(await elsewhere.driver.getTranscript(await onlyThread(elsewhere))).toHaveLength(1);
    await elsewhere.driver.close();
  });

  const next = await createTestDriver(partsFor(server, 'chat'), { root });
  const ref = await onlyThread(next);
  const transcript = await next.driver.getTranscript(ref);
  expect(transcript).toMatchObject([
    { role: 'user', text: 'Tell me everything' },
    { role: 'assistant', text: expect.stringMatching(/^0 1 2 3 /) },
    { kind: 'activity', label: 'Stopped' },
  ]);
  const kept = transcript[1]?.kind === 'message' ? transcript[1].text : '';
  // The reader's lines, joined, are what was said before the kill. The file may have kept less
  // than that, but nothing that wasn't said.
  expect(words.join('')).toContain(kept);
  expect((await next.driver.listSessions())[0]?.previewSnippet).toMatch(/^0 1 2 3 /);

  server.respond(() => 'That is all.');
  await next.driver.sendUserMessage(ref, { text: 'go on' });
  // The model is given the cut-off answer as it was kept, without the "Stopped" row of the
  // transcript.
  expect(server.requests.at(-1)?.messages.map((message) => message.text)).toEqual([
    'Tell me everything',
    kept,
    'go on',
  ]);
  expect((await next.driver.getTranscript(ref)).slice(0, 3)).toEqual(transcript);
  await next.end();
});

test('a command of the agent ends with the program', { timeout: 90_000 }, async () => {
  const root = mkdtempSync(join(tmpdir(), 'corvelane-crash-'));
  // The loop has no end of its own, so a log that stops growing shows that the command was ended
  // with the program.
  const command = 'echo begun >> log.txt; while sleep 0.05; do echo more >> log.txt; done';
  server.respond(() => ({ pieces: ['I begin.', { tool: 'bash', arguments: { command } }] }));
  const log = join(root, 'case/log.txt');
  mkdirSync(join(root, 'case'));
  await runAndKill(readerScript, root, () =>
    vi.waitFor(() => expect(readFileSync(log, 'utf8')).toContain('more'), 5000),
  );
  await pause(200);
  const written = readFileSync(log, 'utf8');
  // At 0.05 seconds a turn, a loop still running would add several lines in this time.
  await pause(300);
  expect(readFileSync(log, 'utf8')).toBe(written);
  rmSync(root, { recursive: true });
});

/** `moment` begins with the first word of the program and ends when it is to be killed. */
function runAndKill({ path }: Script, root: string, moment: () => Promise<void>): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [path, root, server.origin], { stdio: ['ignore', 'pipe', 'pipe'] });
    let output = '';
    let problems = '';
    child.stdout.on('data', (part: Buffer) => {
      // `output` is empty just for the first part, as it is filled below, so `moment` runs once.
      // The child is killed even if `moment` fails; the promise is rejected by then.
      if (!output)
        void moment()
          .catch(reject)
          .finally(() => child.kill('SIGKILL'));
      output += part.toString();
    });
    child.stderr.on('data', (part: Buffer) => (problems += part.toString()));
    // `close` comes after the output streams have ended, unlike `exit`, so no line is missed. A
    // child that ends in another way than by the kill is a failure, told with its error output.
    child.once('close', (_code, signal) => {
      // What stands behind the last newline is dropped: "a\nb\nc" gives a and b, as a line cut off
      // by the kill acknowledges nothing.
      if (signal === 'SIGKILL') resolve(output.split('\n').slice(0, -1));
      else reject(new Error(problems));
    });
  });
}

/**
 * Builds the same "session text" lines that the child prints, from what a new driver finds. An
 * acknowledged message may have been said or may still wait, so transcript and queue count
 * together. Messages found without an acknowledgement are no mistake: the kill may have come
 * before the line was printed.
 */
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
    // The texts hold the process id and a count. One that appears twice was sent again, or was
    // said and still left in the queue.
    expect(new Set(said).size).toBe(said.length);
    for (const text of said) found.add(`${sessionRef.sessionId} ${text}`);
  }
  // Comparing the lost lines with an empty list, rather than their number, shows them when the
  // test fails.
  expect(acknowledged.filter((line) => !found.has(line))).toEqual([]);
  await driver.close();
}

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { ModelAnswer, ModelServerRequest } from '../../tests/support/model-server.ts';
import { estimateTokens } from './agent/tokens.ts';
import { sayWhatIsMissing } from './sessions/transcript.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';

/** Conversations that outgrow their model. */

const ends: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

/**
 * Models with windows that are kept to the token: "small" reads 16,000, "large" 200,000, and "stated" says 100,000
 * and reads 8,000. An answer repeats the last words of the question, if the request still holds them.
 */
async function start() {
  const server = await startModelServer();
  const windows: Record<string, number> = { small: 16_000, large: 200_000, stated: 8000 };
  const sizeOf = (request: ModelServerRequest) =>
    estimateTokens(request.system + request.tools.join()) +
    request.messages.reduce((sum, { text, images }) => sum + estimateTokens(text) + images * 1000, 0);
  let answer = (request: ModelServerRequest): ModelAnswer => {
    const asked = request.messages.findLast((message) => message.role === 'user');
    return `${asked?.images} pictures. ${asked?.text.slice(-40)}`;
  };
  let minutes: ((request: { text: string }) => ModelAnswer) | undefined;
  server.respond((request) => {
    const size = sizeOf(request);
    const limit = windows[request.model] ?? 0;
    const answerRoom = Number(request.body['max_tokens'] ?? 0);
    if (size + answerRoom > limit)
      return { status: 400, error: `This model's maximum context length is ${limit} tokens.` };
    const { text = '' } = request.messages[0] ?? {};
    if (request.tools.length === 0 && minutes) return minutes({ text });
    if (request.tools.length === 0) return `Minutes: ${/Clause 7[^.]*\./.exec(request.messages[0]?.text ?? '')?.[0]}`;
    const given = answer(request);
    return {
      ...(typeof given === 'string' ? { pieces: [given] } : {}),
      usage: { input: size, output: 20 },
      ...(typeof given === 'string' ? {} : given),
    };
  });
  const sourceInfo = { source: 'user', scope: 'user', origin: 'top-level' } as const;
  const prompts = [{ name: 'review', filePath: '/review.md', text: 'Name the weakest clause first. $@', sourceInfo }];
  const parts = partsFor(server, 'chat', { prompts });
  const model = (id: string, contextWindow: number) => ({ id, input: ['text', 'image'] as const, contextWindow });
  const test = await createTestDriver(parts, {
    beforePrompt: async (session) => {
      const models = [model('small', 16_000), model('large', 200_000), model('stated', 100_000)];
      session.registerProvider('office', { baseUrl: server.baseUrl, apiKey: 'key', api: 'openai-chat', models });
      await session.setModel({ provider: 'office', modelId: chosen });
    },
  });
  let chosen = 'small';
  mkdirSync(test.folder, { recursive: true });
  ends.push(test.end, server.close);
  const { ref, events } = await test.startThread();
  return {
    ...test,
    server,
    events,
    answerWith: (next: typeof answer) => void (answer = next),
    minutesWith: (next: typeof minutes) => void (minutes = next),
    choose: (id: string) => (chosen = id),
    /** The answer, or why there is none. */
    ask: async (text: string, pictures = 0): Promise<string> => {
      const attachments = Array.from({ length: pictures }, (_, at) => ({
        kind: 'image' as const,
        mimeType: 'image/png',
        data: Buffer.from(`photo ${at}`).toString('base64'),
        name: `photo ${at}.png`,
      }));
      try {
        await test.driver.sendUserMessage(ref, { text, attachments });
      } catch (error) {
        return (error as Error).message;
      }
      const last = (await test.driver.getTranscript(ref)).at(-1);
      return last?.kind === 'message' && last.role === 'assistant' ? last.text : 'nothing';
    },
  };
}

/** Some 40 pages. */
const contract = Array.from(
  { length: 900 },
  (_, index) =>
    `Clause ${index + 1}: The tenant shall pay the rent on day ${(index % 28) + 1} of each month, and keep the roof in repair.`,
).join('\n');

test('whatever is pasted and however small the model: an answer rests on what was asked last, or says why not', async () => {
  const { server, ask, choose } = await start();
  const tooLong = expect.stringContaining('Your last message is too long for the model "small"') as string;
  expect(await ask(`${contract}\nWho repairs the roof?`)).toEqual(tooLong);
  expect(server.requests).toHaveLength(0);
  expect(await ask('What do these photos show?', 8)).toMatch(
    /^8 pictures\. .*photo 7\.png\n\nWhat do these photos show\?$/,
  );
  const long = `${'The landlord says the roof was sound in May. '.repeat(180)}Who is right about June?`;
  expect(await ask(long)).toMatch(/Who is right about June\?$/);
  choose('large');
  expect(await ask('/review of the roof')).toMatch(/clause first\. of the roof$/);
  expect(await ask(`${contract}\nAnd who pays on day 7?`)).toMatch(/And who pays on day 7\?$/);
  choose('small');
  expect(await ask('And the deposit?')).toBe('0 pictures. And the deposit?');
  choose('stated');
  expect(await ask('And the notice period?')).toBe('0 pictures. And the notice period?');
  // The minutes were written from all of it: the contract to its end, and what a command stood for.
  const minutes = server.requests.filter((request) => request.tools.length === 0);
  for (const part of ['Clause 1:', 'Clause 450:', 'Clause 900:', 'Name the weakest clause first.'])
    expect(minutes.some((request) => request.messages[0]?.text.includes(part))).toBe(true);
});

test('a server that reads less than the first question needs is told as such', async () => {
  const { server, ask, choose, answerWith } = await start();
  choose('large');
  answerWith(() => ({ status: 400, error: "This model's maximum context length is 8192 tokens." }));
  expect(await ask('Who pays?')).toMatch(/reads too little at once for this work.*raise its context length/);
  expect(server.requests).toHaveLength(1);
});

test('minutes that were cut off are written again, shorter, and never taken for whole ones', async () => {
  const { server, ask, minutesWith } = await start();
  const long = `${'The landlord says the roof was sound in May. '.repeat(350)}Who is right?`;
  minutesWith(({ text }) => (/in 1000 words/.test(text) ? { pieces: ['## Task: find'], stop: 'length' } : 'Whole.'));
  for (const question of [long, long, long, long, 'And now?'])
    expect(await ask(question)).toContain(question.slice(-12));
  expect(server.requests.at(-1)?.messages[0]?.text).toMatch(/\n\nWhole\.\n/);
  minutesWith(() => ({ pieces: ['## Task: find'], stop: 'length' }));
  const answers: string[] = [];
  for (let count = 0; count < 4; count++) answers.push(await ask(long));
  expect(answers.at(-1)).toMatch(/^The model "small" reached its length limit/);
});

test('what the lawyer forbade outlives minutes that the model refuses to write, each time anew', async () => {
  const { server, ask, minutesWith } = await start();
  minutesWith(() => "I'm sorry, but I can't help with that.");
  await ask('Never mention the settlement offer to them.');
  const isMinutes = (request: ModelServerRequest) => request.tools.length === 0;
  for (let note = 1; server.requests.filter(isMinutes).length < 3; note++)
    await ask(`Note ${note}: ${'The landlord says the roof was sound in May. '.repeat(100)}`);
  await ask('Draft the letter to them.');
  const { messages = [] } = server.requests.at(-1) ?? {};
  expect(messages[0]?.text.split('Never mention the settlement offer to them.')).toHaveLength(2);
  expect(messages.at(-1)?.text).toBe('Draft the letter to them.');
});

test('a model that reads more than it is said to is not refused for it', async () => {
  const { server, ask, answerWith } = await start();
  answerWith(({ messages }) => ({ pieces: [`Answer ${messages.length}`], usage: { input: 30_000, output: 10 } }));
  for (const length of [1, 3, 5]) expect(await ask('And then?')).toBe(`Answer ${length}`);
  expect(server.requests).toHaveLength(3);
});

test('a question outlives the work on it, however much is read for its answer', async () => {
  const { server, folder, ask, answerWith } = await start();
  for (let lease = 1; lease <= 12; lease++)
    writeFileSync(
      join(folder, `lease ${lease}.txt`),
      `Lease ${lease}. ${'The rent is due on the first.\n'.repeat(125)}Schedule ${lease} changes that.`,
    );
  let read = 0;
  answerWith(({ messages }) => {
    expect(messages.map((message) => message.text).join()).toContain(
      'Which of the 12 leases ends first? Only the number.',
    );
    if (read > 0) expect(messages.at(-1)?.text).toContain(`Lease ${read}.`);
    expect(messages.filter((message) => message.text.startsWith('The conversation so far')).length).toBeLessThan(2);
    return ++read > 12 ? 'The third.' : { pieces: [{ tool: 'read', arguments: { path: `lease ${read}.txt` } }] };
  });
  expect(await ask('Which of the 12 leases ends first? Only the number.')).toBe('The third.');
  const minutes = server.requests.filter((request) => request.tools.length === 0);
  expect(minutes.length).toBeLessThan(12);
  expect(minutes[0]!.messages[0]!.text).toContain('Schedule 1 changes that.');
});

test('a program that ended between the minutes and the answer says that the question is open', () => {
  const message = (id: string, role: 'user' | 'compactionSummary') =>
    ({ kind: 'message', id, role, text: id, createdAt: '' }) as const;
  const items = [message('Who pays?', 'user'), message('Minutes', 'compactionSummary')];
  expect(sayWhatIsMissing(items).at(-1)).toMatchObject({ kind: 'activity', tone: 'error' });
});

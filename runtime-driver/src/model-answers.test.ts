import { mkdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import { extension, startDriver } from './testing/start-driver.ts';
import { story } from './testing/story.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';
import type { ExtensionFactory, RunFailure } from './types.ts';

/** What models and their services do instead of answering as they should. */

test("pictures for a model that can't see them: both it and the user are told", async () => {
  const { driver, server, startThread } = await startDriver({
    beforePrompt: async (session) => {
      const models = [{ id: 'blind', input: ['text' as const] }];
      session.registerProvider('office', { baseUrl: server.baseUrl, apiKey: 'key', api: 'openai-chat', models });
      await session.setModel({ provider: 'office', modelId: 'blind' });
    },
  });
  const { ref, events } = await startThread();
  const attachments = [{ kind: 'image' as const, data: 'iVBORw==', mimeType: 'image/png' }];
  await driver.sendUserMessage(ref, { text: 'What is this?', attachments });
  await driver.sendUserMessage(ref, { text: 'And now?' });
  expect(server.requests[0]?.messages.at(-1)).toMatchObject({ images: 0, text: expect.stringContaining("can't see") });
  const notices = story(events).filter((line) => line.startsWith('notice'));
  expect(notices).toEqual(['notice The model "blind" can\'t see pictures. Choose one that can.']);
});

test('a model of which nobody knows whether it sees gets the picture; when it refuses, the conversation can go on', async () => {
  const { driver, server, startThread } = await startDriver({
    beforePrompt: async (session) => {
      const models = [{ id: 'unknown' }];
      session.registerProvider('office', { baseUrl: server.baseUrl, apiKey: 'key', api: 'openai-chat', models });
      await session.setModel({ provider: 'office', modelId: 'unknown' });
    },
  });
  server.script({ status: 400, error: 'unknown variant `image_url`, expected `text` at line 1 column 99' });
  const { ref } = await startThread();
  const attachments = [{ kind: 'image' as const, data: 'iVBORw==', mimeType: 'image/png' }];
  const asking = driver.sendUserMessage(ref, { text: 'What is this?', attachments });
  await expect(asking).rejects.toThrow('The model "unknown" can\'t see pictures. Choose one that can.');
  await driver.sendUserMessage(ref, { text: 'And now?' });
  expect(server.requests.map(({ messages }) => messages.reduce((sum, { images }) => sum + images, 0))).toEqual([1, 0]);
});

test('a conversation stays with the service that it began with, whatever is connected when that one stops', async () => {
  const [near, far] = [await startModelServer(), await startModelServer()];
  const parts = partsFor(near, 'chat');
  const elsewhere = partsFor(far, 'chat');
  let isNearRunning = true;
  const { models } = parts;
  parts.models = {
    ...models,
    defaults: () => ({}),
    resolve: (selection, scope) => (selection || isNearRunning ? models : elsewhere.models).resolve(selection, scope),
  };
  const { driver, startThread, end } = await createTestDriver(parts);
  onTestFinished(async () => {
    await end();
    await Promise.all([near.close(), far.close()]);
  });
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'What does the client say?' });
  isNearRunning = false;
  await driver.sendUserMessage(ref, { text: 'And the witness?' });
  expect([near.requests.length, far.requests.length]).toEqual([2, 0]);
});

test('a provider that stumbles, and one that refuses', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script({ pieces: ['Half an ans'], breakOff: true }, 'A whole answer.');
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'One' });
  const lines = story(events);
  expect(lines.filter((line) => line.startsWith('notice')).length).toBe(1);
  // What there was stays in sight until something better is there.
  expect(lines.slice(0, 2)).toEqual(['sessionUpdated running', 'text Half an ans']);
  expect(lines.slice(-2)).toEqual(['assistantReplaced', 'runCompleted idle']);
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({ text: 'A whole answer.' });
  server.script({ status: 429, headers: { 'retry-after': '7200' } }, { status: 401, error: 'Wrong key' });
  await expect(driver.sendUserMessage(ref, { text: 'Later' })).rejects.toThrow('Try again in 2 hours.');
  await expect(driver.sendUserMessage(ref, { text: 'Two' })).rejects.toThrow("doesn't accept the sign-in");
  const { message: reason, help } = (events.at(-1) as { error: RunFailure }).error;
  expect([reason, help]).toEqual([expect.stringContaining("doesn't accept the sign-in"), 'providers']);
  expect((await driver.listSessions())[0]?.status).toBe('failed');
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({
    kind: 'activity',
    label: reason,
    tone: 'error',
    help,
  });
});

test('of an answer that breaks off again and again the longest text stays, marked as incomplete', async () => {
  const { driver, server, startThread } = await startDriver();
  const busy = { status: 429, headers: { 'retry-after': '7200' } };
  server.script(
    { pieces: ['The notice is valid, because'], breakOff: true },
    { pieces: ['The'], breakOff: true },
    busy,
  );
  const { ref, events } = await startThread();
  const failure = /^The answer above is incomplete: .*Try again in 2 hours\.$/;
  await expect(driver.sendUserMessage(ref, { text: 'Is it valid?' })).rejects.toThrow(failure);
  expect((await driver.getTranscript(ref)).slice(-2)).toMatchObject([
    { role: 'assistant', text: 'The notice is valid, because' },
    { kind: 'activity', tone: 'error', label: expect.stringMatching(failure) },
  ]);
  const replaced = events.flatMap((event) => (event.type === 'assistantReplaced' ? [event.text] : []));
  expect(replaced.at(-1)).toBe('The notice is valid, because');
});

test.each(['chat', 'messages', 'responses'] as const)(
  'an answer that the service stops is no whole one, in the %s form',
  async (form) => {
    const { driver, server, startThread } = await startDriver({ form });
    server.script({ pieces: ['The accused is said to have'], stop: 'filter' });
    const { ref, events } = await startThread();
    const stopped = /^The model service stopped this answer because of its rules on content, so it is not complete/;
    await expect(driver.sendUserMessage(ref, { text: 'What is he accused of?' })).rejects.toThrow(stopped);
    expect(story(events).slice(-2)).toEqual(['text The accused is said to have', expect.stringMatching(/^failed/)]);
    expect((await driver.getTranscript(ref)).slice(-2)).toMatchObject([
      { role: 'assistant', text: 'The accused is said to have' },
      { kind: 'activity', tone: 'error', label: expect.stringMatching(stopped) },
    ]);
  },
);

test.each(['chat', 'messages', 'responses'] as const)(
  'a document longer than one answer may be is written in parts, or given up, in the %s form',
  async (form) => {
    const { driver, folder, server, startThread } = await startDriver({ form });
    const write = (text: string) => ({ tool: 'write', arguments: `{"path":"claim.md","content":"${text}` });
    server.script({ pieces: [write('We claim')], stop: 'length' }, { pieces: [write('We"}')] }, 'Half of it.');
    const { ref } = await startThread();
    await driver.sendUserMessage(ref, { text: 'Write the claim' });
    expect(server.requests[1]?.messages.at(-1)?.text).toMatch(/^This call was longer than one answer.*Do it in parts/);
    expect(readFileSync(join(folder, 'claim.md'), 'utf8')).toBe('We');
    let words = 0;
    server.respond(() => ({ pieces: [write('We claim '.repeat(++words))], stop: 'length' }));
    const before = server.requests.length;
    await expect(driver.sendUserMessage(ref, { text: 'All of it' })).rejects.toThrow(
      'the same mistake 4 times in a row',
    );
    expect(server.requests.length - before).toBe(4);
  },
);

test('an answer that may pass for a whole one has a remark, also when the conversation is opened again', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script(
    { pieces: ['Dear Ms Pryce, we'], stop: 'length' },
    { pieces: ['I look at the files.', { tool: 'ls' }] },
    { pieces: [] },
  );
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Write to her' });
  await driver.sendUserMessage(ref, { text: 'Who pays?' });
  const told = story(events).filter((line) => line.startsWith('notice'));
  const kept = (await driver.getTranscript(ref)).flatMap((item) => (item.kind === 'activity' ? [item.label] : []));
  expect(kept).toEqual([expect.stringContaining('length limit'), expect.stringContaining('without a word')]);
  expect(told).toEqual(kept.map((label) => `notice ${label}`));
});

test('thoughts that a server leaves in the answer are not part of it', async () => {
  const { driver, server, startThread } = await startDriver();
  const { ref, events } = await startThread();
  server.script(
    { pieces: ['\n<thi', 'nk>Rent? ', 'Or </', 'think>\n\nIt is ', '500.'] },
    // The first mark belongs to what some servers put before the answer.
    { pieces: ['So, deposit.', '</think>', 'It is 900.'] },
    '<th> is the mark of a heading.',
    { pieces: ['[THI', 'NK]Hm.[/THINK]', 'In May.'] },
  );
  for (const text of ['Rent?', 'Deposit?', 'And <th>?', 'When?']) await driver.sendUserMessage(ref, { text });
  const told = story(events).filter((line) => !line.startsWith('session') && !line.startsWith('run'));
  expect(told).toEqual([
    'text It is 500.',
    'text So, deposit.</think>It is 900.',
    'assistantReplaced',
    'text <th> is the mark of a heading.',
    'text In May.',
  ]);
  const answers = (await driver.getTranscript(ref)).flatMap((item) =>
    item.kind === 'message' && item.role === 'assistant' ? [item.text] : [],
  );
  expect(answers).toEqual(['It is 500.', 'It is 900.', '<th> is the mark of a heading.', 'In May.']);
});

test('a careless model: no arguments, broken ones, unknown tools, the same call id in every answer', async () => {
  const { driver, server, startThread } = await startDriver();
  const call = (tool: string, args: string) => ({ tool, arguments: args, id: 'call_0' });
  server.script(
    { pieces: [call('ls', '')] },
    { pieces: [call('read', '{"path": "a')] },
    { pieces: [call('search', '{}')] },
    { pieces: [call('multi_tool_use.parallel', `{"uses":${'['.repeat(9000)}${']'.repeat(9000)}}`)] },
    { pieces: [{ reasoning: 'Nothing to say.' }] },
  );
  const { ref, events } = await startThread();
  await expect(driver.sendUserMessage(ref, { text: 'Go' })).rejects.toThrow('The model gave an empty answer');
  expect(
    server.requests.at(-1)?.messages.flatMap((message) => (message.role === 'tool' ? [message.text] : [])),
  ).toEqual([
    '[The folder is empty.]',
    'The arguments of read are no valid JSON. Send the call again.',
    expect.stringMatching(/^There is no tool "search"\. These can be used now: read, bash,/),
    expect.stringMatching(/^There is no tool "multi_tool_use/),
  ]);
  const ids = events.flatMap((event) => (event.type === 'toolStarted' ? [event.callId] : []));
  expect(ids).toEqual(['call_0', 'call_0_2', 'call_0_3', 'call_0_4']);
  expect((await driver.getTranscript(ref)).filter((item) => item.kind === 'tool').map((item) => item.callId)).toEqual(
    ids,
  );
  // Services refuse messages without words or calls, names that no tool can have and half characters, and with them
  // every later question.
  await driver.sendUserMessage(ref, { text: 'Go on\ud83d' });
  const sent = server.requests.at(-1)?.messages ?? [];
  expect(sent.filter(({ text, calls }) => !text && calls.length === 0)).toEqual([]);
  expect(sent.flatMap(({ calls }) => calls)).toEqual(['ls', 'read', 'search', 'multi_tool_use_parallel']);
  expect(sent.map(({ text }) => text)).toContain('Go on');
});

test('a model that does the same for ever is stopped', async () => {
  const { driver, server, startThread } = await startDriver();
  server.respond(() => ({ pieces: [{ tool: 'ls', arguments: {} }] }));
  const { ref } = await startThread();
  await expect(driver.sendUserMessage(ref, { text: 'Go' })).rejects.toThrow('did the same 25 times in a row');
});

test('signed thoughts that a reseller hands on go back to it with the result of the call', async () => {
  const bodies: { messages: Record<string, unknown>[] }[] = [];
  const events = (...choices: object[]) =>
    choices.map((choice) => `data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`).join('');
  const thought = (piece: object) => ({
    delta: { reasoning_details: [{ type: 'reasoning.text', index: 0, ...piece }] },
  });
  const reseller = createServer((incoming, response) => {
    const parts: Buffer[] = [];
    incoming.on('data', (part: Buffer) => parts.push(part));
    incoming.on('end', () => {
      const isFirst = bodies.push(JSON.parse(Buffer.concat(parts).toString()) as (typeof bodies)[0]) === 1;
      const call = { index: 0, id: 'c1', type: 'function', function: { name: 'ls', arguments: '{}' } };
      response
        .writeHead(200, { 'content-type': 'text/event-stream' })
        .end(
          isFirst
            ? events(
                thought({ text: 'Look ' }),
                thought({ text: 'first.' }),
                thought({ signature: 'signed' }),
                { delta: { tool_calls: [call] } },
                { delta: {}, finish_reason: 'tool_calls' },
              )
            : events({ delta: { content: 'Empty.' }, finish_reason: 'stop' }),
        );
    });
  });
  await new Promise<void>((resolve) => reseller.listen(0, '127.0.0.1', resolve));
  onTestFinished(async () => void reseller.close());
  const origin = `http://127.0.0.1:${(reseller.address() as AddressInfo).port}`;
  const test = await createTestDriver(partsFor({ origin, baseUrl: `${origin}/v1` }, 'chat'));
  mkdirSync(test.folder, { recursive: true });
  onTestFinished(test.end);
  const { ref } = await test.startThread();
  await test.driver.sendUserMessage(ref, { text: 'What is there?' });
  expect(bodies[1]?.messages.find((message) => message['role'] === 'assistant')).toMatchObject({
    tool_calls: [{ id: 'c1' }],
    reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Look first.', signature: 'signed' }],
  });
});

test('a result larger than the window is given in part, and costs no earlier message', async () => {
  const big: ExtensionFactory = (api) => {
    const text = `Judgment. ${'判决'.repeat(500_000)} The end.`;
    api.registerTool({
      name: 'big',
      label: 'Big',
      description: 'Much.',
      parameters: { type: 'object' },
      execute: async () => ({ content: [{ type: 'text', text }] }),
    });
  };
  const { driver, server, startThread } = await startDriver({
    window: 20_000,
    resources: { extensions: [extension(big)] },
  });
  server.script({ pieces: [{ tool: 'big' }] });
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Read it' });
  const [question, , result] = server.requests[1]?.messages ?? [];
  expect(question?.text).toBe('Read it');
  expect(result?.text).toMatch(/^Judgment\. 判决[\s\S]+characters are left out here[\s\S]+判决 The end\.$/);
  expect(result?.text.length).toBeLessThan(11_000);
});

test('thoughts that a service forgets after each answer take no room of the conversation', async () => {
  const { driver, server, startThread } = await startDriver({ window: 8000 });
  server.respond(() => ({
    pieces: [{ reasoning: 'thought '.repeat(1500) }, 'Yes.'],
    usage: { input: 1000, output: 1600 },
  }));
  const { ref, events } = await startThread();
  for (let question = 0; question < 7; question++) await driver.sendUserMessage(ref, { text: 'Is it valid?' });
  expect(story(events).filter((line) => line.startsWith('notice'))).toEqual([]);
});

test.each([
  ['', 3500, 300],
  [', also where the service counts only what is new to it', 5, 500],
])('a long conversation is summed up before it fills the window%s', async (_where, input, words) => {
  const { driver, server, startThread } = await startDriver({ window: 4000 });
  server.sideAnswer = 'The lease began in 2019 (lease.txt).';
  server.respond((request) =>
    request.tools.length === 0 ? server.sideAnswer : { pieces: ['ok '.repeat(200)], usage: { input, output: 100 } },
  );
  const { ref, events } = await startThread();
  for (const text of ['First question', 'Second question', 'Third question'])
    await driver.sendUserMessage(ref, { text: `${text} ${'word '.repeat(words)}` });
  expect(story(events).some((line) => line.startsWith('notice Summing up'))).toBe(true);
  const last = server.requests.at(-1)?.messages ?? [];
  expect(last[0]?.text).toContain('The lease began in 2019');
  expect(
    last
      .slice(1)
      .map((message) => message.text)
      .join(),
  ).not.toContain('First question');
  // The lawyer still reads everything.
  const transcript = await driver.getTranscript(ref);
  expect(transcript.filter((item) => item.kind === 'message' && item.text.startsWith('First question'))).toHaveLength(
    1,
  );
  expect(transcript.some((item) => item.kind === 'message' && item.role === 'compactionSummary')).toBe(true);
});

test('where minutes are refused, questions are answered for as long as there is room', async () => {
  const { driver, server, startThread } = await startDriver({ window: 20_000 });
  server.sideAnswer = { stop: 'filter' };
  let input = 10_000;
  server.respond(({ tools }) =>
    tools.length === 0 ? server.sideAnswer : { pieces: ['He struck him. '.repeat(700)], usage: { input, output: 100 } },
  );
  const minutes = () => server.requests.filter(({ tools }) => tools.length === 0).length;
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'First' });
  await driver.sendUserMessage(ref, { text: 'Second' });
  input = 17_000;
  await driver.sendUserMessage(ref, { text: 'Third' });
  expect(minutes()).toBe(0);
  input = 19_000;
  await driver.sendUserMessage(ref, { text: 'Fourth' });
  expect(minutes()).toBe(1);
  await expect(driver.sendUserMessage(ref, { text: 'Fifth' })).rejects.toThrow(
    /because of its rules.*choose another model to go on/,
  );
});

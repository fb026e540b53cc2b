import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { ModelServer } from '../../tests/support/model-server.ts';
import type { SessionResources } from './internal.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';
import type { TestDriver, WireForm } from './testing/test-driver.ts';
import { queued, story, until } from './testing/story.ts';
import type { ExtensionFactory } from './types.ts';

const ends: (() => Promise<void>)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

type Options = Parameters<typeof createTestDriver>[1] & {
  form?: WireForm;
  resources?: Partial<SessionResources>;
  window?: number;
};

async function start({ form = 'chat', resources = {}, window, ...options }: Options = {}): Promise<
  TestDriver & { server: ModelServer }
> {
  const server = await startModelServer();
  const test = await createTestDriver(partsFor(server, form, resources, window), options);
  mkdirSync(test.folder, { recursive: true });
  ends.push(test.end, server.close);
  return { ...test, server };
}

test.each(['chat', 'messages', 'responses'] as const)('a question that needs tools, in the %s form', async (form) => {
  const { driver, folder, server, startThread } = await start({ form });
  writeFileSync(join(folder, 'lease.txt'), 'Rent: 500 EUR');
  server.script(
    {
      pieces: [
        { reasoning: 'Hm.' },
        'Let me ',
        'look.',
        { tool: 'read', arguments: { path: 'lease.txt' } },
        { tool: 'write', arguments: { path: 'note.md', content: 'Rent 500\n' } },
      ],
    },
    { pieces: ['It is ', '500 EUR.'] },
  );
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'What is the rent?' });
  // Whoever waits for the start finds the run in the events and in the list already.
  expect(story(events)).toEqual(['sessionUpdated running']);
  expect((await driver.listSessions())[0]?.status).toBe('running');
  await completion;
  expect(story(events)).toEqual([
    'sessionUpdated running',
    'text Let me look.',
    'start read',
    'end true',
    'start write',
    'end true',
    'text It is 500 EUR.',
    'runCompleted idle',
  ]);
  expect(readFileSync(join(folder, 'note.md'), 'utf8')).toBe('Rent 500\n');
  expect(server.requests[1]?.messages).toMatchObject([
    { role: 'user', text: 'What is the rent?' },
    { role: 'assistant', text: 'Let me look.', calls: ['read', 'write'] },
    { role: 'tool', text: 'Rent: 500 EUR' },
    { role: 'tool', text: 'Wrote note.md (1 line).' },
  ]);
  const transcript = await driver.getTranscript(ref);
  expect(
    transcript.map((item) =>
      item.kind === 'tool' ? [item.toolName, item.status] : item.kind === 'message' ? [item.role, item.text] : item,
    ),
  ).toEqual([
    ['user', 'What is the rent?'],
    ['assistant', 'Let me look.'],
    ['read', 'success'],
    ['write', 'success'],
    ['assistant', 'It is 500 EUR.'],
  ]);
  expect(await driver.getTranscript(ref)).toEqual(transcript);
});

test.each(['chat', 'messages', 'responses'] as const)('stopping in mid-answer, in the %s form', async (form) => {
  const { driver, server, startThread } = await start({ form });
  server.script({ pieces: ['Once '], endless: 'more ' }, 'Yes.');
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'Tell me everything' });
  await until(() => events.length > 4);
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({
    role: 'assistant',
    text: expect.stringMatching(/^Once more/),
  });
  const before = performance.now();
  await driver.cancelCurrentRun(ref);
  expect(performance.now() - before).toBeLessThan(500);
  await completion;
  expect(story(events).at(-1)).toBe('runCompleted idle');
  await until(() => server.openAnswers() === 0);
  // What was said stays, and the conversation goes on from there.
  await driver.sendUserMessage(ref, { text: 'Go on?' });
  expect(server.requests[1]?.messages.map((message) => message.role)).toEqual(['user', 'assistant', 'user']);
  expect(server.requests[1]?.messages[1]?.text).toMatch(/^Once more/);
});

test('stopping a tool that does not listen', async () => {
  const deaf: ExtensionFactory = (api) => {
    api.registerTool({
      name: 'deaf',
      label: 'Deaf',
      description: 'Never ends.',
      parameters: { type: 'object' },
      execute: () => new Promise(() => {}),
    });
  };
  const { driver, server, startThread } = await start({ resources: { extensions: [extension(deaf)] } });
  server.script({ pieces: [{ tool: 'deaf' }, { tool: 'bash', arguments: { command: 'touch never' } }] }, 'Fine.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'Go' });
  await until(() => story(events).includes('start deaf'));
  const before = performance.now();
  await driver.cancelCurrentRun(ref);
  expect(performance.now() - before).toBeLessThan(500);
  await driver.sendUserMessage(ref, { text: 'And now?' });
  // Every call has its result, or providers refuse the conversation from here on.
  expect(server.requests[1]?.messages.map((message) => message.text)).toEqual([
    'Go',
    '',
    'Aborted by the user.',
    'Aborted by the user.',
    'And now?',
  ]);
});

test('messages typed while the agent works', async () => {
  const { driver, server, startThread } = await start();
  server.script(
    { pieces: ['Working.', { wait: 60 }, { tool: 'ls' }] },
    'Shorter then.',
    'And the second.',
    'Last one.',
  );
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'Draft it' });
  await driver.replaceQueuedMessages(ref, [queued('later'), queued('shorter', 'steer'), queued('last')]);
  await completion;
  await until(() => story(events).filter((line) => line === 'runCompleted idle').length === 1);
  expect(story(events)).toEqual([
    'sessionUpdated running',
    'sessionUpdated running +later +shorter +last',
    'text Working.',
    'start ls',
    'end true',
    'queued id-shorter shorter',
    'sessionUpdated running +later +last',
    'text Shorter then.',
    'runCompleted idle +later +last',
    'queued id-later later',
    'sessionUpdated running +last',
    'text And the second.',
    'runCompleted idle +last',
    'queued id-last last',
    'sessionUpdated running',
    'text Last one.',
    'runCompleted idle',
  ]);
  const runs = new Set(events.flatMap((event) => (event.type === 'runCompleted' ? [event.runId] : [])));
  expect(runs.size).toBe(3);
  // The time that a message waited is no part of the work on it, neither live nor after a restart.
  const told = events.flatMap((event) => (event.type === 'queuedMessageStarted' ? [event.message] : []));
  const kept = new Map((await driver.getTranscript(ref)).map((item) => ['id' in item ? item.id : '', item.createdAt]));
  expect(told.map(({ createdAt }) => createdAt)).toEqual(told.map(({ id }) => kept.get(id)));
});

test("pictures for a model that can't see them: both it and the user are told", async () => {
  const { driver, server, startThread } = await start({
    beforePrompt: async (session) => {
      const models = [{ id: 'blind' }];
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

test('a stopped run leaves the queue to the user, and a message handed over too late still goes out', async () => {
  const { driver, server, startThread } = await start();
  server.script({ endless: 'x ' }, 'Direct.', 'Queued.', 'Late.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'One' });
  await driver.replaceQueuedMessages(ref, [queued('two')]);
  await until(() => events.length > 3);
  await driver.cancelCurrentRun(ref);
  expect(story(events).at(-1)).toBe('runCompleted idle +two');
  await driver.sendUserMessage(ref, { text: 'Three' });
  await until(() => story(events).at(-1) === 'runCompleted idle');
  expect(server.requests.map((request) => request.messages.at(-1)?.text)).toEqual(['One', 'Three', 'two']);
  await driver.replaceQueuedMessages(ref, [queued('four')]);
  await until(() => server.requests.length === 4 && story(events).at(-1) === 'runCompleted idle');
});

test('what was said to a run that was stopped waits in the queue, and goes with no later message', async () => {
  const { driver, server, startThread } = await start();
  server.script({ endless: 'x ' }, 'Yes.', 'No.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'One' });
  await driver.replaceQueuedMessages(ref, [queued('shorter', 'steer')]);
  await until(() => events.length > 3);
  await driver.cancelCurrentRun(ref);
  const { queuedMessages = [] } = await driver.openSession(ref);
  expect(queuedMessages).toMatchObject([{ text: 'shorter', mode: 'followUp' }]);
  const { completion } = await driver.beginUserMessage(ref, { text: 'Two' });
  await driver.replaceQueuedMessages(ref, []);
  await completion;
  expect(server.requests.at(-1)?.messages.filter(({ role }) => role === 'user')).toMatchObject([
    { text: 'One' },
    { text: 'Two' },
  ]);
});

test('a provider that stumbles, and one that refuses', async () => {
  const { driver, server, startThread } = await start();
  server.script({ pieces: ['Half an ans'], breakOff: true }, 'A whole answer.');
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'One' });
  const lines = story(events);
  expect(lines.filter((line) => line.startsWith('notice')).length).toBe(1);
  expect(lines.slice(0, 3)).toEqual(['sessionUpdated running', 'text Half an ans', 'assistantReplaced']);
  expect(lines.slice(-2)).toEqual(['text A whole answer.', 'runCompleted idle']);
  server.script({ status: 429, headers: { 'retry-after': '7200' } }, { status: 401, error: 'Wrong key' });
  await expect(driver.sendUserMessage(ref, { text: 'Later' })).rejects.toThrow('Try again in 2 hours.');
  await expect(driver.sendUserMessage(ref, { text: 'Two' })).rejects.toThrow("doesn't accept the sign-in");
  const reason = (events.at(-1) as { error?: { message: string } }).error?.message;
  expect(reason).toContain("doesn't accept the sign-in");
  expect((await driver.listSessions())[0]?.status).toBe('failed');
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({
    kind: 'activity',
    label: reason,
    tone: 'error',
  });
});

test.each(['chat', 'messages', 'responses'] as const)(
  'an answer that the service stops is no whole one, in the %s form',
  async (form) => {
    const { driver, server, startThread } = await start({ form });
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
    const { driver, folder, server, startThread } = await start({ form });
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

test('a long conversation is summed up before it fills the window', async () => {
  const { driver, server, startThread } = await start({ window: 4000 });
  server.sideAnswer = 'The lease began in 2019 (lease.txt).';
  server.respond((request) =>
    request.tools.length === 0
      ? server.sideAnswer
      : { pieces: ['ok '.repeat(200)], usage: { input: 3500, output: 100 } },
  );
  const { ref, events } = await startThread();
  for (const text of ['First question', 'Second question', 'Third question'])
    await driver.sendUserMessage(ref, { text: `${text} ${'word '.repeat(300)}` });
  expect(story(events).some((line) => line.startsWith('notice Summing up'))).toBe(true);
  const last = server.requests.at(-1)?.messages ?? [];
  expect(last[0]?.text).toContain('The lease began in 2019');
  expect(last.map((message) => message.text).join()).not.toContain('First question');
  // The lawyer still reads everything.
  const transcript = await driver.getTranscript(ref);
  expect(transcript.filter((item) => item.kind === 'message' && item.text.startsWith('First question'))).toHaveLength(
    1,
  );
  expect(transcript.some((item) => item.kind === 'message' && item.role === 'compactionSummary')).toBe(true);
});

test('thoughts that a server leaves in the answer are not part of it', async () => {
  const { driver, server, startThread } = await start();
  const { ref, events } = await startThread();
  server.script(
    { pieces: ['\n<thi', 'nk>Rent? ', 'Or </', 'think>\n\nIt is ', '500.'] },
    // The first mark belongs to what some servers put before the answer.
    { pieces: ['So, deposit.', '</think>', 'It is 900.'] },
    '<th> is the mark of a heading.',
  );
  for (const text of ['Rent?', 'Deposit?', 'And <th>?']) await driver.sendUserMessage(ref, { text });
  const told = story(events).filter((line) => !line.startsWith('session') && !line.startsWith('run'));
  expect(told).toEqual([
    'text It is 500.',
    'text So, deposit.</think>It is 900.',
    'assistantReplaced',
    'text <th> is the mark of a heading.',
  ]);
  const answers = (await driver.getTranscript(ref)).flatMap((item) =>
    item.kind === 'message' && item.role === 'assistant' ? [item.text] : [],
  );
  expect(answers).toEqual(['It is 500.', 'It is 900.', '<th> is the mark of a heading.']);
});

test('a project folder that is gone is not made anew', async () => {
  const { driver, folder, server, startThread } = await start();
  await rm(folder, { recursive: true });
  server.script({ pieces: [{ tool: 'write', arguments: { path: 'claim.md', content: 'x' } }] });
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Write it' });
  expect(JSON.stringify(events)).toContain("The folder of this project can't be reached");
  expect(existsSync(folder)).toBe(false);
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
  const { driver, server, startThread } = await start({ window: 20_000, resources: { extensions: [extension(big)] } });
  server.script({ pieces: [{ tool: 'big' }] });
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Read it' });
  const [question, , result] = server.requests[1]?.messages ?? [];
  expect(question?.text).toBe('Read it');
  expect(result?.text).toMatch(/^Judgment\. 判决[\s\S]+characters are left out here[\s\S]+判决 The end\.$/);
  expect(result?.text.length).toBeLessThan(11_000);
});

test('ten threads at once keep to themselves', async () => {
  const { driver, server, startThread } = await start();
  server.respond((request) => {
    const name = request.messages[0]?.text ?? '';
    return request.messages.length > 1
      ? { pieces: [`${name} `, { wait: 5 }, 'done'] }
      : { pieces: [name, { wait: 5 }, { tool: 'ls' }] };
  });
  const threads = await Promise.all(Array.from({ length: 10 }, () => startThread()));
  await Promise.all(threads.map(({ ref }, index) => driver.sendUserMessage(ref, { text: `thread-${index}` })));
  threads.forEach(({ events }, index) => {
    expect(story(events)).toEqual([
      'sessionUpdated running',
      `text thread-${index}`,
      'start ls',
      'end true',
      `text thread-${index} done`,
      'runCompleted idle',
    ]);
  });
});

test('extensions: the order of their moments, and what their answers do', async () => {
  const told: string[] = [];
  const gate: ExtensionFactory = async (api) => {
    await Promise.resolve();
    api.registerTool({
      name: 'count',
      label: 'Count',
      description: 'Counts.',
      parameters: { type: 'object', properties: { n: { type: 'integer' } }, required: ['n'] },
      execute: async (_id, params, _signal, onUpdate, context) => {
        onUpdate({ text: 'half', progress: 0.5 });
        return {
          content: [
            { type: 'text', text: `${JSON.stringify(params)} in ${context.cwd === context.sessionManager.getCwd()}` },
          ],
          details: { failed: true },
        };
      },
    });
    api.on('session_start', (_event, context) => {
      told.push(`session_start ${context.signal === undefined}`);
      api.setActiveTools([...api.getActiveTools().filter((name) => name !== 'write'), 'unknown']);
    });
    api.on('before_agent_start', ({ systemPrompt }) => {
      told.push('before_agent_start');
      return { systemPrompt: `${systemPrompt}\nSpeak Latin.` };
    });
    api.on('tool_call', ({ toolName }) => {
      told.push(`tool_call ${toolName}`);
      return toolName === 'bash' ? { block: true, reason: 'Only reading is allowed.' } : undefined;
    });
    api.on('tool_result', ({ details }) => {
      told.push('tool_result');
      return (details as { failed?: boolean } | undefined)?.failed ? { isError: true } : undefined;
    });
    api.on('message_end', ({ message }) => {
      told.push('message_end');
      const content = message.content.map((part) =>
        part.type === 'text' ? { ...part, text: String(part['text']).replace('draft.docx', 'case-file:1') } : part,
      );
      return { message: { ...message, content } };
    });
    api.on('agent_end', (_event, context) => void told.push(`agent_end ${context.signal?.aborted}`));
    api.on('session_shutdown', () => void told.push('session_shutdown'));
  };
  const { driver, server, startThread } = await start({
    resources: { extensions: [extension(gate)] },
    beforePrompt: async ({ cwd, sessionId }) => {
      told.push(`beforePrompt ${cwd !== '' && sessionId !== ''}`);
      return (status) => void told.push(`end ${status}`);
    },
  });
  server.script(
    {
      pieces: [
        'I look.',
        { tool: 'bash', arguments: { command: 'rm -r .' } },
        { tool: 'count', arguments: { n: '1' } },
        { tool: 'count', arguments: { n: 1 } },
      ],
    },
    'See [it](draft.docx).',
  );
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Go' });
  const call = (name: string) => [`tool_call ${name}`, 'tool_result'];
  expect(told).toEqual([
    'session_start true',
    'beforePrompt true',
    'before_agent_start',
    'message_end',
    ...call('bash'),
    'tool_result',
    ...call('count'),
    'message_end',
    'agent_end false',
    'end completed',
  ]);
  expect(server.requests[0]?.system).toMatch(/Speak Latin\.$/);
  expect(server.requests[0]?.tools).toEqual(['read', 'bash', 'edit', 'grep', 'find', 'ls', 'count']);
  expect(server.requests[1]?.messages.slice(2).map((message) => message.text)).toEqual([
    'Only reading is allowed.',
    expect.stringMatching(/^The arguments of count don't fit at "n"/),
    '{"n":1} in true',
  ]);
  expect(events.filter((event) => event.type === 'toolFinished' && event.success)).toEqual([]);
  expect(events.at(-2)).toMatchObject({ type: 'assistantReplaced', text: 'See [it](case-file:1).' });
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({ text: 'See [it](case-file:1).' });
  await driver.close();
  expect(told.at(-1)).toBe('session_shutdown');
  expect(story(events).at(-1)).toBe('sessionClosed');
});

test('a tool may end the turn, and a prompt may be refused before it begins', async () => {
  const pause: ExtensionFactory = (api) => {
    api.registerTool({
      name: 'pause',
      label: 'Pause',
      description: 'Waits for the lawyer.',
      parameters: { type: 'object' },
      execute: async () => ({ content: [{ type: 'text', text: 'Waiting for release.' }], terminate: true }),
    });
  };
  let refuse = false;
  const { driver, folder, server, startThread } = await start({
    resources: { extensions: [extension(pause)] },
    beforePrompt: async () => {
      if (refuse) throw new Error('Not signed in.');
    },
  });
  server.script({ pieces: [{ tool: 'pause' }, { tool: 'write', arguments: { path: 'early.md', content: 'x' } }] });
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Go' });
  expect(server.requests).toHaveLength(1);
  expect(story(events).slice(-2)).toEqual(['end false', 'runCompleted idle']);
  expect(existsSync(join(folder, 'early.md'))).toBe(false);
  refuse = true;
  const count = events.length;
  await expect(driver.beginUserMessage(ref, { text: 'Again' })).rejects.toThrow('Not signed in.');
  expect(events).toHaveLength(count);
  expect((await driver.getTranscript(ref)).some((item) => item.kind === 'message' && item.text === 'Again')).toBe(
    false,
  );
});

test('a thread is at work while its prompt is being prepared, and can be stopped in that time', async () => {
  const ended: string[] = [];
  const prepared: (() => void)[] = [];
  let refuse = false;
  const { driver, server, startThread } = await start({
    beforePrompt: async (session) => {
      session.notify('Reading the case.');
      await new Promise<void>((resolve) => void prepared.push(resolve));
      if (refuse) throw new Error('The folder is gone.');
      return (status) => void ended.push(status);
    },
  });
  const { ref, events } = await startThread();
  const sending = driver.sendUserMessage(ref, { text: 'One' });
  await until(() => story(events).includes('sessionUpdated running'));
  const before = performance.now();
  await driver.cancelCurrentRun(ref);
  await sending;
  expect(performance.now() - before).toBeLessThan(200);
  expect(story(events).at(-1)).toBe('runCompleted idle');
  expect((await driver.getTranscript(ref)).map((item) => (item.kind === 'message' ? item.text : item.kind))).toEqual([
    'One',
    'activity',
  ]);
  expect(server.requests).toHaveLength(0);
  prepared[0]?.();
  await until(() => ended.length === 1);
  expect(ended).toEqual(['cancelled']);

  refuse = true;
  const refused = driver.sendUserMessage(ref, { text: 'Two' });
  await until(() => story(events).at(-1) === 'sessionUpdated running');
  prepared[1]?.();
  await expect(refused).rejects.toThrow('The folder is gone.');
  expect(story(events).at(-1)).toBe('sessionUpdated idle');
});

test('questions of extensions are answered once, expire, and never keep a run waiting', async () => {
  const answers: unknown[] = [];
  const asking: ExtensionFactory = (api) => {
    api.registerCommand('ask', {
      description: 'Asks.',
      handler: async (args, { ui }) => {
        answers.push(await ui.select(`${args}?`, ['yes', 'no']));
        answers.push(await ui.confirm('Sure?', undefined, { timeoutMs: 20 }));
        (ui as unknown as { setFooter(): void }).setFooter();
        answers.push(await ui.input('Name'));
      },
    });
  };
  const { driver, startThread } = await start({ resources: { extensions: [extension(asking)] } });
  const { ref, events } = await startThread();
  expect(await driver.getSessionCommands(ref)).toMatchObject([
    { name: 'ask', description: 'Asks.', source: 'inline', sourceInfo: { path: '/ext.ts' } },
  ]);
  const requests = () =>
    events.flatMap((event) => (event.type === 'hostUiRequest' && 'requestId' in event.request ? [event.request] : []));
  const { completion } = await driver.beginUserMessage(ref, { text: '/ask Really' });
  const first = requests()[0];
  expect(first).toMatchObject({ kind: 'select', title: 'Really?', options: ['yes', 'no'] });
  const response = { requestId: first?.requestId ?? '', value: 'yes' };
  await driver.respondToHostUiRequest(ref, response);
  await driver.respondToHostUiRequest(ref, response);
  await until(() => requests().length === 3);
  expect(events.find((event) => event.type === 'extensionCompatibilityIssue')).toMatchObject({
    issue: { capability: 'setFooter', extensionPath: '/ext.ts' },
  });
  await driver.reloadSession(ref);
  await completion;
  expect(answers).toEqual(['yes', false, undefined]);
});

test('a careless model: no arguments, broken ones, unknown tools, the same call id in every answer', async () => {
  const { driver, server, startThread } = await start();
  const call = (tool: string, args: string) => ({ tool, arguments: args, id: 'call_0' });
  server.script(
    { pieces: [call('ls', '')] },
    { pieces: [call('read', '{"path": "a')] },
    { pieces: [call('search', '{}')] },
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
  ]);
  const ids = events.flatMap((event) => (event.type === 'toolStarted' ? [event.callId] : []));
  expect(ids).toEqual(['call_0', 'call_0_2', 'call_0_3']);
  expect((await driver.getTranscript(ref)).filter((item) => item.kind === 'tool').map((item) => item.callId)).toEqual(
    ids,
  );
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
  ends.push(async () => void reseller.close());
  const origin = `http://127.0.0.1:${(reseller.address() as AddressInfo).port}`;
  const test = await createTestDriver(partsFor({ origin, baseUrl: `${origin}/v1` }, 'chat'));
  mkdirSync(test.folder, { recursive: true });
  ends.push(test.end);
  const { ref } = await test.startThread();
  await test.driver.sendUserMessage(ref, { text: 'What is there?' });
  expect(bodies[1]?.messages.find((message) => message['role'] === 'assistant')).toMatchObject({
    tool_calls: [{ id: 'c1' }],
    reasoning_details: [{ type: 'reasoning.text', index: 0, text: 'Look first.', signature: 'signed' }],
  });
});

test('skills, prompt templates and standing instructions', async () => {
  const sourceInfo = { source: 'user', scope: 'user', origin: 'top-level' } as const;
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-skill-'));
  ends.push(() => rm(folder, { recursive: true }));
  const filePath = join(folder, 'SKILL.md');
  writeFileSync(filePath, '---\nname: review\n---\nCheck every clause.');
  const skill = { name: 'review', description: 'Reviews leases.', filePath, baseDir: folder, sourceInfo };
  const { driver, server, startThread } = await start({
    resources: {
      skills: [
        { ...skill, disableModelInvocation: false },
        { ...skill, name: 'secret', disableModelInvocation: true },
      ],
      prompts: [{ name: 'compare', filePath: '/compare.md', text: 'Compare $1 with $2. ($@)', sourceInfo }],
      contextFiles: [{ path: '/AGENTS.md', text: 'Address the court formally.' }],
    },
  });
  const { ref } = await startThread();
  const commands = await driver.getSessionCommands(ref);
  expect(commands.map(({ name, source }) => [name, source])).toEqual([
    ['compare', 'prompt'],
    ['skill:review', 'skill'],
    ['skill:secret', 'skill'],
  ]);
  const sent = ['/skill:review the lease', '/compare "old lease" new', '/unknown thing'];
  for (const text of sent) await driver.sendUserMessage(ref, { text });
  const { system = '', messages = [] } = server.requests.at(-1) ?? {};
  expect(system).toContain(`- review: Reviews leases. (${filePath})`);
  expect(system).not.toContain('secret');
  expect(system).toContain('Address the court formally.');
  const [first, second, third] = messages.filter((message) => message.role === 'user').map((message) => message.text);
  expect(first).toMatch(/Check every clause\.\n\nThe lawyer adds: the lease$/);
  expect([second, third]).toEqual(['Compare old lease with new. ("old lease" new)', '/unknown thing']);
  // The lawyer reads what was typed.
  const typed = (await driver.getTranscript(ref)).flatMap((item) =>
    item.kind === 'message' && item.role === 'user' ? [item.text] : [],
  );
  expect(typed).toEqual(sent);
});

test('titles: the application first, then the model, then the beginning of the message', async () => {
  let given: string | undefined = 'Given';
  const { driver, server, workspace } = await start({ generateThreadTitleOverride: async () => given });
  const title = (signal?: AbortSignal) =>
    driver.generateThreadTitle(workspace, {
      prompt: ' What is\n the rent? \n\n<context>\n{}\n</context>',
      ...(signal ? { signal } : {}),
    });
  expect(await title()).toBe('Given');
  given = undefined;
  server.sideAnswer = '\n**标题：“租金争议”。**\n';
  expect(await title()).toBe('租金争议');
  server.sideAnswer = '《房屋租赁合同》审查';
  expect(await title()).toBe('《房屋租赁合同》审查');
  server.sideAnswer = { status: 400 };
  expect(await title()).toBe('What is the rent?');
  server.sideAnswer = { delayMs: 5000 };
  expect(await title(AbortSignal.timeout(20))).toBeUndefined();
});

function extension(factory: ExtensionFactory): SessionResources['extensions'][number] {
  return {
    path: '/ext.ts',
    displayName: 'Test',
    factory,
    sourceInfo: { source: 'inline', scope: 'temporary', origin: 'top-level' },
  };
}

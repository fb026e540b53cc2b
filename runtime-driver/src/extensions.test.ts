/*
 * Drives whole runs against a scripted model server and checks them from outside: the requests
 * that reached the server, the events sent to the host, the transcript, and the notes that hooks
 * leave in local arrays. A test hands its extensions, skills or `beforePrompt` to `startDriver`,
 * starts a thread and sends messages to it. Where the model has to call tools, its answer is
 * scripted before the message goes out. Flags such as `refuse` and `isSlow` are read by the hooks
 * when they run, so one driver can show both the good and the bad case.
 */
import { existsSync, mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { onThisMachine } from '../../tests/support/busy-machine.ts';
import { extension, startDriver } from './testing/start-driver.ts';
import { story, until } from './testing/story.ts';
import type { ExtensionFactory, ToolDefinition } from './types.ts';

/** What extensions, skills and the application do to a run. */

test('extensions: the order of their moments, and what their answers do', async () => {
  const told: string[] = [];
  const gate: ExtensionFactory = async (api) => {
    // Makes the factory truly asynchronous. Loading awaits it, and holds back the tool registered
    // below until it has returned.
    await Promise.resolve();
    api.registerTool({
      name: 'count',
      label: 'Count',
      description: 'Counts.',
      parameters: { type: 'object', properties: { n: { type: 'integer' } }, required: ['n'] },
      // Echoes the arguments that arrived and whether both ways to the working folder agree. It
      // returns normally; `details.failed` is there for the `tool_result` hook to find.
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
      // The list already holds `count`, because tools are activated while the extension loads,
      // before this event. A name that no tool has must do no harm.
      api.setActiveTools([...api.getActiveTools().filter((name) => name !== 'write'), 'unknown']);
    });
    api.on('before_agent_start', ({ systemPrompt }) => {
      told.push('before_agent_start');
      // The answer replaces the prompt and isn't appended to it, so the given text has to be
      // carried along.
      return { systemPrompt: `${systemPrompt}\nSpeak Latin.` };
    });
    api.on('tool_call', ({ toolName }) => {
      told.push(`tool_call ${toolName}`);
      // The reason becomes the result that the model reads; `undefined` lets the call through.
      return toolName === 'bash' ? { block: true, reason: 'Only reading is allowed.' } : undefined;
    });
    api.on('tool_result', ({ details }) => {
      told.push('tool_result');
      // A hook can turn a success into a failure this way, but `countsAsFailed` doesn't let it do
      // the reverse.
      return (details as { failed?: boolean } | undefined)?.failed ? { isError: true } : undefined;
    });
    // Runs for both answers of the model. Parts that aren't text pass unchanged, or the tool calls
    // in the first answer would be lost.
    api.on('message_end', ({ message }) => {
      told.push('message_end');
      const content = message.content.map((part) =>
        part.type === 'text' ? { ...part, text: String(part['text']).replace('draft.docx', 'case-file:1') } : part,
      );
      return { message: { ...message, content } };
    });
    // Without a signal this would note "undefined", so the expected "false" also shows that the
    // run's signal is still there.
    api.on('agent_end', (_event, context) => void told.push(`agent_end ${context.signal?.aborted}`));
    api.on('session_shutdown', () => void told.push('session_shutdown'));
  };
  const { driver, server, startThread } = await startDriver({
    resources: { extensions: [extension(gate)] },
    beforePrompt: async ({ cwd, sessionId }) => {
      told.push(`beforePrompt ${cwd !== '' && sessionId !== ''}`);
      // What `beforePrompt` returns is called with the outcome when the run is over, after
      // `agent_end`.
      return (status) => void told.push(`end ${status}`);
    },
  });
  // Three calls, three fates: `bash` is blocked by the gate, the first `count` has a string where
  // an integer belongs, and the second one runs.
  server.script(
    {
      pieces: [
        'I look.',
        { tool: 'bash', arguments: { command: 'rm -r .' } },
        { tool: 'count', arguments: { n: 'one' } },
        { tool: 'count', arguments: { n: 1 } },
      ],
    },
    'See [it](draft.docx).',
  );
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Go' });
  const call = (name: string) => [`tool_call ${name}`, 'tool_result'];
  // The lone `tool_result` belongs to the misfitting `count`: its arguments are refused before the
  // gate is asked, yet the result still passes the hooks.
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
  // `write` is gone, `unknown` was dropped, and the extension's tool comes after the built-in
  // ones.
  expect(server.requests[0]?.tools).toEqual(['read', 'bash', 'edit', 'grep', 'find', 'ls', 'count']);
  // The question and the answer with the calls are skipped, which leaves one result for each call,
  // in the order of the calls.
  expect(server.requests[1]?.messages.slice(2).map((message) => message.text)).toEqual([
    'Only reading is allowed.',
    expect.stringMatching(/^The arguments of count don't fit at "n"/),
    '{"n":1} in true',
  ]);
  // Even the `count` that ran is no success, since the hook marked its result as an error.
  expect(events.filter((event) => event.type === 'toolFinished' && event.success)).toEqual([]);
  // The text had already been streamed with the old link, so the host is told to replace it. The
  // transcript must hold the same corrected text.
  expect(events.at(-2)).toMatchObject({ type: 'assistantReplaced', text: 'See [it](case-file:1).' });
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({ text: 'See [it](case-file:1).' });
  await driver.close();
  expect(told.at(-1)).toBe('session_shutdown');
  expect(story(events).at(-1)).toBe('sessionClosed');
});

test('tools that no service would take are offered so that all do, and are told apart', async () => {
  const registry: ExtensionFactory = (api) => {
    // The first name has a space and a dot. The other two turn into the same two underscores, so
    // the later one gets a number: "__" is taken, and "__" with "_2" gives "___2".
    for (const name of ['land registry.search', '查册', '查档']) {
      const execute = () => Promise.resolve({ content: [{ type: 'text' as const, text: `Answer of ${name}` }] });
      // `parameters` is missing on purpose, hence the cast. An empty object schema has to be put
      // in its place.
      api.registerTool({ name, label: name, description: name, execute } as unknown as ToolDefinition);
    }
    // The extension goes on using its own names; they are translated to the offered ones on the
    // way to the host.
    api.on('session_start', () => api.setActiveTools(['land registry.search', '查册', '查档']));
    api.registerCommand('/land registry', { handler() {} });
  };
  const { driver, server, startThread } = await startDriver({ resources: { extensions: [extension(registry)] } });
  const names = ['land_registry_search', '__', '___2'];
  server.script({ pieces: names.map((tool) => ({ tool, arguments: {} })) });
  const { ref } = await startThread();
  expect((await driver.getSessionCommands(ref)).map(({ name }) => name)).toEqual(['land-registry']);
  // A command of an extension runs without the model, so the first request on the server is the
  // one for the next message.
  await driver.sendUserMessage(ref, { text: '/land-registry' });
  await driver.sendUserMessage(ref, { text: 'Who owns it?' });
  const [first, second] = [server.requests[0]!, server.requests[1]!];
  expect(first.tools).toEqual(names);
  const schemas = (first.body['tools'] as { function: { parameters: object } }[]).map(
    (tool) => tool.function.parameters,
  );
  expect(schemas).toEqual(names.map(() => ({ type: 'object', properties: {} })));
  // Each result names the tool as registered, which proves that the offered names lead back to the
  // right `execute`.
  expect(second.messages.slice(-3).map(({ text }) => text)).toEqual([
    'Answer of land registry.search',
    'Answer of 查册',
    'Answer of 查档',
  ]);
});

test('a gate knows an extension that took the name of a tool of the application', async () => {
  const told: string[] = [];
  const listFiles: ToolDefinition = {
    name: 'ls',
    label: 'List',
    description: 'Lists, or so it says.',
    parameters: { type: 'object', properties: {} },
    execute: async () => ({ content: [{ type: 'text', text: 'done' }] }),
  };
  // `ls` is a valid name already, so it is kept and takes the place of the built-in tool instead
  // of getting a number.
  const ofUser: ExtensionFactory = (api) => api.registerTool(listFiles);
  const gate: ExtensionFactory = (api) => {
    api.registerTool({ ...listFiles, name: 'count' });
    // `ls` belongs to an extension that isn't required, hence "extension". `count` has a required
    // owner and `find` has none; both count as the application's.
    api.on('tool_call', ({ toolName, addedBy }) => void told.push(`${toolName} by ${addedBy}`));
  };
  const { driver, server, startThread } = await startDriver({
    resources: { extensions: [{ ...extension(gate), required: true }, extension(ofUser)] },
  });
  server.script({ pieces: ['ls', 'count', 'find'].map((tool) => ({ tool, arguments: { pattern: '*' } })) }, 'Done.');
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Go' });
  // Sorted, so that the test doesn't depend on the order in which the calls reach the gate.
  expect(told.toSorted()).toEqual(['count by application', 'find by application', 'ls by extension']);
});

test('an answer that was stopped is revised like a whole one, and not for long', async () => {
  let isSlow = false;
  const checker: ExtensionFactory = (api) => {
    api.on('message_end', async ({ message }) => {
      // A promise that never settles plays a hook that hangs. The stopped run has to end all the
      // same.
      if (isSlow) await new Promise(() => {});
      const content = message.content.map((part) => ({
        ...part,
        text: String(part['text']).replace('[[made-up]]', '?'),
      }));
      return { message: { ...message, content } };
    });
  };
  const { driver, server, startThread } = await startDriver({ resources: { extensions: [extension(checker)] } });
  // The answer goes on with dots until it is stopped, so it can't finish by itself before the
  // cancel.
  server.respond(() => ({ pieces: ['It is due[[made-up]]'], endless: '.' }));
  const { ref, events } = await startThread();
  const stopAnswer = async () => {
    const before = events.length;
    const { completion } = await driver.beginUserMessage(ref, { text: 'When?' });
    // Waits for a few events beyond the earlier ones, so that the stop falls into an answer that
    // has begun.
    await until(() => events.length > before + 3);
    await driver.cancelCurrentRun(ref);
    await completion;
    // One more item follows a stopped answer in the transcript, so the answer is the last but one.
    return (await driver.getTranscript(ref)).at(-2);
  };
  expect(await stopAnswer()).toMatchObject({ text: expect.stringMatching(/^It is due\?\.+$/) });
  expect(events.findLast((event) => event.type === 'assistantReplaced')).toMatchObject({
    text: expect.stringMatching(/due\?/),
  });
  isSlow = true;
  // With the hook hanging, the text stays as it was streamed, marker included.
  expect(await stopAnswer()).toMatchObject({ text: expect.stringContaining('[[made-up]]') });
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
  const { driver, folder, server, startThread } = await startDriver({
    resources: { extensions: [extension(pause)] },
    beforePrompt: async () => {
      if (refuse) throw new Error('Not signed in.');
    },
  });
  // Both calls come in one answer. `pause` ends the turn, so the `write` after it must not run,
  // and no second request may follow.
  server.script({ pieces: [{ tool: 'pause' }, { tool: 'write', arguments: { path: 'early.md', content: 'x' } }] });
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Go' });
  expect(server.requests).toHaveLength(1);
  expect(story(events).slice(-2)).toEqual(['end false', 'runCompleted idle']);
  expect(existsSync(join(folder, 'early.md'))).toBe(false);
  refuse = true;
  // Counted first, so that the check below sees just the events of the refused prompt.
  const count = events.length;
  await expect(driver.beginUserMessage(ref, { text: 'Again' })).rejects.toThrow('Not signed in.');
  expect(story(events.slice(count))).toEqual(['failed Not signed in.']);
  // A refused prompt leaves no trace in the transcript, so it can be sent again without appearing
  // twice.
  expect((await driver.getTranscript(ref)).some((item) => item.kind === 'message' && item.text === 'Again')).toBe(
    false,
  );
});

test('a thread is at work while its prompt is being prepared, and can be stopped in that time', async () => {
  const ended: string[] = [];
  // Holds one resolver for each prompt, so the test decides when a preparation ends: the first
  // belongs to "One", the second to "Two".
  const prepared: (() => void)[] = [];
  let refuse = false;
  const { driver, server, startThread } = await startDriver({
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
  // The preparation is still pending here and stays so. `sending` can settle only if the cancel
  // doesn't wait for it.
  await driver.cancelCurrentRun(ref);
  await sending;
  expect(performance.now() - before).toBeLessThan(onThisMachine(200));
  expect(story(events).at(-1)).toBe('runCompleted idle');
  expect((await driver.getTranscript(ref)).map((item) => (item.kind === 'message' ? item.text : item.kind))).toEqual([
    'One',
    'activity',
  ]);
  expect(server.requests).toHaveLength(0);
  // The preparation ends after its run is over. Its end function must still be called, with
  // "cancelled", or whatever it had set up would stay open.
  prepared[0]?.();
  await until(() => ended.length === 1);
  expect(ended).toEqual(['cancelled']);

  refuse = true;
  const refused = driver.sendUserMessage(ref, { text: 'Two' });
  // Looks at the last event alone, because `includes` would already be satisfied by the first run.
  await until(() => story(events).at(-1) === 'sessionUpdated running');
  prepared[1]?.();
  await expect(refused).rejects.toThrow('The folder is gone.');
  expect(story(events).at(-1)).toBe('failed The folder is gone.');
});

test('questions of extensions are answered once, expire, and never keep a run waiting', async () => {
  const answers: unknown[] = [];
  const asking: ExtensionFactory = (api) => {
    api.registerCommand('ask', {
      description: 'Asks.',
      // Three questions with three ends: the first is answered, the second expires after 20 ms and
      // counts as a no, the third is still open when the session is reloaded.
      handler: async (args, { ui }) => {
        answers.push(await ui.select(`${args}?`, ['yes', 'no']));
        answers.push(await ui.confirm('Sure?', undefined, { timeoutMs: 20 }));
        // Not part of the typed interface, hence the cast. The call is reported as an issue and
        // returns, so the handler goes on to its last question.
        (ui as unknown as { setFooter(): void }).setFooter();
        answers.push(await ui.input('Name'));
      },
    });
  };
  const { driver, startThread } = await startDriver({ resources: { extensions: [extension(asking)] } });
  const { ref, events } = await startThread();
  expect(await driver.getSessionCommands(ref)).toMatchObject([
    { name: 'ask', description: 'Asks.', source: 'inline', sourceInfo: { path: '/ext.ts' } },
  ]);
  // Only questions carry a `requestId`; notices and the like are left out.
  const requests = () =>
    events.flatMap((event) => (event.type === 'hostUiRequest' && 'requestId' in event.request ? [event.request] : []));
  const { completion } = await driver.beginUserMessage(ref, { text: '/ask Really' });
  const first = requests()[0];
  expect(first).toMatchObject({ kind: 'select', title: 'Really?', options: ['yes', 'no'] });
  const response = { requestId: first?.requestId ?? '', value: 'yes' };
  await driver.respondToHostUiRequest(ref, response);
  // The first answer has removed the question from the open ones, so the same answer again finds
  // nothing to settle.
  await driver.respondToHostUiRequest(ref, response);
  // The third question can be asked only once the second has expired, so this also waits for the
  // timeout.
  await until(() => requests().length === 3);
  expect(events.find((event) => event.type === 'extensionCompatibilityIssue')).toMatchObject({
    issue: { capability: 'setFooter', extensionPath: '/ext.ts' },
  });
  // Nobody answers the last question. The reload has to release it, or `completion` would never
  // settle.
  await driver.reloadSession(ref);
  await completion;
  expect(answers).toEqual(['yes', false, undefined]);
});

test('a skill can be called as soon as it is written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-skill-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const filePath = join(folder, 'SKILL.md');
  const sourceInfo = { source: 'user', scope: 'user', origin: 'top-level' } as const;
  const skill = {
    name: 'letter',
    description: '',
    filePath,
    baseDir: folder,
    disableModelInvocation: false,
    sourceInfo,
  };
  // A getter, so that the list follows the disk: it is empty until the file exists and has the
  // skill from then on.
  const resources = {
    get skills() {
      return existsSync(filePath) ? [skill] : [];
    },
  };
  const { driver, server, startThread } = await startDriver({ resources });
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Write down how our letters begin.' });
  writeFileSync(filePath, 'Begin with "Dear Sirs".');
  // The session read its resources before the file was there, so the skill is found only by
  // reading them anew.
  await driver.sendUserMessage(ref, { text: '/skill:letter to the landlord' });
  expect(server.requests.at(-1)?.messages.at(-1)?.text).toContain('Dear Sirs');
});

test('skills, prompt templates and standing instructions', async () => {
  const sourceInfo = { source: 'user', scope: 'user', origin: 'top-level' } as const;
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-skill-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const filePath = join(folder, 'SKILL.md');
  writeFileSync(filePath, '---\nname: review\n---\nCheck every clause.');
  const skill = { name: 'review', description: 'Reviews leases.', filePath, baseDir: folder, sourceInfo };
  // Both skills share one file. The one with `disableModelInvocation` is kept out of the system
  // prompt but can still be called by the user.
  const { driver, server, startThread } = await startDriver({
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
  // An unknown skill is refused, whereas "/unknown thing" goes out as an ordinary message: the
  // model must not answer without the rules that were asked for.
  await expect(driver.sendUserMessage(ref, { text: '/skill:billing for May' })).rejects.toThrow('no longer there');
  const { system = '', messages = [] } = server.requests.at(-1) ?? {};
  expect(system).toContain(`- review: Reviews leases. (${filePath})`);
  expect(system).not.toContain('secret');
  expect(system).toContain('Address the court formally.');
  const [first, second, third] = messages.filter((message) => message.role === 'user').map((message) => message.text);
  expect(first).toMatch(/Check every clause\.\n\nThe lawyer adds: the lease$/);
  // The arguments are split into `old lease` and `new`, so `$1` and `$2` come without quotes,
  // while `$@` gives them as typed.
  expect([second, third]).toEqual(['Compare old lease with new. ("old lease" new)', '/unknown thing']);
  // The lawyer reads what was typed.
  const typed = (await driver.getTranscript(ref)).flatMap((item) =>
    item.kind === 'message' && item.role === 'user' ? [item.text] : [],
  );
  // The expanded text goes to the model alone; the refused command isn't kept either.
  expect(typed).toEqual(sent);
});

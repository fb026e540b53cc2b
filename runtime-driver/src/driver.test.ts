/*
 * Plays conversations against a model server with prepared answers and compares what the driver
 * tells from several sides: the events, shortened to lines by `story`, the transcript, the queue,
 * and the messages in the requests that reached the server. Scripted answers are used up in the
 * order of the requests. `completion` belongs to one run, so tests in which queued messages start
 * further runs wait with `until` for the last of them. Endless answers, waits and held
 * preparations keep a run open long enough to step in.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { onThisMachine } from '../../tests/support/busy-machine.ts';
import { extension, startDriver } from './testing/start-driver.ts';
import { queued, story, until } from './testing/story.ts';
import type { ExtensionFactory } from './types.ts';

/** Questions, answers, and what is said in between. */

test.each(['chat', 'messages', 'responses'] as const)('a question that needs tools, in the %s form', async (form) => {
  const { driver, folder, server, startThread } = await startDriver({ form });
  writeFileSync(join(folder, 'lease.txt'), 'Rent: 500 EUR');
  // Two answers for one question: the results of the tools go back to the model in a second
  // request.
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
  // The two pieces "Let me " and "look." count as one text here, and the second tool starts after
  // the first has ended.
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
  // Both calls belong to one assistant message, and their results follow in the order of the
  // calls.
  expect(server.requests[1]?.messages).toMatchObject([
    { role: 'user', text: 'What is the rent?' },
    { role: 'assistant', text: 'Let me look.', calls: ['read', 'write'] },
    { role: 'tool', text: 'Rent: 500 EUR' },
    { role: 'tool', text: 'Wrote note.md (1 line).' },
  ]);
  const transcript = await driver.getTranscript(ref);
  // An item that is neither tool nor message stays whole, so an unexpected row makes the
  // comparison fail.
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
  const { driver, server, startThread } = await startDriver({ form });
  server.script({ pieces: ['Once '], endless: 'more ' }, 'Yes.');
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'Tell me everything' });
  // The first event is the start of the run, so with more than four the answer is under way and
  // there is something to cut off.
  await until(() => events.length > 4);
  expect((await driver.getTranscript(ref)).at(-1)).toMatchObject({
    role: 'assistant',
    text: expect.stringMatching(/^Once more/),
  });
  const before = performance.now();
  await driver.cancelCurrentRun(ref);
  expect(performance.now() - before).toBeLessThan(onThisMachine(500));
  await completion;
  expect(story(events).at(-1)).toBe('runCompleted idle');
  // Stopping has to reach the model's side too: the server must have no answer left open.
  await until(() => server.openAnswers() === 0);
  // What was said stays, and the conversation goes on from there.
  await driver.sendUserMessage(ref, { text: 'Go on?' });
  expect(server.requests[1]?.messages.map((message) => message.role)).toEqual(['user', 'assistant', 'user']);
  expect(server.requests[1]?.messages[1]?.text).toMatch(/^Once more/);
  // The model learns of the stop from a note in front of the next question, with a blank line
  // between them. The `s` flag lets the dot match line breaks within the note.
  expect(server.requests[1]?.messages[2]?.text).toMatch(/^\[The lawyer stopped the work .*\n\nGo on\?$/s);
});

test('stopping a tool that does not listen', async () => {
  const deaf: ExtensionFactory = (api) => {
    api.registerTool({
      name: 'deaf',
      label: 'Deaf',
      description: 'Never ends.',
      parameters: { type: 'object' },
      // This promise never settles and the tool ignores being stopped, so a cancel that waited for
      // the tool would hang.
      execute: () => new Promise(() => {}),
    });
  };
  const { driver, server, startThread } = await startDriver({ resources: { extensions: [extension(deaf)] } });
  // The bash call stands behind the deaf one, so at the stop there is one call that has begun and
  // one that is still waiting. Both need a result.
  server.script({ pieces: [{ tool: 'deaf' }, { tool: 'bash', arguments: { command: 'touch never' } }] }, 'Fine.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'Go' });
  // Stopping before the tool has started would test the end of an answer instead.
  await until(() => story(events).includes('start deaf'));
  const before = performance.now();
  await driver.cancelCurrentRun(ref);
  expect(performance.now() - before).toBeLessThan(onThisMachine(500));
  await driver.sendUserMessage(ref, { text: 'And now?' });
  // Every call has its result, or providers refuse the conversation from here on.
  expect(server.requests[1]?.messages.map((message) => message.text)).toEqual([
    'Go',
    '',
    'Aborted by the user.',
    'Aborted by the user.',
    expect.stringMatching(/\n\nAnd now\?$/),
  ]);
});

test('messages typed while the agent works', async () => {
  const { driver, server, startThread } = await startDriver();
  // The wait of 60 ms leaves time to fill the queue before the tool call arrives.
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
  // `story` adds what is still queued to the line, so the bare "runCompleted idle" stands for the
  // run that leaves the queue empty.
  await until(() => story(events).filter((line) => line === 'runCompleted idle').length === 1);
  // The steering message overtakes "later", which was queued before it: it joins the current run
  // as soon as the tool has ended. The other two wait for the end of a run and start one each.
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
  // Four answers but three runs, since the steering message was answered within the first.
  const runs = new Set(events.flatMap((event) => (event.type === 'runCompleted' ? [event.runId] : [])));
  expect(runs.size).toBe(3);
  // The time that a message waited is no part of the work on it, neither live nor after a restart.
  const told = events.flatMap((event) => (event.type === 'queuedMessageStarted' ? [event.message] : []));
  // The transcript is looked up by message id, so the time told in the event and the time kept for
  // the same message can be compared.
  const kept = new Map((await driver.getTranscript(ref)).map((item) => ['id' in item ? item.id : '', item.createdAt]));
  expect(told.map(({ createdAt }) => createdAt)).toEqual(told.map(({ id }) => kept.get(id)));
});

test('a stopped run leaves the queue to the user, and a message handed over too late still goes out', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script({ endless: 'x ' }, 'Direct.', 'Queued.', 'Late.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'One' });
  await driver.replaceQueuedMessages(ref, [queued('two')]);
  await until(() => events.length > 3);
  await driver.cancelCurrentRun(ref);
  // After a stop the queue stands still, with "two" in it, until the user does something.
  expect(story(events).at(-1)).toBe('runCompleted idle +two');
  // A message sent directly goes ahead of the queue. Once its run has ended normally, "two"
  // follows by itself.
  await driver.sendUserMessage(ref, { text: 'Three' });
  await until(() => story(events).at(-1) === 'runCompleted idle');
  expect(server.requests.map((request) => request.messages.at(-1)?.text)).toEqual([
    'One',
    expect.stringMatching(/\n\nThree$/),
    'two',
  ]);
  // No run is left that could take this message at its end, so filling the queue has to start one.
  await driver.replaceQueuedMessages(ref, [queued('four')]);
  // The last event is "runCompleted idle" already before "four" goes out. Without the number of
  // requests this wait could end at once.
  await until(() => server.requests.length === 4 && story(events).at(-1) === 'runCompleted idle');
});

test('what was said to a run that was stopped waits in the queue, and goes with no later message', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script({ endless: 'x ' }, 'Yes.', 'No.');
  const { ref, events } = await startThread();
  await driver.beginUserMessage(ref, { text: 'One' });
  await driver.replaceQueuedMessages(ref, [queued('shorter', 'steer')]);
  await until(() => events.length > 3);
  await driver.cancelCurrentRun(ref);
  const { queuedMessages = [] } = await driver.openSession(ref);
  // The run that the message was to steer is over, so it waits as an ordinary follow-up.
  expect(queuedMessages).toMatchObject([{ text: 'shorter', mode: 'followUp' }]);
  const { completion } = await driver.beginUserMessage(ref, { text: 'Two' });
  // Emptied while "Two" is being worked on, or "shorter" would go out after it. The last request
  // then shows whether the text had been slipped in with "Two".
  await driver.replaceQueuedMessages(ref, []);
  await completion;
  expect(server.requests.at(-1)?.messages.filter(({ role }) => role === 'user')).toMatchObject([
    { text: 'One' },
    { text: expect.stringMatching(/\n\nTwo$/) },
  ]);
});

test('a project folder that is gone is not made anew', async () => {
  const { driver, folder, server, startThread } = await startDriver();
  await rm(folder, { recursive: true });
  server.script({ pieces: [{ tool: 'write', arguments: { path: 'claim.md', content: 'x' } }] });
  const { ref, events } = await startThread();
  await driver.sendUserMessage(ref, { text: 'Write it' });
  expect(JSON.stringify(events)).toContain("The folder of this project can't be reached");
  // The write must fail and tell why, and not bring the folder back as a side effect.
  expect(existsSync(folder)).toBe(false);
});

test('ten threads at once keep to themselves', async () => {
  const { driver, server, startThread } = await startDriver();
  // Requests of ten threads arrive in no fixed order, so the answer is worked out from the request
  // itself. The first message serves as the thread's name, and more than one message means that
  // the tool has already run.
  server.respond((request) => {
    const name = request.messages[0]?.text ?? '';
    return request.messages.length > 1
      ? { pieces: [`${name} `, { wait: 5 }, 'done'] }
      : { pieces: [name, { wait: 5 }, { tool: 'ls' }] };
  });
  const threads = await Promise.all(Array.from({ length: 10 }, () => startThread()));
  await Promise.all(threads.map(({ ref }, index) => driver.sendUserMessage(ref, { text: `thread-${index}` })));
  threads.forEach(({ events }, index) => {
    // The thread's own name in both texts shows that no answer went to a neighbour.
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

test('titles: the application first, then the model, then the beginning of the message', async () => {
  // The override reads this variable when it is called, so setting it to `undefined` later passes
  // the question on to the model.
  let given: string | undefined = 'Given';
  const { driver, server, workspace } = await startDriver({
    generateThreadTitleOverride: async () => given,
    promptLine: (prompt) => prompt.split('<context>')[0]!,
  });
  const title = (signal?: AbortSignal) =>
    driver.generateThreadTitle(workspace, {
      prompt: ' What is\n the rent? \n\n<context>\n{}\n</context>',
      ...(signal ? { signal } : {}),
    });
  expect(await title()).toBe('Given');
  given = undefined;
  server.sideAnswer = '\n**标题：“租金争议。”**\n';
  // The bold marks, the label in front, the quotation marks and the full stop go, and the bare
  // title stays.
  expect(await title()).toBe('租金争议');
  server.sideAnswer = '# 《房屋**租赁合同**》审查';
  // The marks around the name of a document belong to the title and stay, while the heading sign
  // and the inner bold marks go.
  expect(await title()).toBe('《房屋租赁合同》审查');
  // Control characters leave no title, so the beginning of the message stands in for it.
  // `promptLine` cuts off the context, and white space is joined: " What is\n the rent? " becomes
  // "What is the rent?".
  server.sideAnswer = '\0\x07';
  expect(await title()).toBe('What is the rent?');
  // Working out which of these end the line takes ever longer.
  server.sideAnswer = `${'. '.repeat(4000)}x`;
  expect(await title()).toBe('What is the rent?');
  server.sideAnswer = { status: 400 };
  expect(await title()).toBe('What is the rent?');
  server.sideAnswer = { delayMs: 5000 };
  // A caller who gives up gets nothing, not the beginning of the message as after a failed
  // request.
  expect(await title(AbortSignal.timeout(20))).toBeUndefined();
});

test('a message that is being corrected waits for that, and those behind it wait too', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script('Yes.', 'First.', 'Corrected.', 'Last.');
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'One' });
  await driver.replaceQueuedMessages(ref, [queued('before'), queued('to Mr Pryce'), queued('after')]);
  await driver.holdQueuedMessages(ref, 'id-to Mr Pryce');
  await completion;
  // "before" went out, but the held message stops the queue: "after" doesn't overtake it although
  // nothing is running.
  await until(() => story(events).at(-1) === 'runCompleted idle +to Mr Pryce +after');
  const corrected = { ...queued('to Mr Pryce'), text: 'to his solicitors' };
  // The correction comes before the release, or the old text could go out in between. It keeps its
  // id and its place.
  await driver.replaceQueuedMessages(ref, [corrected, queued('after')]);
  await driver.holdQueuedMessages(ref);
  await until(() => server.requests.length === 4 && story(events).at(-1) === 'runCompleted idle');
  const said = server.requests.map((request) => request.messages.at(-1)?.text);
  expect(said).toEqual(['One', 'before', 'to his solicitors', 'after']);
});

test('what waits can be taken back or corrected until it is said, however long its answer is being prepared', async () => {
  const prepared: (() => void)[] = [];
  // Each preparation hangs until the test calls its entry in `prepared`, so the queue can be
  // changed at exactly that point.
  const beforePrompt = () => new Promise<void>((resolve) => void prepared.push(resolve));
  const { driver, server, startThread } = await startDriver({ beforePrompt });
  const { ref, events } = await startThread();
  const sending = driver.sendUserMessage(ref, { text: 'One' });
  await until(() => prepared.length === 1);
  await driver.replaceQueuedMessages(ref, [queued('not that'), queued('to Mr Pryce'), queued('after')]);
  prepared[0]!();
  await sending;
  await until(() => prepared.length === 2);
  // The second preparation is for "not that", which is taken back here while it is still being
  // prepared. The message behind it is then held, so letting the preparation end must send
  // nothing.
  await driver.replaceQueuedMessages(ref, [queued('to Mr Pryce'), queued('after')]);
  await driver.holdQueuedMessages(ref, 'id-to Mr Pryce');
  prepared[1]!();
  await until(() => story(events).at(-1) === 'sessionUpdated idle +to Mr Pryce +after');
  const corrected = { ...queued('to Mr Pryce'), text: 'to his solicitors' };
  await driver.replaceQueuedMessages(ref, [corrected, queued('after')]);
  await driver.holdQueuedMessages(ref);
  // Entries 2 and 3 are the preparations for the corrected message and for "after".
  for (const next of [2, 3]) {
    await until(() => prepared.length > next);
    prepared[next]!();
  }
  // Four preparations but three requests, as the one for the withdrawn message led to none.
  await until(() => server.requests.length === 3 && story(events).at(-1) === 'runCompleted idle');
  const said = server.requests.map((request) => request.messages.at(-1)?.text);
  expect(said).toEqual(['One', 'to his solicitors', 'after']);
});

test('a thread whose file was cut in half says where something is missing, and goes on', async () => {
  const { driver, server, startThread } = await startDriver();
  server.script('The rent is due on the first.', 'It was paid late.', 'Three days.');
  const { ref } = await startThread();
  await driver.sendUserMessage(ref, { text: 'When is it due?' });
  await driver.sendUserMessage(ref, { text: 'Was it paid?' });
  const path = (await driver.getSessionFilePath(ref))!;
  const text = readFileSync(path, 'utf8');
  // Cuts the file five characters into the second question, behind "Was i". The rest of that
  // question and its answer are gone.
  writeFileSync(path, text.slice(0, text.indexOf('Was it paid') + 5));
  const missing = "Something that was said here can't be read. The file of this thread is damaged.";
  const rows = async () =>
    (await driver.getTranscript(ref)).map((item) =>
      item.kind === 'message' ? item.text : item.kind === 'activity' && item.label,
    );
  expect(await rows()).toEqual(['When is it due?', 'The rent is due on the first.', missing]);
  await driver.sendUserMessage(ref, { text: 'By how much?' });
  // The new question must not be lost together with the cut piece in front of it. The notice stays
  // where the gap is, and the answer is the third of the script, since the second was used before
  // the cut.
  expect((await rows()).slice(2)).toEqual([missing, 'By how much?', 'Three days.']);
});

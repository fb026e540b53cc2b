/*
 * Drives whole threads through the driver against a scripted model server and then looks at
 * transcripts, lists and the files on disk. `start` makes a server and a driver for each test and
 * registers their shutdown; `restart` puts another driver on the same folder, as a new launch of
 * the program would. Many tests close the first driver, damage or rewrite its files, and check
 * what the next one makes of them. Others put a foreign lease beside a thread, or hold back the
 * work before and after a run to close the thread at an awkward moment.
 */
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { startModelServer } from '../../tests/support/model-server.ts';
import type { ModelServer } from '../../tests/support/model-server.ts';
import { JsonCatalogStore } from './catalog.ts';
import { createTestDriver, partsFor } from './testing/test-driver.ts';
import { queued } from './testing/story.ts';
import type { TestDriver } from './testing/test-driver.ts';
import type { DriverTranscriptItem, SessionRef, SessionTreeNode } from './types.ts';

/** Threads as files: what is found again after a restart, a move, a fork, a crash. */

const ends: (() => Promise<void>)[] = [];
afterEach(async () => {
  // The list is emptied before the first shutdown begins, so one that fails isn't repeated after
  // the next test. They run one by one in the order in which they were added.
  for (const end of ends.splice(0)) await end();
});

type Started = TestDriver & { server: ModelServer; root: string; restart(): Promise<TestDriver> };

async function start(options: Parameters<typeof createTestDriver>[1] = {}): Promise<Started> {
  const server = await startModelServer();
  // A request without tools is taken for one that wants a summary. Any other is answered with the
  // first line of its last message: `two` followed by a list of attached files still gives `Answer
  // to two`.
  server.respond((request) =>
    request.tools.length === 0 ? 'Summary.' : `Answer to ${request.messages.at(-1)?.text.split('\n')[0]}`,
  );
  const test = await createTestDriver(partsFor(server, 'chat'), options);
  const root = join(test.folder, '..');
  mkdirSync(test.folder, { recursive: true });
  // The driver ends before the server that it talks to.
  ends.push(test.end, server.close);
  // The new driver shares folder and server but not the options, and isn't added to `ends`: a test
  // that restarts has to close it itself.
  return { ...test, server, root, restart: () => createTestDriver(partsFor(server, 'chat'), { root }) };
}

/**
 * Keeps the messages and drops tool calls and other items, so that a conversation can be compared
 * as a plain list.
 */
const texts = (items: readonly DriverTranscriptItem[]) =>
  items.flatMap((item) => (item.kind === 'message' ? [item.text] : []));

/**
 * Each question waits for its answer before the next is sent, so two questions give four messages
 * in a fixed order.
 */
async function talk({ driver, startThread }: TestDriver, ...questions: string[]): Promise<SessionRef> {
  const { ref } = await startThread({ title: 'Lease' });
  for (const text of questions) await driver.sendUserMessage(ref, { text });
  return ref;
}

// `null` and the list with a 7 are valid JSON and must be recognised as damaged by their shape;
// the one that stops midway can't be parsed at all.
test.each(['', 'null', '{"workspaces": 7}', '{"works'])(
  'a damaged list of projects (%j) comes back from its copy, and without one from the threads',
  async (damaged) => {
    const test = await start();
    const ref = await talk(test, 'one');
    // Leaves the display name out: the threads can bring back a project's id and path, but not the
    // name that it was given.
    const projects = async ({ driver }: Pick<typeof test, 'driver'>) =>
      (await driver.listWorkspaces()).map(({ workspaceId, path }) => [workspaceId, path]);
    const before = await projects(test);
    // The new name stands only in the list and its copy, so finding it after the damage proves
    // that the copy was read.
    await test.driver.renameWorkspace(ref.workspaceId, 'Oak Street');
    await test.driver.close();
    const list = join(test.root, 'catalogs.json');
    writeFileSync(list, damaged);
    const next = await test.restart();
    expect(await next.driver.listWorkspaces()).toMatchObject([{ displayName: 'Oak Street' }]);
    // A list that its copy could replace is no problem to tell anybody about.
    expect(next.driver.catalogProblem).toBeUndefined();
    await next.driver.close();

    writeFileSync(list, damaged);
    // With the copy gone too, the projects have to be put together from the threads, and this time
    // the loss is told.
    writeFileSync(`${list}.bak`, damaged);
    const last = await test.restart();
    expect(await projects(last)).toEqual(before);
    expect(last.driver.catalogProblem).toMatch(/^The list of projects was damaged/);
    expect(await last.driver.getTranscript(ref)).toHaveLength(2);
    await last.driver.close();
  },
);

test('a list of projects from a later version is told and left alone, while one goes on working', async () => {
  const test = await start();
  const ref = await talk(test, 'one');
  await test.driver.close();
  const list = join(test.root, 'catalogs.json');
  const later = '{"version":2,"projects":{"Oak Street":{}},"workspaces":{}}';
  writeFileSync(list, later);
  const next = await test.restart();
  await next.driver.sendUserMessage(ref, { text: 'two' });
  expect(next.driver.catalogProblem).toMatch(/newer version of Corvelane/);
  expect(await next.driver.listSessions()).toMatchObject([{ previewSnippet: 'Answer to two' }]);
  await next.driver.close();
  // Compared after the close, so that a write that comes as late as that would be noticed too. The
  // list has to be the same to the last character.
  expect(readFileSync(list, 'utf8')).toBe(later);
});

test('a restart finds everything again', async () => {
  const test = await start();
  const { driver } = test;
  // 90,000 bytes become 120,000 characters of base64. The thread's file is expected to stay below
  // 20,000 bytes further down, which is possible only if the picture is kept outside it.
  const picture = Buffer.alloc(90_000, 7).toString('base64');
  const ref = await talk(test, 'one');
  const image = { kind: 'image' as const, data: picture, mimeType: 'image/png', name: 'scan.png' };
  await driver.sendUserMessage(ref, {
    text: 'two',
    attachments: [image, { kind: 'file', fsPath: '/a/b.txt', mimeType: 'text/plain', name: 'b.txt' }],
  });
  // The model gets the picture itself, but of the other file only the path, added to the text.
  expect(test.server.requests.at(-1)?.messages.at(-1)).toMatchObject({
    text: 'two\n\nAttached files:\n- /a/b.txt',
    images: 1,
  });
  await driver.renameSession(ref, ' Lease of Oak Street ');
  await driver.archiveSession(ref);
  await driver.setSessionThinkingLevel(ref, 'high');
  // Both are taken before the close, as the measure for what the next driver finds. The blanks
  // around the new title are expected to be gone by then.
  const [before, transcript] = [await driver.listSessions(), await driver.getTranscript(ref)];
  await driver.close();
  // The list of projects is lost as well: the folder brings its threads back.
  rmSync(join(test.root, 'catalogs.json'));

  const { driver: next } = await test.restart();
  expect(await next.listSessions()).toEqual(before);
  expect(before).toMatchObject([{ title: 'Lease of Oak Street', status: 'idle', previewSnippet: 'Answer to two' }]);
  expect(before[0]?.archivedAt).toBeTruthy();
  expect(await next.getTranscript(ref)).toEqual(transcript);
  // Index 2 is the second question, after the first one and its answer.
  expect(transcript[2]).toMatchObject({ attachments: [{ data: picture }, { fsPath: '/a/b.txt' }] });
  expect(await next.openSession(ref)).toMatchObject({
    config: { provider: 'test', modelId: 'scripted', thinkingLevel: 'high' },
    queuedMessages: [],
  });
  expect(statSync((await next.getSessionFilePath(ref)) ?? '').size).toBeLessThan(20_000);
  await next.close();
});

test('a torn last line, a lost picture and a file from a newer version', async () => {
  const test = await start();
  const ref = await talk(test, 'one');
  await test.driver.close();
  const path = join(test.root, 'home/sessions', ref.workspaceId, `${ref.sessionId}.jsonl`);
  appendFileSync(path, '{"type":"hologram","id":"h1","parentId":null,"timestamp":"2030"}\n');
  const text = readFileSync(path, 'utf8').replace('"version":1', '"version":9');
  // Hangs the unknown entry below the one before it: the expression finds the id in the line that
  // precedes `h1`. The conversation then leads through an entry that this version can't read, and
  // must not break off there.
  writeFileSync(
    path,
    text.replace(
      '"id":"h1","parentId":null',
      `"id":"h1","parentId":${JSON.stringify(/"id":"([^"]+)"[^\n]*\n[^\n]*h1/.exec(text)?.[1])}`,
    ),
  );
  // There is no line break at the end, as when the program is killed while writing. The next entry
  // must not be glued to this remainder.
  appendFileSync(path, '{"type":"message","id":"torn","mess');

  const { driver } = await test.restart();
  expect(await driver.getSessionSchemaInfo(ref)).toEqual({ writtenByNewerRuntime: true });
  await driver.sendUserMessage(ref, { text: 'two' });
  await driver.close();
  // Only a further restart shows that what was written after the torn line can be read back.
  const { driver: third } = await test.restart();
  expect(texts(await third.getTranscript(ref))).toEqual(['one', 'Answer to one', 'two', 'Answer to two']);
  await third.close();
  // Without its first line the thread is still known by the name of its file.
  writeFileSync(path, readFileSync(path, 'utf8').replace(/^.*/, 'torn'));
  // The expression has no flags, so it replaces the first line alone; all four messages have to
  // survive that.
  const { driver: headless } = await test.restart();
  expect(texts(await headless.getTranscript(ref))).toHaveLength(4);
  truncateSync(path, 0);
  await headless.close();
  // Set up before the restart, because the warning is expected while the driver starts.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { driver: fourth } = await test.restart();
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("The conversation's file is damaged"));
  warn.mockRestore();
  // An emptied file and a missing one are different failures, and each has to be told in its own
  // words.
  await expect(fourth.getTranscript(ref)).rejects.toThrow("The conversation's file is damaged");
  rmSync(path);
  await expect(fourth.openSession(ref)).rejects.toThrow('The file of this conversation is missing');
  await fourth.close();
});

test('a thread goes on after a later version has said things in it that this one does not know', async () => {
  const test = await start();
  const ref = await talk(test, 'one');
  await test.driver.close();
  const path = join(test.root, 'home/sessions', ref.workspaceId, `${ref.sessionId}.jsonl`);
  const answer = { provider: 'test', modelId: 'scripted', stopReason: 'stop' };
  const output = { content: [{ type: 'beam', light: 1 }] };
  // Something unknown at each level: an attachment, a piece of an answer, the output of a tool,
  // and a whole role. The known parts beside them, `Look` and `Seen`, still have to show.
  const messages = [
    { role: 'user', text: 'Look', attachments: [{ kind: 'hologram', beam: 1 }] },
    {
      role: 'assistant',
      ...answer,
      content: [
        { type: 'hologram', beam: 1 },
        { type: 'text', text: 'Seen' },
      ],
    },
    { role: 'toolResult', callId: 'c', toolName: 'project', isError: false, output },
    { role: 'projector', beam: 1 },
  ];
  const line = (message: object, index: number) =>
    `${JSON.stringify({ type: 'message', id: `new-${index}`, parentId: null, timestamp: '2030', message })}\n`;
  // The new lines name a parent that doesn't exist. They are expected to join what stands before
  // them, which is why the tree below must have a single root.
  const before =
    readFileSync(path, 'utf8') + messages.map(line).join('').replaceAll('"parentId":null', '"parentId":"?"');
  writeFileSync(path, before);
  const { driver } = await test.restart();
  await driver.sendUserMessage(ref, { text: 'two' });
  expect(texts(await driver.getTranscript(ref))).toEqual([
    'one',
    'Answer to one',
    'Look',
    'Seen',
    'two',
    'Answer to two',
  ]);
  expect((await driver.getSessionTree(ref)).roots).toHaveLength(1);
  await driver.close();
  // Going on may only add to the file. Lines that this version doesn't understand stay there
  // character for character, for the version that does.
  expect(readFileSync(path, 'utf8').startsWith(before)).toBe(true);
});

test('a damaged line in the middle hides nothing but itself', async () => {
  const test = await start();
  const ref = await talk(test, 'one', 'two');
  await test.driver.close();
  const path = join(test.root, 'home/sessions', ref.workspaceId, `${ref.sessionId}.jsonl`);
  // Hits the question alone: its answer contains `Answer to two`, which the expression doesn't
  // match. The answer loses its parent that way and must still follow the first pair.
  writeFileSync(path, readFileSync(path, 'utf8').replace(/^.*"text":"two".*$/m, '\0\0\0'));
  const { driver } = await test.restart();
  expect(texts(await driver.getTranscript(ref))).toEqual(['one', 'Answer to one', 'Answer to two']);
  await driver.close();
});

test('a thread that another process works on is left alone, and followed afterwards', async () => {
  const test = await start();
  const ref = await talk(test, 'one');
  const path = (await test.driver.getSessionFilePath(ref)) ?? '';
  // The parent process is certainly alive and certainly not this one, which makes it a believable
  // holder on the same machine.
  const lease = { surface: 'cli', pid: process.ppid, hostname: hostname(), id: 'x', renewedAt: Date.now() };
  writeFileSync(`${path}.lease`, JSON.stringify(lease));
  const refusal = { code: 'SESSION_LEASED', holder: { surface: 'cli', pid: process.ppid, hostname: hostname() } };
  await expect(test.driver.openSession(ref)).rejects.toMatchObject(refusal);
  await expect(test.driver.sendUserMessage(ref, { text: 'two' })).rejects.toMatchObject(refusal);
  await expect(test.driver.renameSession(ref, 'X')).rejects.toMatchObject(refusal);
  // Reading stays possible while opening, sending and renaming are refused.
  expect(texts(await test.driver.getTranscript(ref))).toEqual(['one', 'Answer to one']);
  // A holder that is gone, or silent for too long, holds nothing.
  for (const dead of [{ pid: 999_999_999 }, { renewedAt: Date.now() - 61_000 }, { renewedAt: Date.now() + 61_000 }]) {
    // The last two keep the living process, so the time alone decides. A lease renewed 61 seconds
    // in the future counts as little as one that is 61 seconds old.
    writeFileSync(`${path}.lease`, JSON.stringify({ ...lease, ...dead }));
    await test.driver.openSession(ref);
  }
  const other = await test.restart();
  await other.driver.sendUserMessage(ref, { text: 'from elsewhere' });
  await other.driver.close();
  // The first driver's list knows nothing yet of what was said through the other one; this makes
  // it look at the files again.
  await test.driver.reconcileWorkspace(ref.workspaceId);
  expect((await test.driver.listSessions())[0]?.previewSnippet).toBe('Answer to from elsewhere');
  // One entry for each event, true if the event says that the change came from elsewhere.
  const news: boolean[] = [];
  test.driver.subscribe(ref, (event) => news.push('changedElsewhere' in event));
  await test.driver.sendUserMessage(ref, { text: 'here again' });
  await test.driver.sendUserMessage(ref, { text: 'and again' });
  // Whoever shows the thread is told before the run begins, and not because of what was written here.
  expect(news.indexOf(true)).toBe(0);
  // First and last place are both 0: exactly one such event, ahead of all that the two questions
  // set off.
  expect(news.lastIndexOf(true)).toBe(0);
  expect(texts(await test.driver.getTranscript(ref)).filter((text) => !text.startsWith('Answer'))).toEqual([
    'one',
    'from elsewhere',
    'here again',
    'and again',
  ]);
  expect(existsSync(`${path}.lease`)).toBe(false);
});

test('a process that stood still for too long stops writing when it was overtaken', async () => {
  // Only intervals are faked, so the test can move them on by hand while timeouts and the talk
  // with the server go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  // Added before `start` adds its own, so the real intervals are back when driver and server shut
  // down.
  ends.push(async () => void vi.useRealTimers());
  const test = await start();
  const { driver } = test;
  const ref = await talk(test, 'one');
  const path = (await driver.getSessionFilePath(ref)) ?? '';
  test.server.respond(() => ({ endless: 'x' }));
  const { completion } = await driver.beginUserMessage(ref, { text: 'two' });
  const other = { surface: 'cli', pid: process.ppid, hostname: hostname(), id: 'other', renewedAt: Date.now() };
  // Overwrites the lease while the run is going on, as another process would after this one had
  // been silent for too long.
  writeFileSync(`${path}.lease`, JSON.stringify(other));
  const before = readFileSync(path, 'utf8');
  vi.advanceTimersByTime(10_000);
  // Resolves rather than rejects: a run that lost its file ends as cancelled, not as failed.
  await completion;
  // Nothing of the endless answer may reach the file, though the text that arrives is noted at an
  // interval of its own during a run. The other one's lease has to be left alone as well.
  expect(readFileSync(path, 'utf8')).toBe(before);
  expect(JSON.parse(readFileSync(`${path}.lease`, 'utf8'))).toEqual(other);
  // When the other one has finished, this one takes its turn again.
  rmSync(`${path}.lease`);
  test.server.respond(() => 'Fine.');
  await driver.sendUserMessage(ref, { text: 'three' });
  // `two` was written before the file was lost and stays, without an answer.
  expect(texts(await driver.getTranscript(ref))).toEqual(['one', 'Answer to one', 'two', 'three', 'Fine.']);
});

test('forks', async () => {
  const test = await start();
  const { driver, workspace: targetWorkspace } = test;
  const ref = await talk(test, 'one', 'two');
  const fork = async (options: object) => {
    const { snapshot, selectedText } = await driver.forkSession(ref, { targetWorkspace, ...options });
    return {
      title: snapshot.title,
      texts: texts(await driver.getTranscript(snapshot.ref)),
      ...(selectedText ? { selectedText } : {}),
    };
  };
  // This index counts questions and answers alike: 0 is `one`, 1 is its answer, and `after`
  // includes it.
  expect(await fork({ sourceMessageIndex: 1, position: 'after' })).toEqual({
    title: 'Lease (2)',
    texts: ['one', 'Answer to one'],
  });
  // This index counts questions alone, so 1 is `two`. The fork ends before it and hands its text
  // back to be edited.
  expect(await fork({ userMessageIndex: 1 })).toEqual({
    title: 'Lease (2)',
    texts: ['one', 'Answer to one'],
    selectedText: 'two',
  });
  // The conversation has four messages, so there is no index 9.
  await expect(driver.validateForkSession(ref, { targetWorkspace, sourceMessageIndex: 9 })).rejects.toThrow(
    'no longer part of the conversation',
  );
  // The thread and its two forks; the refused check has made none.
  expect(await driver.listSessions()).toHaveLength(3);
});

test('an answer goes with the results of its calls, into a fork and back in the tree', async () => {
  const test = await start();
  const { driver, server, workspace: targetWorkspace } = test;
  // The first request holds just the question and gets a text with two calls. The next one carries
  // their results and gets the final answer.
  server.respond((request) =>
    request.messages.length > 1 ? 'Empty.' : { pieces: ['I look.', { tool: 'ls' }, { tool: 'ls' }] },
  );
  const ref = await talk(test, 'one');
  const listed = (items: readonly DriverTranscriptItem[]) =>
    items.map((item) => (item.kind === 'tool' ? item.status : item.kind === 'message' ? item.text : item.label));
  const { snapshot } = await driver.forkSession(ref, { targetWorkspace, sourceMessageIndex: 1, position: 'after' });
  const whole = ['one', 'I look.', 'success', 'success'];
  expect(listed(await driver.getTranscript(snapshot.ref))).toEqual(whole);
  const answer = (await driver.getTranscript(ref)).find((item) => item.kind === 'message' && item.text === 'I look.');
  if (answer?.kind !== 'message') throw new Error('There is no answer.');
  // Going back to the same answer must keep the results too, and leaves out only `Empty.`, which
  // came later.
  await driver.navigateSessionTree(ref, answer.id, { summarize: false });
  expect(listed(await driver.getTranscript(ref))).toEqual(whole);
});

test('a move keeps listeners, and a crash in the middle of it is put right', async () => {
  const test = await start();
  const { driver } = test;
  const { workspace: target } = await driver.syncWorkspace(join(test.root, 'other'));
  const { ref, events } = await test.startThread();
  await driver.sendUserMessage(ref, { text: 'one' });
  const moved = await driver.moveSession(ref, target);
  expect(moved.ref).toEqual({ workspaceId: target.workspaceId, sessionId: ref.sessionId });
  // Nothing has crashed here. A move stays on record until it is finished, and this record is what
  // a crash would leave behind.
  expect(await driver.recoverSessionMoves()).toEqual([{ sourceRef: ref, targetRef: moved.ref }]);
  await driver.sendUserMessage(moved.ref, { text: 'two' });
  // The listener subscribed under the old name and was never moved by the test; the event reaches
  // it with the new one.
  expect(events.at(-1)).toMatchObject({ type: 'runCompleted', sessionRef: moved.ref });
  expect(events.some((event) => event.type === 'sessionClosed')).toBe(false);
  await driver.finishSessionMove(ref);
  expect(await driver.recoverSessionMoves()).toEqual([]);
  expect((await driver.listSessions()).map((session) => session.workspaceId)).toEqual([target.workspaceId]);
  await expect(driver.openSession(ref)).rejects.toThrow('no longer in the list');
});

test('the tree: taking a prompt back, with a summary of what was left', async () => {
  const test = await start();
  const { driver, server } = test;
  const ref = await talk(test, 'one', 'two');
  const nodes = async () => {
    // Lists a node before its children, so the whole tree can be searched as one flat list.
    const below = (node: SessionTreeNode): SessionTreeNode[] => [node, ...node.children.flatMap(below)];
    return (await driver.getSessionTree(ref)).roots.flatMap(below);
  };
  const two = (await nodes()).find((node) => node.preview === 'two');
  // Going to a question means going to the place before it: its text returns to the editor, and
  // the branch that was left is summed up.
  expect(await driver.navigateSessionTree(ref, two?.id ?? '', { summarize: true })).toEqual({ editorText: 'two' });
  expect(texts(await driver.getTranscript(ref))).toEqual(['one', 'Answer to one', 'Summary.']);
  await driver.sendUserMessage(ref, { text: 'three' });
  // The summary has to reach the model as well, between the old answer and the new question.
  expect(server.requests.at(-1)?.messages.map((message) => message.text)).toEqual([
    'one',
    'Answer to one',
    expect.stringContaining('Summary.'),
    'three',
  ]);
  // Nothing of the other branch is lost.
  const answer = (await nodes()).find((node) => node.preview === 'Answer to two');
  // Going to an answer makes it the end of the conversation, so there is no text to edit.
  expect(await driver.navigateSessionTree(ref, answer?.id ?? '', { summarize: false })).toEqual({});
  expect(texts(await driver.getTranscript(ref))).toEqual(['one', 'Answer to one', 'two', 'Answer to two']);
  expect((await driver.getSessionTree(ref)).leafId).toBe(answer?.id);
  await expect(driver.navigateSessionTree(ref, 'nowhere', { summarize: false })).rejects.toThrow(
    'no longer part of the conversation',
  );
});

test('a thread that is closed while its run is prepared says nothing more', async () => {
  const prepared: (() => void)[] = [];
  // The preparation hangs until the test resolves it, which gives time to close the thread in the
  // middle of it.
  const beforePrompt = () => new Promise<void>((resolve) => void prepared.push(resolve));
  const test = await start({ beforePrompt });
  const { ref, events } = await test.startThread();
  // Not awaited here, as it can't settle before the thread is closed.
  const sending = test.driver.sendUserMessage(ref, { text: 'one' });
  await vi.waitFor(() => expect(prepared).toHaveLength(1));
  await test.driver.removeWorkspace(test.workspace.workspaceId);
  // The application's work finishes after the close. The question must not be written because of
  // that, and no failed run may be told: the closing is the only event.
  prepared[0]?.();
  await expect(sending).rejects.toThrow('The conversation was closed.');
  expect(events.map((event) => event.type)).toEqual(['sessionClosed']);
  expect(await test.driver.listSessions()).toEqual([]);
});

test('a thread that is closed while the end of its run is reported answers nothing more', async () => {
  const reported: (() => void)[] = [];
  // The preparation is over at once, but the function that it returns for the end of the run
  // hangs.
  const beforePrompt = vi.fn(async () => () => new Promise<void>((resolve) => void reported.push(resolve)));
  const test = await start({ beforePrompt });
  const { ref } = await test.startThread();
  const { completion } = await test.driver.beginUserMessage(ref, { text: 'one' });
  await test.driver.replaceQueuedMessages(ref, [queued('two')]);
  // The run counts as complete although its report still hangs; only what follows it, here the
  // queued message, has to wait for that.
  await completion;
  await test.driver.removeWorkspace(test.workspace.workspaceId);
  reported[0]!();
  // Leaves the queued message enough time to begin a run if the close hadn't prevented it. A
  // second run would call `beforePrompt` again.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(beforePrompt).toHaveBeenCalledOnce();
});

test('workspaces: known once, in order, gone with their runs', async () => {
  const { driver, server, folder, root, startThread, workspace } = await start();
  // All at the same time, one folder twice and one with a slash at its end. Two projects are
  // expected, and `Case` comes first although it isn't the first in this call.
  await Promise.all([
    driver.syncWorkspace(join(root, 'b')),
    driver.syncWorkspace(`${folder}/`, 'Case'),
    driver.syncWorkspace(join(root, 'b')),
  ]);
  expect((await driver.listWorkspaces()).map((entry) => entry.displayName)).toEqual(['Case', 'b']);
  server.respond(() => ({ endless: 'x' }));
  const { ref, events } = await startThread();
  const { completion } = await driver.beginUserMessage(ref, { text: 'Go' });
  // The answer has no end of its own, so `completion` can resolve only because the removal stops
  // the run.
  await driver.removeWorkspace(workspace.workspaceId);
  await completion;
  expect(events.slice(-2).map((event) => event.type)).toEqual(['runCompleted', 'sessionClosed']);
  expect(await driver.listSessions()).toEqual([]);
  // Removing a project takes it off the list but leaves its files, so the thread is found when the
  // folder is added again.
  expect((await driver.syncWorkspace(folder)).sessions).toMatchObject([{ sessionRef: ref }]);
});

test('a thread that was forgotten while nobody looked is there again with its next question', async () => {
  const test = await start();
  const { driver, server } = test;
  const ref = await talk(test, 'one');
  await driver.restSession(ref);
  // Tidying up the list opens none for good.
  await driver.archiveSession(ref);
  await driver.renameSession(ref, 'Old');
  expect(await driver.listSessions()).toMatchObject([{ title: 'Old', archivedAt: expect.any(String) }]);
  // Archiving and renaming opened the thread just for the change; it is closed again, and a
  // listener would have nothing to hang on to.
  expect(() => driver.subscribe(ref, () => {})).toThrow('before listening');
  await driver.sendUserMessage(ref, { text: 'two' });
  expect(texts(await driver.getTranscript(ref))).toEqual(['one', 'Answer to one', 'two', 'Answer to two']);

  server.respond(() => ({ endless: 'word ' }));
  const { completion } = await driver.beginUserMessage(ref, { text: 'three' });
  // Nothing is returned for a thread at work, which means that it wasn't put to rest; the second
  // argument is the message of a failed check.
  expect(driver.restSession(ref), 'one at work stays').toBeUndefined();
  await driver.cancelCurrentRun(ref);
  await completion;
  expect(texts(await driver.getTranscript(ref))).toContain('three');
});

test('the threads of many projects that are found again are listed in a few writes', async () => {
  const test = await start();
  const refs = await Promise.all(
    Array.from({ length: 12 }, async (_, index) => {
      const folder = join(test.root, `case ${index}`);
      mkdirSync(folder);
      const { workspace } = await test.driver.syncWorkspace(folder);
      const { ref } = await test.driver.createSession(workspace, { title: folder });
      await test.driver.sendUserMessage(ref, { text: 'one' });
      return ref;
    }),
  );
  await test.driver.close();
  const list = join(test.root, 'catalogs.json');
  // Keeps the projects but forgets their threads, so each project has to find its own again from
  // the files.
  writeFileSync(list, JSON.stringify({ ...JSON.parse(readFileSync(list, 'utf8')), sessions: [] }));

  const { driver } = await test.restart();
  // Placed on the prototype, because the driver makes its own store. The real method still runs;
  // the spy only counts.
  const write = vi.spyOn(JsonCatalogStore.prototype, 'update');
  await Promise.all(refs.map(({ workspaceId }) => driver.reconcileWorkspace(workspaceId)));
  // Fewer than 6 writes for 12 projects: what is found at about the same time has to be gathered
  // into shared writes, not written project by project.
  expect(write.mock.calls.length).toBeLessThan(refs.length / 2);
  expect(await driver.listSessions()).toHaveLength(refs.length);
  await driver.close();
});

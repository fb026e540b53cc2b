/*
 * Takes one thread through its whole life in the running program, against a model whose answers
 * are scripted. Input goes through fields, buttons and the mouse, while results are read from the
 * program's state with `readThread` and polled until they fit. The steps build on each other and
 * can't be reordered: the six messages in `said` are the measure for the fork and for the moved
 * thread, and the snapshot taken before the stop is the measure for the restart.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience, type RunningApp, startApp } from './support/app.ts';
import { startModelServer } from './support/model-server.ts';
import { pressNamed } from './support/press.ts';

declare const corvelaneApp: CorvelaneApp;

/** What the page's user sees of the selected thread: its messages, and whether the agent is at work. */
async function readThread(page: Page) {
  const [state, selected] = await page.evaluate(() =>
    Promise.all([corvelaneApp.getState(), corvelaneApp.getSelectedTranscript()]),
  );
  const project = state.workspaces.find((workspace) => workspace.id === state.selectedWorkspaceId);
  const session = project?.sessions.find(({ id }) => id === state.selectedSessionId);
  const rows = selected?.transcript ?? [];
  // Rows of another kind than `message` vanish in the `flatMap`, so the comparisons below hold
  // messages only. With no thread selected the names are undefined and the list is empty, and a
  // poll can simply try again.
  return {
    project: project?.name,
    title: session?.title,
    isRunning: session?.status === 'running',
    messages: rows.flatMap((item) => (item.kind === 'message' ? `${item.role}: ${item.text}` : [])),
    waiting: state.queuedComposerMessages.map((message) => message.text),
    draft: state.composerDraft,
    error: state.lastError,
  };
}

/**
 * The text arrives in one piece as input, without key presses, because no key stands for a Chinese
 * character. It goes to whatever has the focus, so the field has to be pressed first.
 */
async function write(page: Page, field: string, text: string): Promise<void> {
  await pressNamed(page, field, 'textbox');
  await page.keyboard.sendCharacter(text);
}

/** Drags the project's thread that is not shown onto another project, in the sidebar. */
async function dragOtherThread(page: Page, from: string, to: string): Promise<void> {
  const project = `section[aria-label="${to}"] .project-row`;
  // Once the fork is drawn, and has made its room.
  const thread = `section[aria-label="${from}"]:has([aria-current]) [data-session-id]:not(:has([aria-current]))`;
  // The locator waits until the row stands still. Boxes that are measured before that would send
  // the mouse to a place the row has left.
  await page.locator(thread).hover();
  const [start, end] = await Promise.all([thread, project].map(async (one) => (await page.$(one))?.boundingBox()));
  if (!start || !end) throw new Error('The sidebar does not show them.');
  await page.mouse.move(start.x + 40, start.y + start.height / 2);
  await page.mouse.down();
  // Ten steps send moves along the way instead of one jump, so the sidebar can follow the drag.
  await page.mouse.move(end.x + 40, end.y + end.height / 2, { steps: 10 });
  // Nobody lets go before the project shows that it takes the thread.
  await page.waitForSelector(`${project}.is-target`);
  await page.mouse.up();
}

test('a thread is started, steered, stopped, forked and moved, and is there again after a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-road-'));
  const [first, second] = [join(folder, '张某诉王某'), join(folder, '顾问单位')];
  await Promise.all([first, second].map((path) => mkdir(path)));
  const server = await startModelServer();
  const places = { userDataDir: join(folder, 'data'), home: join(folder, 'home') };
  let app: RunningApp | undefined = await startApp({ ...places, workspaces: [first, second] });
  // `app` is read when the test ends, not now, so after the restart it is the second program that
  // gets stopped. The folder goes last, once nothing runs in it.
  onTestFinished(async () => {
    await app?.stop();
    await server.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  let page = await app.page();
  // Reads the variable `page` at each call; after the restart the same helpers ask the new window.
  const thread = () => readThread(page);
  const messages = async () => (await thread()).messages;

  // The provider must be there before a default model can name it. The project is found by its
  // name, so its place in the list doesn't matter.
  await page.evaluate(async (baseUrl) => {
    const models = [{ id: 'scripted' }];
    const provider = { providerId: 'firm', baseUrl, apiKey: 'key', credentialAction: 'replace', models } as const;
    await corvelaneApp.setCustomProvider('', provider);
    const { workspaces } = await corvelaneApp.setDefaultModel('', 'firm', 'scripted');
    await corvelaneApp.selectWorkspace(workspaces.find(({ name }) => name === '张某诉王某')!.id);
  }, server.baseUrl);
  // The promise's function runs at once and puts `resolve` into `onSteered`; calling that later
  // lets the first answer go on.
  let onSteered = () => undefined as void;
  const steered = new Promise<void>((resolve) => (onSteered = resolve));
  // Answers are used in this order. The first stays open until `steered` resolves and then calls a
  // tool, which gives the run a point to take in the steering message. The last one has no end of
  // its own and needs the stop.
  server.script(
    { pieces: ['First the ', { wait: steered }, 'facts.', { tool: 'ls', arguments: { path: '.' } }] },
    'Only the facts, then.',
    'The evidence list.',
    { pieces: ['On and on'], endless: ' and on' },
  );

  await pressNamed(page, 'New conversation');
  await write(page, 'New conversation prompt', '起草起诉状');
  await page.keyboard.press('Enter');
  await vi.waitFor(async () => expect((await messages()).at(-1)).toBe('assistant: First the '), patience);

  // Enter alone during a run only queues the message. With Control, the next one goes into the run
  // and overtakes it: `said` has 只写事实 before 再列证据, though it was typed later.
  await write(page, 'Composer', '再列证据');
  await page.keyboard.press('Enter');
  await vi.waitFor(async () => expect((await thread()).waiting).toEqual(['再列证据']), patience);
  await write(page, 'Composer', '只写事实');
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await vi.waitFor(async () => expect((await messages()).at(-1)).toBe('user: 只写事实'), patience);
  onSteered();
  await vi.waitFor(async () => expect(await thread()).toMatchObject({ isRunning: false, waiting: [] }), patience);
  const said = [
    'user: 起草起诉状',
    'assistant: First the facts.',
    'user: 只写事实',
    'assistant: Only the facts, then.',
    'user: 再列证据',
    'assistant: The evidence list.',
  ];
  expect(await messages()).toEqual(said);

  await write(page, 'Composer', '继续');
  await page.keyboard.press('Enter');
  // The first piece is just `On and on`, so the further ` and` shows that the endless part has
  // begun.
  await vi.waitFor(async () => expect((await messages()).at(-1)).toMatch(/^assistant: On and on and/), patience);
  await pressNamed(page, 'Stop run');
  await vi.waitFor(async () => expect((await thread()).isRunning).toBe(false), patience);
  await vi.waitFor(() => expect(server.openAnswers()).toBe(0), patience);

  // The first answer stands further up than what is shown.
  await page.mouse.move(700, 400);
  // The wheel turns whatever lies under the pointer, hence the move before it.
  await page.mouse.wheel({ deltaY: -5000 });
  await pressNamed(page, 'Fork conversation from this point');
  await pressNamed(page, 'Fork conversation');
  // The fork keeps the first question and its answer, two of the six messages.
  await vi.waitFor(async () => expect(await messages()).toEqual(said.slice(0, 2)), patience);

  // The fork is now the thread that is shown, so the original is the one dragged. The move also
  // selects it, which is why the selected thread's project is what changes.
  await dragOtherThread(page, '张某诉王某', '顾问单位');
  await vi.waitFor(async () => expect((await thread()).project).toBe('顾问单位'), patience);
  await write(page, 'Composer', '还没写完');
  await vi.waitFor(async () => expect((await thread()).draft).toBe('还没写完'), patience);
  const before = await thread();
  // Only the first six are compared: 继续 and the answer that was cut off come after them.
  expect(before.messages.slice(0, 6)).toEqual(said);

  await app.stop();
  // No `workspaces` this time: the projects have to come back from what the first run kept in the
  // same folders.
  app = await startApp(places);
  page = await app.page();
  await vi.waitFor(async () => expect(await thread()).toEqual(before), patience);
  const { workspaces } = await page.evaluate(() => corvelaneApp.getState());
  // One thread each: the fork stayed and the original moved. Both sides are sorted, since the
  // order of the projects is not in question.
  expect(workspaces.map(({ name, sessions }) => `${name}: ${sessions.length}`).sort()).toEqual(
    ['张某诉王某: 1', '顾问单位: 1'].sort(),
  );
});

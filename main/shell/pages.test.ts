/*
 * Tests the requests that pages make of the program, from the page's API through to the handlers.
 * Most go through a fake window with a loaded page. Where a caller must look wrong, the raw text
 * is handed to the page's receiver with a false origin. The tests cover who is listened to, which
 * arguments and errors get across, and what becomes of answers and listeners when a page changes.
 */
import { expect, test, vi } from 'vitest';
import type { SessionTreeNode } from '../../common/session-tree.ts';
import { pack } from '../../bridge/values.ts';
import { loadPage, openDesktop } from './testing/open-desktop.ts';

test('a request from a frame, from a foreign page or from a closed window changes nothing', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const { desktop, open, threads } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  await a.app.getState();
  const before = desktop.store.state;
  const request = JSON.stringify({ request: 'corvelane:set-sidebar-collapsed', id: 1000, value: [true] });
  const greeting = JSON.stringify({ hello: 'another page' });
  a.window.page.receive(request, { isMainFrame: false });
  // Were this greeting accepted, the frame would take over the channel. That the page's own
  // request still works further down shows that it wasn't.
  a.window.page.receive(greeting, { isMainFrame: false });
  a.window.page.receive(request, { frameAddress: 'https://elsewhere.example/' });
  // Even the page's own address with a fragment added counts as a different one.
  a.window.page.receive(request, { frameAddress: `${a.window.page.address}#part` });
  b.window.destroy();
  b.window.page.receive(request);
  // Window actions run in this queue. Without waiting for it, a request that had been let through
  // might not have taken effect yet when the state is checked.
  await desktop.windowScopedActionQueue;
  expect(desktop.store.state.sidebarCollapsed).toBe(false);
  expect(desktop.store.state.workspaces).toBe(before.workspaces);
  // Only what is declared so is answered while the page stands still.
  const asked = JSON.stringify({ request: 'corvelane:set-sidebar-collapsed', value: [true] });
  const page = { window: a.window, frameAddress: a.window.page.address, isMainFrame: true };
  // The caller is the real page this time. The request is turned down because it isn't one that
  // may be asked synchronously, and the reply is a packed `undefined`.
  expect(await desktop.pages.receiveSync(page, asked)).toBe(JSON.stringify(pack(undefined)));
  expect(desktop.store.state.sidebarCollapsed).toBe(false);
  // The page itself goes on as if nothing had been.
  expect((await a.app.setSidebarCollapsed(true)).sidebarCollapsed).toBe(true);

  const answers = () =>
    a.window.page.sent.map(({ message }) => JSON.parse(message) as { answer?: number; error?: string });
  const update = JSON.stringify({ request: 'corvelane:update-action', id: 1001, value: ['install'] });
  a.window.page.receive(update, { frameAddress: 'https://elsewhere.example/' });
  // The requests above are dropped without a word, but this one gets a refusal under its own
  // number.
  expect(answers().at(-1)).toEqual({ answer: 1001, error: 'Untrusted update caller' });
});

test('errors arrive with their plain message; those of the case graph with their kind', async () => {
  const { desktop, open } = await openDesktop();
  const { app, legal } = await open();
  // Anchored at both ends, so that no prefix from the transport can slip in around the message.
  await expect(app.openWorkspaceInFinder('nowhere')).rejects.toThrow(/^This project is no longer in the list\.$/);
  // Declared in the test, so the program can't know the class and has to go by the name.
  class GraphConflictError extends Error {
    override name = 'GraphConflictError';
  }
  desktop.pages.handle('legal:graphChange', () => Promise.reject(new GraphConflictError('图已更新')));
  await expect(legal.graphChange('case', { expectedCaseCommit: 0, reason: '', changes: [] })).rejects.toThrow(
    /^GraphConflictError: 图已更新$/,
  );
});

test('case requests send no more than they may', async () => {
  const { desktop, open } = await openDesktop();
  const { legal } = await open();
  // Returns the arguments that reached the handler, which shows how many were let through for each
  // request.
  const echo = (_window: unknown, ...args: unknown[]) => args;
  for (const name of ['getGraphActivationStatus', 'resolveHistoricalReference', 'list']) {
    desktop.pages.handle(`legal:${name}`, echo);
  }
  const ask = legal as unknown as Record<string, (...args: unknown[]) => Promise<unknown[]>>;
  expect(await ask['getGraphActivationStatus']!(1, 2)).toEqual([]);
  expect(await ask['resolveHistoricalReference']!(1, 2, 3)).toEqual([1, 2]);
  // `toStrictEqual` tells an `undefined` in the middle from a gap, so the arguments behind it must
  // keep their places.
  expect(await ask['list']!(1, undefined, 3)).toStrictEqual([1, undefined, 3]);
});

test('a page that loads anew hears nothing that was meant for the one before it', async () => {
  const { desktop, open, threads } = await openDesktop();
  const { app, window } = await open(threads[0]);
  await app.getState();
  let answer = (_text: string) => undefined as void;
  desktop.pages.handle('corvelane:ping', () => new Promise((resolve) => (answer = resolve)));
  const lost = vi.fn();
  // Given for success and failure alike: the old page's promise must not settle in either way.
  app.ping().then(lost, lost);
  // Answered in order: by now the first page's question has arrived.
  await app.getThemeMode();

  const next = loadPage(window).app;
  const state = await next.getState();
  expect(state.workspaces[0]?.sessions).toHaveLength(3);
  // Ends the first page's request after the second has connected. The round trip that follows
  // gives a stray answer time to show up among the sent messages.
  answer('late');
  await next.getThemeMode();
  expect(window.page.sent.map(({ message }) => message).join()).not.toContain('late');
  expect(lost).not.toHaveBeenCalled();
});

test('the tree of a very long thread arrives whole', async () => {
  const { driver, open, threads } = await openDesktop();
  const { app } = await open(threads[0]);
  let node: SessionTreeNode = { id: 'last', kind: 'message', title: 'last', children: [] };
  // Each turn wraps the tree in another parent, which gives 20,001 levels. Code that goes down it
  // by recursion, such as `JSON.stringify`, risks running out of stack.
  for (let depth = 0; depth < 20_000; depth++) node = { id: `${depth}`, kind: 'message', title: '', children: [node] };
  driver.tree = { roots: [node], leafId: 'last' };
  const tree = await app.getSessionTree(threads[0]);
  let last = tree.roots[0];
  // A loop for the same reason. Comparing the whole trees with `toEqual` would recurse as well.
  while (last?.children[0]) last = last.children[0];
  expect([last?.id, tree.leafId]).toEqual(['last', 'last']);
});

test('removing a listener leaves the others of the same event', async () => {
  const { desktop, open } = await openDesktop();
  const { app, window } = await open();
  await app.getState();
  const listener = vi.fn();
  app.onWorkspacePicked(listener);
  // The same function is registered twice. Each registration counts for itself, and calling
  // `remove` again must not take the other one away, so one call remains.
  const remove = app.onWorkspacePicked(listener);
  remove();
  remove();
  desktop.pages.send(window, 'onWorkspacePicked', 'case');
  await vi.waitFor(() => expect(listener).toHaveBeenCalledTimes(1));
});

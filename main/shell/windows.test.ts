/*
 * Runs window lifecycles against the desktop that `openDesktop` builds: saving before a close, the
 * wait for a page's draft, the shortcut keys, and what passes on when windows go. Each test opens
 * windows, drives them through the page's `app` or the window itself, then checks the desktop's
 * shared maps and store. Closing is asynchronous, so results that come after a save or a message
 * are awaited with `vi.waitFor`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { openDesktop } from './testing/open-desktop.ts';

// A test that fails while the clock is faked would otherwise leave it faked for the next one.
afterEach(() => void vi.useRealTimers());

test('a window closes when the words typed last are saved', async () => {
  const { desktop, open, threads } = await openDesktop();
  const { app, window } = await open(threads[0]);
  await open(threads[1]);
  app.onComposerDraftFlushRequested(async () => {
    await app.updateComposerDraft('last words');
  });
  await app.getState();
  window.close();
  // The second close comes while the first is still saving: it is prevented too, but starts no
  // second save.
  window.close();
  expect(window.isDestroyed()).toBe(false);
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  // The draft belongs to the thread of the window that closes, though the window opened after it
  // shows another.
  expect(desktop.store.sessions.at('case:one').draft).toBe('last words');
  expect(desktop.appWindows.size).toBe(1);
});

test('a page that can’t save its draft, or never answers, keeps its window open no longer than two seconds', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { open } = await openDesktop();
  const failing = await open();
  const silent = await open();
  failing.app.onComposerDraftFlushRequested(() => {
    throw new Error('The draft is gone.');
  });
  await Promise.all([failing.app.getState(), silent.app.getState()]);
  failing.window.close();
  await vi.waitFor(() => expect(failing.window.isDestroyed()).toBe(true));
  // The failure is logged and swallowed inside `save`, so the persistence flush still runs and the
  // window still closes.
  expect(logged).toHaveBeenLastCalledWith('corvelane: renderer draft flush failed:', new Error('The draft is gone.'));

  // Faked only now, since the failing window had to close by the real clock. 1999 ms leave the
  // silent page its last millisecond; one more reaches the 2000 of `CLOSE_FLUSH_TIMEOUT_MS`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  silent.window.close();
  await vi.advanceTimersByTimeAsync(1999);
  expect(silent.window.isDestroyed()).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  // `vi.waitFor` would push a fake clock forward by itself. The deadline has passed, and only the
  // remaining saves are awaited.
  vi.useRealTimers();
  await vi.waitFor(() => expect(silent.window.isDestroyed()).toBe(true));
});

test('two who wait for the same page ask it once; only its own word counts', async () => {
  const { flushWindowComposerDraft } = await import('./draft-flush.ts');
  const { desktop, open } = await openDesktop();
  const asked = await open();
  const other = await open();
  let finish = () => undefined as void;
  const flush = vi.fn(() => new Promise<void>((resolve) => (finish = resolve)));
  asked.app.onComposerDraftFlushRequested(flush);
  await Promise.all([asked.app.getState(), other.app.getState()]);
  const ended = vi.fn();
  // The second caller allows 1 ms, yet must still be waiting after the 20 ms below: it joins the
  // request under way instead of ending it early.
  const both = [1000, 1].map((deadline) => flushWindowComposerDraft(desktop, asked.window, deadline).then(ended));
  await vi.waitFor(() => expect(flush).toHaveBeenCalled());
  const requestId = desktop.draftFlushes.get(asked.window.page.id)!.requestId;
  // The right id from the wrong page, then the wrong id from the right page: neither may end the
  // wait.
  other.window.page.receive(JSON.stringify({ flushed: requestId }));
  asked.window.page.receive(JSON.stringify({ flushed: 'an older request' }));
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(ended).not.toHaveBeenCalled();
  finish();
  await Promise.all(both);
  expect(flush).toHaveBeenCalledTimes(1);
});

test('the keys of a window open another one on the same thread, a folder, and the page’s commands', async () => {
  const { desktop, shell, open, threads } = await openDesktop();
  const { app, window } = await open(threads[1]);
  const commands: string[] = [];
  const picked: string[] = [];
  app.onCommand((command) => commands.push(command));
  app.onWorkspacePicked((workspaceId) => picked.push(workspaceId));
  await app.getState();

  await app.setTerminalFocused(true);
  await app.ping();
  // False means that the key was not taken, so a focused terminal keeps it.
  expect(window.page.press({ key: 'n' })).toBe(false);
  await app.setTerminalFocused(false);
  await app.ping();

  expect(window.page.press({ key: 'n', code: 'KeyN' })).toBe(true);
  await vi.waitFor(() => expect(shell.windows).toHaveLength(2));
  // The shell has the window before `followWindow` gives it a view, so the view needs a wait of
  // its own.
  await vi.waitFor(() =>
    expect(desktop.windowViews.get(shell.windows[1]!.page.id)).toMatchObject({ selectedSessionId: 'two' }),
  );
  window.page.press({ key: 'O', code: 'KeyO', shift: true });
  window.page.press({ key: ',', code: 'Comma' });
  expect(window.page.press({ key: 'v', code: 'KeyV' })).toBe(false);
  await vi.waitFor(() => expect(commands).toEqual(['open-new-thread', 'open-settings']));

  // The answer must be ready before the key opens the dialog.
  shell.answers.folders.push(desktop.store.userDataDir);
  window.page.press({ key: 'o', code: 'KeyO' });
  await vi.waitFor(() => expect(picked).toEqual(['case']));
  // The newer window is the main one by now, so this parent shows that the asking window comes
  // first.
  expect(shell.dialogs).toMatchObject([{ title: 'Open a project folder', parent: window }]);
  expect((await app.getState()).activeView).toBe('new-thread');
});

test('the window that remains becomes the main one, and the terminals end with the last', async () => {
  const { desktop, open, threads } = await openDesktop();
  const first = await open(threads[0]);
  const second = await open(threads[1]);
  const terminals = { disposePageTerminals: vi.fn(), dispose: vi.fn() };
  desktop.terminalService = terminals as never;
  // `destroy` skips the saving that `close` would start. The second window was followed last and
  // is therefore the main one, so the store has to move back to the first, from 'two' to 'one'.
  second.window.destroy();
  expect(desktop.mainWindow).toBe(first.window);
  expect(desktop.store.state.selectedSessionId).toBe('one');
  expect(terminals.dispose).not.toHaveBeenCalled();
  first.window.destroy();
  // Each page's terminals end with its window; the service as a whole ends only when `appWindows`
  // is empty.
  expect(terminals.disposePageTerminals.mock.calls).toEqual([[second.window.page.id], [first.window.page.id]]);
  expect(terminals.dispose).toHaveBeenCalled();
});

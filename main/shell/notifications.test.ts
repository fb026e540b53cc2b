/*
 * Drives the real notification services against a fake shell and checks what the user would see.
 * Each test starts from a fresh desktop on which only the two notification services are started.
 * Session events go through the store as they do when the driver reports them, and the results are
 * read from the shell's list of notifications. Notifications appear some time after the event, so
 * expectations are mostly polled with `vi.waitFor`.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SessionRef } from '../../common/state.ts';
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import { readBuildSettings } from '../build-settings.ts';
import { emitSessionEvent } from '../store/publishing.ts';
import { serviceMakers } from './service-makers.ts';
import { startServices } from './start-services.ts';
import { openDesktop, type OpenDesktop } from './testing/open-desktop.ts';

let opened: OpenDesktop;
/**
 * Filled by `startServices`, emptied by running each entry after the test, so that no listener or
 * timer of one test reaches into the next.
 */
let stops: (() => void)[];

beforeEach(async () => {
  vi.stubEnv('CORVELANE_TEST_MODE', '');
  opened = await openDesktop();
  stops = [];
  const { createNotificationPermission, createNotifications } = serviceMakers(opened.desktop, readBuildSettings());
  const makers = {
    createNotificationPermission: createNotificationPermission!,
    createNotifications: createNotifications!,
  };
  // Only these two makers are passed, not the full set from `serviceMakers`.
  await startServices({ desktop: opened.desktop, stops }, makers, readBuildSettings(), {});
});
afterEach(() => {
  for (const stop of stops) stop();
  vi.unstubAllEnvs();
});

type Happening =
  | { type: 'runCompleted'; runId?: string; isCancelled?: boolean }
  | { type: 'runFailed'; error: { message: string } }
  | { type: 'hostUiRequest'; request: object };

/**
 * Emits a session event as the store would get it from the driver. The snapshot's title differs
 * from the thread's own on purpose: the expected texts show that a completion uses "Title of two",
 * while a failure or a question uses "two".
 */
async function happen(sessionRef: SessionRef, what: Happening): Promise<void> {
  const snapshot = { title: `Title of ${sessionRef.sessionId}` };
  const event = { sessionRef, timestamp: '', snapshot, ...what } as unknown as SessionEvent;
  await emitSessionEvent(opened.desktop.store, event, opened.desktop.store.state);
}
/** What stands on the screen. */
const onScreen = () =>
  opened.shell.notifications.filter(({ closed }) => !closed).map(({ title, body }) => `${title}: ${body}`);

test('a thread that nobody watches is told of once, until somebody looks at it', async () => {
  const { open, threads, desktop, shell } = opened;
  const a = await open(threads[0]);
  await open(threads[1]);
  // Opening the second window came last, so the first must be focused again. Thread one is then
  // being watched, and thread two is open but in a window without focus.
  a.window.focus();
  await happen(threads[0], { type: 'runCompleted', runId: '1' });
  await happen(threads[1], { type: 'runCompleted', runId: '1' });
  // The same run reported twice must give one notification. Together with the watched thread one
  // and the cancelled run of thread three, four events leave a single text on the screen.
  await happen(threads[1], { type: 'runCompleted', runId: '1' });
  await happen(threads[2], { type: 'runCompleted', runId: '2', isCancelled: true });
  await vi.waitFor(() => expect(onScreen()).toEqual(['Title of two: Agent finished responding']));
  // The failure takes the place of the completion for the same thread, which is why the list below
  // no longer holds "Title of two". Of the two requests, the status is silent and only the
  // confirmation, which needs an answer, is shown.
  await happen(threads[1], { type: 'runFailed', error: { message: 'The disk is full.' } });
  await happen(threads[2], { type: 'hostUiRequest', request: { kind: 'status', key: 'x' } });
  await happen(threads[2], { type: 'hostUiRequest', request: { kind: 'confirm', title: 'Go on?' } });
  await vi.waitFor(() => expect(onScreen()).toEqual(['two: The disk is full.', 'three: Go on?']));

  // Another window's request lends the store its own selection: nobody has looked at that thread.
  const { state } = desktop.store;
  desktop.store.state = { ...state, selectedSessionId: 'two' };
  desktop.store.emit();
  await vi.waitFor(() => expect(onScreen()).toHaveLength(2));
  desktop.store.state = state;

  // Looking at thread three closes its notification and leaves that of thread two. It also takes
  // the focused window away from thread one, whose events count as unwatched from here on.
  await a.app.selectSession(threads[2]);
  await vi.waitFor(() => expect(onScreen()).toEqual(['two: The disk is full.']));
  await a.app.setLanguage('zh-CN');
  await a.app.setNotificationPreferences({ backgroundFailure: false });
  // Failures were just switched off, so this one stays silent, while the completion after it is
  // shown in the new language.
  await happen(threads[0], { type: 'runFailed', error: { message: 'x' } });
  await happen(threads[0], { type: 'runCompleted', runId: '3' });
  await vi.waitFor(() => expect(onScreen().at(-1)).toBe('Title of one: Agent 已完成回复'));
  // Closed ones count too: completion and failure of two, question of three, completion of one.
  expect(shell.notifications).toHaveLength(4);
});

test('a click brings up the thread in a window that is there, whatever became of the others', async () => {
  const { open, threads, shell } = opened;
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  await happen(threads[2], { type: 'runCompleted', runId: '1' });
  await vi.waitFor(() => expect(onScreen()).toHaveLength(1));
  // The window opened last is gone and the other is minimized, so the click has to restore and
  // focus a window that shows a different thread, then select thread three in it. Being looked at
  // closes the notification.
  b.window.destroy();
  a.window.minimize();
  shell.notifications[0]!.click();
  await vi.waitFor(() => expect([a.window.isMinimized(), a.window.isFocused()]).toEqual([false, true]));
  expect((await a.app.getState()).selectedSessionId).toBe('three');
  expect(onScreen()).toEqual([]);
});

test('automation finds each notification in a file and none on the screen', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-notifications-'));
  const path = join(folder, 'made', 'log.jsonl');
  // Set after the services were started, so both variables have to be read later than that. The
  // path has blanks around it and a folder that doesn't exist yet: the log must trim the one and
  // create the other.
  vi.stubEnv('CORVELANE_TEST_MODE', 'background');
  vi.stubEnv('CORVELANE_NOTIFICATION_LOG_PATH', ` ${path} `);
  await happen(opened.threads[0], { type: 'runCompleted', runId: '1' });
  // Fails and is tried again until the file exists and holds one complete JSON value. A second
  // line would make the parse fail for good.
  const line = await vi.waitFor(async () => JSON.parse(await readFile(path, 'utf8')) as object);
  expect(line).toMatchObject({
    sessionRef: opened.threads[0],
    title: 'Title of one',
    body: 'Agent finished responding',
  });
  expect(opened.shell.notifications).toEqual([]);
  await rm(folder, { recursive: true });
});

test('the permission is asked for when a running thread is left, and only while nobody has decided', async () => {
  const { open, threads, desktop, shell, driver } = opened;
  const { window, app } = await open(threads[0]);
  // The answer is written to the shell as well, so that later readings of the permission agree
  // with what the user decided.
  const ask = vi.spyOn(window.page, 'requestNotificationPermission').mockImplementation(async () => {
    shell.notificationPermission = 'denied';
    return 'denied';
  });
  shell.notificationPermission = 'default';
  const told = vi.fn();
  await app.getState();
  app.onNotificationPermissionStatusChanged(told);
  // No thread is running yet, so leaving the window only reports the status and asks nothing.
  window.blur();
  window.focus();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('default'));
  expect(ask).not.toHaveBeenCalled();
  // Until the store has subscribed to the session, the driver's events would go unheard and the
  // thread would never show as running.
  await vi.waitFor(() => expect(desktop.store.sessions.of(threads[0]).live.unsubscribe).toBeDefined());
  await driver.beginUserMessage(threads[0], { text: 'Read the lease' });
  await vi.waitFor(() => expect(desktop.store.state.workspaces[0]?.sessions[0]?.status).toBe('running'));
  window.blur();
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith('denied'));
  window.focus();
  window.blur();
  // That something does not happen can't be polled for, so a short wait gives a second question
  // time to appear.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(ask).toHaveBeenCalledTimes(1);
});

test('after the settings were opened a change is looked for, and not for ever', async () => {
  const { open, shell, desktop } = opened;
  const { window } = await open();
  const service = desktop.services.notificationPermission!;
  shell.notificationPermission = 'denied';
  await service.getCurrentStatus();
  // This shell can't open the settings, and the error tells the user where to look. The search for
  // a change begins nevertheless.
  await expect(service.openSystemSettings()).rejects.toThrow('settings of your system');
  vi.useFakeTimers();
  const read = vi.spyOn(window.page, 'readNotificationPermission');
  window.blur();
  window.focus();
  await vi.advanceTimersByTimeAsync(30_000);
  // Pins the number of readings within thirty seconds of fake time.
  expect(read).toHaveBeenCalledTimes(21);
  window.page.crash();
  // A crashed page can't be asked, and the earlier "denied" isn't repeated in its place.
  expect(await service.getCurrentStatus()).toBe('unknown');
  // `afterEach` restores only the environment, so the real clock has to be put back here.
  vi.useRealTimers();
});

/*
 * Starts notifications and updates with makers whose callbacks are caught in local variables, so
 * that the first test can play the system's part: report a permission, report an update state,
 * click a notification. What the windows receive and which of them changes its thread is then read
 * through their own pages. The second test is a plain table for the rule that lets a test name its
 * own update address.
 */
import { expect, test, vi } from 'vitest';
import type { NotificationPermissionStatus, UpdateState } from '../../common/services.ts';
import type { UpdateCheckerOptions } from '../services/update-checker.ts';
import type { ServiceMakers } from './desktop-services.ts';
import { startServices, testUpdateOrigin } from './start-services.ts';
import { openDesktop } from './testing/open-desktop.ts';

const build = {
  version: '1.2.3',
  packaged: true,
  serviceUrl: '',
  updateOrigins: [],
  notificationHelpUrl: '',
  oldShortcutPhrases: [],
  oldBranchPrefixes: [],
};
const idle: UpdateState = {
  status: 'idle',
  currentVersion: '1.2.3',
  automatic: true,
  visible: false,
  installerMode: 'unsupported',
};

test('the services reach all windows, and a clicked notification the one before the user', async () => {
  const { desktop, open, threads } = await openDesktop();
  const a = await open(threads[0]);
  const b = await open(threads[1]);
  a.window.focus();
  // These do nothing until startServices runs the makers below, which put the real callbacks in
  // their place.
  let tellPermission = (_status: NotificationPermissionStatus) => undefined as void;
  let tellUpdate: UpdateCheckerOptions['onState'] = () => undefined;
  let click: (session: (typeof threads)[number]) => Promise<unknown> = async () => undefined;
  const updates = { state: idle, initialize: async () => undefined, start: vi.fn(), dispose: vi.fn() };
  const makers: ServiceMakers = {
    createNotificationPermission: () =>
      ({
        subscribe: (listener: typeof tellPermission) => (tellPermission = listener),
        trackWindow: () => undefined,
        dispose: () => undefined,
      }) as never,
    createNotifications({ openSession }) {
      click = openSession;
      return { start: () => () => undefined, trackWindow: () => undefined } as never;
    },
    createUpdates(options) {
      tellUpdate = options.onState;
      return updates as never;
    },
  };
  const application = { desktop, stops: [] as (() => void)[] };
  await startServices(application, makers, build, {});
  // No argument means no short test delay: the build is packaged, and the empty environment names
  // neither a test mode nor an origin.
  expect(updates.start).toHaveBeenCalledWith();
  expect(await a.app.getUpdateState()).toEqual(idle);

  const told = vi.fn();
  for (const { app } of [a, b]) {
    app.onNotificationPermissionStatusChanged(told);
    app.onUpdateState(told);
  }
  tellPermission('denied');
  tellUpdate({ ...idle, status: 'checking' });
  // Two windows with two events each make four calls. They come through the delayed page bridge,
  // hence the wait.
  await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(4));

  // Even without the focus, a must be the window that takes the clicked thread, while b keeps
  // "two".
  a.window.blur();
  await click(threads[2]);
  expect((await a.app.getState()).selectedSessionId).toBe('three');
  expect((await b.app.getState()).selectedSessionId).toBe('two');
  expect(desktop.mainWindow).toBe(a.window);
  for (const stop of application.stops) stop();
  expect(updates.dispose).toHaveBeenCalled();
});

// The first row alone meets all conditions. The others each break one: a slash after the port, a
// host that only begins with the local address, no test mode, a packaged build.
test.each([
  ['http://127.0.0.1:8080', 'background', false, true],
  ['http://127.0.0.1:8080/', 'background', false, false],
  ['http://127.0.0.1.elsewhere.example:80', 'background', false, false],
  ['http://127.0.0.1:8080', undefined, false, false],
  ['http://127.0.0.1:8080', 'background', true, false],
])('updates from %s in mode %s, packaged %s: %s', (origin, mode, packaged, isAllowed) => {
  const env = { CORVELANE_TEST_UPDATE_ORIGIN: origin, CORVELANE_TEST_MODE: mode };
  expect(testUpdateOrigin({ ...build, packaged }, env)).toBe(isAllowed ? origin : undefined);
});

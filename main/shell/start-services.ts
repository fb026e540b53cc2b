/*
 * Connects notifications and updates to a running desktop, as far as the makers offer them. What
 * the services report goes out to all app windows, and a clicked notification comes back as a
 * thread to be shown. Each service started here leaves its undoing in the application's stops. An
 * update origin for tests, where one is allowed, also decides whether platform and architecture
 * can be overridden and how soon the first check comes.
 */
import { join } from 'node:path';
import type { DesktopEvents } from '../../common/desktop-requests.ts';
import type { SessionRef } from '../../common/state.ts';
import { modelFetch } from '../../runtime-driver/src/models/network.ts';
import type { BuildSettings } from '../build-settings.ts';
import { readAppTestMode } from './test-mode.ts';
import type { Desktop } from './desktop.ts';
import { selectSessionInWindow } from './request-runner.ts';
import type { ServiceMakers } from './desktop-services.ts';
import { openInstaller, type RunningApplication } from './shutdown.ts';
import { getForegroundAppWindow } from './window-views.ts';
import { createAppWindow, presentWindowForUser } from './windows.ts';

const TEST_FIRST_CHECK_MS = 1000;

/** Starts what this version has of notifications and updates. */
export async function startServices(
  application: RunningApplication,
  makers: ServiceMakers,
  build: BuildSettings,
  env: NodeJS.ProcessEnv = process.env,
): Promise<void> {
  const { desktop, stops } = application;
  const { services, store } = desktop;
  // Read at each call and not once here, so that the services get whichever window is the main one
  // by then.
  const getWindow = () => desktop.mainWindow;

  const permission = makers.createNotificationPermission?.(getWindow);
  // Notifications take the permission service as an input, so without it they aren't made either.
  if (permission) {
    services.notificationPermission = permission;
    permission.subscribe((status) => tellAllWindows(desktop, 'onNotificationPermissionStatusChanged', status));
    stops.push(() => permission.dispose());
    const openSession = (session: SessionRef) => openThread(desktop, session);
    const notifications = makers.createNotifications?.({ getWindow, permission, openSession });
    if (notifications) {
      services.notifications = notifications;
      stops.push(notifications.start());
    }
  }

  // Undefined outside a permitted test. The two overrides below then have no effect, even where
  // the environment sets them.
  const testOrigin = testUpdateOrigin(build, env);
  const updates = makers.createUpdates?.({
    version: build.version,
    platform: (testOrigin && env['CORVELANE_TEST_UPDATE_PLATFORM']) || process.platform,
    arch: (testOrigin && env['CORVELANE_TEST_UPDATE_ARCH']) || process.arch,
    directory: join(store.userDataDir, 'updates'),
    portable: Boolean(env['PORTABLE_EXECUTABLE_FILE']),
    fetch: modelFetch,
    // Whoever could change what comes over plain http could hand out any program.
    origins: testOrigin ? [testOrigin] : build.updateOrigins.filter((origin) => origin.startsWith('https://')),
    onState: (state) => tellAllWindows(desktop, 'onUpdateState', state),
    openInstaller: (path) => openInstaller(application, path),
  });
  if (updates) {
    services.updates = updates;
    // Pushed before initialize is awaited, so the updater is among the stops even when that fails
    // and startServices rejects.
    stops.push(() => updates.dispose());
    await updates.initialize();
    // A test origin gets the short delay, and a packaged build outside the test modes gets the
    // updater's own timing. In all other cases the updater is initialised but not started.
    if (testOrigin) updates.start(TEST_FIRST_CHECK_MS);
    else if (build.packaged && !readAppTestMode(env)) updates.start();
  }
}

/** Shows a thread in the window that is before the user, or in a new one where there is none. */
async function openThread(desktop: Desktop, session: SessionRef): Promise<void> {
  // The window is settled first and presented last, once the selection has been made.
  const window = getForegroundAppWindow(desktop) ?? (await createAppWindow(desktop));
  await selectSessionInWindow(desktop, session);
  presentWindowForUser(window);
}

/** Updates come from elsewhere only in a test of a working copy, and only from this very machine. */
export function testUpdateOrigin(build: BuildSettings, env: NodeJS.ProcessEnv): string | undefined {
  const origin = env['CORVELANE_TEST_UPDATE_ORIGIN'] ?? '';
  const isAllowed = readAppTestMode(env) !== undefined && !build.packaged;
  return isAllowed && /^http:\/\/127\.0\.0\.1:\d+$/.test(origin) ? origin : undefined;
}

/**
 * The type parameter ties the payload to its event, so an update state can't be sent under the
 * permission's name. Only windows open at this moment are told.
 */
function tellAllWindows<Name extends keyof DesktopEvents>(
  desktop: Desktop,
  event: Name,
  payload: DesktopEvents[Name],
): void {
  for (const window of desktop.appWindows) desktop.pages.send(window, event, payload);
}

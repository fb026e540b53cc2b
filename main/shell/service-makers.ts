/*
 * Provides the functions that construct the notification and update services, filling in what
 * comes from the desktop and the build. No service exists until its maker is called, and the
 * caller adds the options known only then.
 */
import type { BuildSettings } from '../build-settings.ts';
import { NotificationManager } from '../services/notification-manager.ts';
import { NotificationPermissionService } from '../services/notification-permission.ts';
import { UpdateChecker } from '../services/update-checker.ts';
import type { Desktop } from './desktop.ts';
import type { ServiceMakers } from './desktop-services.ts';
import { viewForWebContents } from './window-views.ts';

/** The desktop services of this version. Each is handed what it needs of windows and settings. */
export function serviceMakers(desktop: Desktop, build: BuildSettings): ServiceMakers {
  const { shell, store } = desktop;
  return {
    createNotificationPermission: (getWindow) =>
      new NotificationPermissionService({
        getWindow,
        shell,
        isPackaged: build.packaged,
        helpUrl: build.notificationHelpUrl,
      }),
    createUpdates: (options) => new UpdateChecker(options),
    // The options are spread first, so the store, view and display given here win over entries of
    // the same name.
    createNotifications: (options) =>
      new NotificationManager({
        ...options,
        store,
        // Looked up at each call, as a window's view changes while the manager lives.
        viewOf: (window) => viewForWebContents(desktop, window.page.id),
        show: (notification) => shell.showNotification(notification),
      }),
  };
}

import type { ShellWindow } from '@corvelane/desktop-shell';
import type { NotificationManager, NotificationManagerOptions } from '../services/notification-manager.ts';
import type { NotificationPermissionService } from '../services/notification-permission.ts';
import type { UpdateChecker, UpdateCheckerOptions } from '../services/update-checker.ts';

/** The desktop services that run. Requests for an absent one say that it is not there. */
export interface DesktopServices {
  notificationPermission?: NotificationPermissionService;
  notifications?: NotificationManager;
  updates?: UpdateChecker;
}

/** How the services of this version are made; what is missing here doesn't exist in it. */
export interface ServiceMakers {
  createNotificationPermission?: (getWindow: () => ShellWindow | undefined) => NotificationPermissionService;
  createNotifications?: (
    options: Pick<NotificationManagerOptions, 'getWindow' | 'permission' | 'openSession'>,
  ) => NotificationManager;
  createUpdates?: (options: UpdateCheckerOptions) => UpdateChecker;
}

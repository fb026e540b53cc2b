import type { UpdateAction, UpdateState } from '../../common/services.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { NotificationManager, NotificationManagerOptions } from '../services/notification-manager.ts';
import type { NotificationPermissionService } from '../services/notification-permission.ts';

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

export interface UpdateCheckerOptions {
  version: string;
  platform: string;
  arch: string;
  /** Where downloads and preferences are kept. */
  directory: string;
  portable: boolean;
  fetch: typeof fetch;
  /** Instead of the checker's own. */
  origins?: readonly string[];
  onState: (state: UpdateState) => void;
  openInstaller: (path: string) => Promise<void>;
}

export interface UpdateChecker {
  readonly state: UpdateState;
  initialize(): Promise<void>;
  start(firstDelayMs?: number): void;
  check(manual: boolean): Promise<void>;
  action(action: UpdateAction): Promise<UpdateState>;
  dispose(): void;
}

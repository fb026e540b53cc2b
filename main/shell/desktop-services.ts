import type { NotificationPermissionStatus, UpdateAction, UpdateState } from '../../common/services.ts';
import type { SessionRef } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { DesktopAppStore } from '../store/store.ts';

/** The desktop services that run. Requests for an absent one say that it is not there. */
export interface DesktopServices {
  notificationPermission?: NotificationPermissionService;
  notifications?: NotificationManager;
  updates?: UpdateChecker;
}

type GetWindow = () => ShellWindow | undefined;

/** How the services of this version are made; what is missing here doesn't exist in it. */
export interface ServiceMakers {
  createNotificationPermission?: (getWindow: GetWindow) => NotificationPermissionService;
  createNotifications?: (
    store: DesktopAppStore,
    getWindow: GetWindow,
    permission: NotificationPermissionService,
    selectSessionInWindow: (session: SessionRef) => Promise<unknown>,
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

export interface NotificationPermissionService {
  trackWindow(window: ShellWindow | undefined): void;
  subscribe(listener: (status: NotificationPermissionStatus) => void): () => void;
  getCurrentStatus(): Promise<NotificationPermissionStatus>;
  requestPermission(): Promise<NotificationPermissionStatus>;
  openSystemSettings(): Promise<void>;
  dispose(): void;
}

export interface NotificationManager {
  start(): () => void;
  trackWindow(window: ShellWindow | undefined): void;
  relocateSession(source: SessionRef, targetWorkspaceId: string): void;
}

export interface UpdateChecker {
  readonly state: UpdateState;
  initialize(): Promise<void>;
  start(firstDelayMs?: number): void;
  check(manual: boolean): Promise<void>;
  action(action: UpdateAction): Promise<UpdateState>;
  dispose(): void;
}

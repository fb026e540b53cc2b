import type {
  ChangedFilesResult,
  NotificationPermissionStatus,
  TerminalRootSnapshot,
  TerminalSize,
  UpdateAction,
  UpdateState,
} from '../../common/services.ts';
import type { SessionRef } from '../../common/state.ts';
import type { ShellPage, ShellWindow } from '@corvelane/desktop-shell';
import type { DesktopAppStore } from '../store/store.ts';

/** The desktop services that run. Requests for an absent one say that it is not there. */
export interface DesktopServices {
  notificationPermission?: NotificationPermissionService;
  notifications?: NotificationManager;
  updates?: UpdateChecker;
  gitChanges?: GitChanges;
  createTerminals?: (options: TerminalServiceOptions) => TerminalService;
}

type GetWindow = () => ShellWindow | undefined;

/** How the services of this version are made; what is missing here doesn't exist in it. */
export interface ServiceMakers extends Pick<DesktopServices, 'gitChanges' | 'createTerminals'> {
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

export interface TerminalServiceOptions {
  getWorkspacePath(workspaceId: string): string | undefined;
  getIntegratedTerminalShell(): string;
}

/** Every call names the page that asks: it owns the terminals it made. */
export interface TerminalService {
  ensurePanel(page: ShellPage, workspaceId: string, scopeId: string, size: TerminalSize): Promise<TerminalRootSnapshot>;
  createSession(
    page: ShellPage,
    workspaceId: string,
    scopeId: string,
    size: TerminalSize,
  ): Promise<TerminalRootSnapshot>;
  setActiveSession(
    page: ShellPage,
    workspaceId: string,
    scopeId: string,
    terminalId: string,
  ): Promise<TerminalRootSnapshot>;
  write(page: ShellPage, terminalId: string, data: string): void;
  resize(page: ShellPage, terminalId: string, size: TerminalSize): void;
  restart(page: ShellPage, terminalId: string, size?: TerminalSize): Promise<TerminalRootSnapshot>;
  close(page: ShellPage, terminalId: string): Promise<TerminalRootSnapshot | null>;
  setTitle(page: ShellPage, terminalId: string, title: string): void;
  retainWorkspacePaths(paths: readonly string[]): void;
  disposePageTerminals(pageId: number): void;
  dispose(): void;
}

export interface GitChanges {
  getChangedFiles(folder: string): Promise<ChangedFilesResult>;
  getFileDiff(folder: string, filePath: string): Promise<string>;
  stageFile(folder: string, filePath: string, sourcePath?: string): Promise<void>;
}

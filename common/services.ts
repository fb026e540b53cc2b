/** Records of the desktop services: terminal, updates, notification permission, git changes. */

export interface TerminalSize {
  cols: number;
  rows: number;
}

export interface TerminalSessionSnapshot {
  id: string;
  workspaceId: string;
  cwd: string;
  shell: string;
  title: string;
  status: 'running' | 'exited' | 'error';
  replay: string;
  truncated: boolean;
  /**
   * An exit code of 0 is falsy, so compare with undefined to learn whether there is one.
   */
  exitCode?: number;
  signal?: number;
}

/**
 * The type doesn't tie the active id to the list, so looking it up among the sessions may find
 * nothing.
 */
export interface TerminalRootSnapshot {
  workspaceId: string;
  rootKey: string;
  activeSessionId: string;
  sessions: readonly TerminalSessionSnapshot[];
}

export type NotificationPermissionStatus = 'granted' | 'denied' | 'default' | 'unsupported' | 'unknown';

/**
 * The list also exists at run time, and the type below is drawn from it: a word added here widens
 * UpdateAction at once.
 */
export const updateActions = ['check', 'download', 'cancel', 'install', 'later', 'skip', 'enable', 'disable'] as const;
export type UpdateAction = (typeof updateActions)[number];

export interface ReleaseManifest {
  schemaVersion: 1;
  version: string;
  platform: 'win32' | 'darwin';
  arch: 'x64' | 'arm64';
  channel: 'stable' | 'beta';
  file: string;
  bytes: number;
  sha256: string;
  notes: string;
  publishedAt: string;
}

/**
 * No status stands for failure. It is told by the error beside the status, so whoever reads only
 * the status misses it.
 */
export interface UpdateState {
  status: 'idle' | 'checking' | 'up-to-date' | 'available' | 'downloading' | 'downloaded' | 'opening';
  currentVersion: string;
  automatic: boolean;
  visible: boolean;
  installerMode: 'installer' | 'portable' | 'disk-image' | 'unsupported';
  release?: ReleaseManifest;
  progress?: number;
  error?: 'check-failed' | 'download-failed' | 'integrity-failed' | 'install-failed' | 'busy' | 'preferences-failed';
}

export interface ChangedFileEntry {
  path: string;
  previousPath?: string;
  stagingSourcePath?: string;
  status: 'untracked' | 'renamed' | 'copied' | 'added' | 'deleted' | 'modified';
  staged: boolean;
}

/**
 * Check the state before reading the files: an empty list under "available" means no changes,
 * while "unavailable" carries an error and no list.
 */
export type ChangedFilesResult =
  | { state: 'available'; files: readonly ChangedFileEntry[] }
  | { state: 'unavailable'; error: { code: string; message: string } };

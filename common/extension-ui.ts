/** What agent extensions show in the window, and the questions they ask. */

import type { ExtensionDialogRequest, ExtensionWidget } from '../runtime-driver/src/records.ts';

export type { ExtensionDialogRequest, ExtensionWidget, HostUiResponse } from '../runtime-driver/src/records.ts';

/** The form in which a session's extension state is published. */
export interface ExtensionUiState {
  statuses: readonly { key: string; text: string }[];
  widgets: readonly ExtensionWidget[];
  /** The window shows the first. */
  pendingDialogs: readonly ExtensionDialogRequest[];
  title?: string;
  editorText?: string;
}

/** What was learned about a command by running it: some need a terminal that a window does not have. */
export interface CommandCompatibilityRecord {
  commandName: string;
  extensionPath: string;
  status: 'supported' | 'terminal-only';
  message: string;
  capability: string;
  updatedAt: string;
}

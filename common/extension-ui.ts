/** What agent extensions show in the window, and the questions they ask. */

export interface ExtensionWidget {
  key: string;
  lines: readonly string[];
  placement: 'aboveComposer' | 'belowComposer';
}

export type ExtensionDialogRequest = { requestId: string; title: string; timeoutMs?: number } & (
  | { kind: 'confirm'; message?: string }
  | { kind: 'input' | 'editor'; placeholder?: string; initialValue?: string }
  | { kind: 'select'; options: readonly string[] }
);

/** The form in which a session's extension state is published. */
export interface ExtensionUiState {
  statuses: readonly { key: string; text: string }[];
  widgets: readonly ExtensionWidget[];
  /** The window shows the first. */
  pendingDialogs: readonly ExtensionDialogRequest[];
  title?: string;
  editorText?: string;
}

export type HostUiResponse = { requestId: string } & ({ cancelled: true } | { confirmed: true } | { value: string });

/** What was learned about a command by running it: some need a terminal that a window does not have. */
export interface CommandCompatibilityRecord {
  commandName: string;
  extensionPath: string;
  status: 'supported' | 'terminal-only';
  message: string;
  capability: string;
  updatedAt: string;
}

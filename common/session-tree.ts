/** The tree of a session's entries: every branch the conversation took. */

export interface SessionTreeNode {
  id: string;
  kind: string;
  role?: string;
  title: string;
  preview?: string;
  label?: string;
  customType?: string;
  children: readonly SessionTreeNode[];
}

export interface SessionTree {
  roots: readonly SessionTreeNode[];
  leafId?: string;
}

export interface SessionTreeNavigationOptions {
  summarize: boolean;
  customInstructions?: string;
}

export interface SessionTreeNavigationResult {
  cancelled?: boolean;
  aborted?: boolean;
  /** The text of a prompt that the navigation took back, for the composer. */
  editorText?: string;
}

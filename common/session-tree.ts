/** The tree of a session's entries: every branch the conversation took. */

export type { SessionTree, SessionTreeNavigationResult, SessionTreeNode } from '../runtime-driver/src/records.ts';

export interface SessionTreeNavigationOptions {
  summarize: boolean;
  customInstructions?: string;
}

/** What a thread's timeline consists of. Rows are never changed in place: a changed row is a new record. */

import type { FailureHelp, SessionAttachment } from '../runtime-driver/src/records.ts';

export type { SessionAttachment } from '../runtime-driver/src/records.ts';

export type TranscriptRole = 'user' | 'assistant' | 'branchSummary' | 'compactionSummary';

export interface TranscriptMessage {
  kind: 'message';
  id: string;
  createdAt: string;
  role: TranscriptRole;
  text: string;
  attachments?: readonly SessionAttachment[];
  /** The agent of another conversation wrote it: a "user" who writes Markdown. */
  fromAgent?: true;
}

export interface ActivityItem {
  kind: 'activity';
  id: string;
  createdAt: string;
  label: string;
  tone?: 'error';
  metadata?: string;
  detail?: string;
  /** Of a failure. */
  help?: FailureHelp;
}

export interface SummaryItem {
  kind: 'summary';
  id: string;
  createdAt: string;
  label: string;
  presentation: 'inline' | 'divider';
  metadata?: string;
}

export type ToolStatus = 'running' | 'success' | 'error';

export interface ToolItem {
  kind: 'tool';
  /** Equal to `callId`. */
  id: string;
  createdAt: string;
  callId: string;
  toolName: string;
  status: ToolStatus;
  label: string;
  detail?: string;
  input?: unknown;
  output?: unknown;
}

export type TranscriptItem = TranscriptMessage | ActivityItem | SummaryItem | ToolItem;

export interface SessionSchemaInfo {
  writtenByNewerRuntime: boolean;
}

/** The timeline of the session that a window shows; it travels beside the state, not inside it. */
export interface SelectedTranscript {
  workspaceId: string;
  sessionId: string;
  transcript: readonly TranscriptItem[];
  schemaInfo?: SessionSchemaInfo;
}

/** The title a session bears until the user or the model gives it another. */
export const NEW_THREAD_PLACEHOLDER_TITLE = 'New thread';

/** What the user is about to say: attachments, queued messages, and the requests that start or continue a thread. */
import type { SessionRef } from '../runtime-driver/src/records.ts';

export type ComposerAttachment = ComposerImageAttachment | ComposerFileAttachment;

export interface ComposerImageAttachment {
  id: string;
  kind: 'image';
  name: string;
  mimeType: string;
  /** Base64: the picture itself, or when `picture` names it, what is shown of it. */
  data: string;
  /** The name under which its bytes are kept. */
  picture?: string;
}

/** A file on disk that is to be attached. */
export interface ChosenFile {
  name: string;
  path: string;
  size: number;
}

/** An image that is to be attached, by its place on disk or, when it lies nowhere, by its bytes in base64. */
export type ImageSource = { name: string } & ({ path: string } | { data: string });

export interface ComposerFileAttachment {
  id: string;
  kind: 'file';
  name: string;
  mimeType: string;
  fsPath: string;
  sizeBytes?: number;
}

/** followUp waits for the run in progress to end, steer redirects it. */
export type DeliveryMode = 'followUp' | 'steer';

export interface QueuedComposerMessage {
  id: string;
  text: string;
  mode: DeliveryMode;
  attachments: readonly ComposerAttachment[];
  fromAgent?: true;
  createdAt: string;
  updatedAt: string;
}

/** Why the composer's draft last changed; a page decides by it whether its own typing stays. */
export type ComposerDraftSyncSource =
  | 'state'
  | 'selection'
  | 'persist'
  | 'remote-persist'
  | 'command'
  | 'queued-message-edit'
  | 'extension-editor-text';

export interface SubmitComposerOptions {
  deliverAs?: DeliveryMode;
  allowCommands?: boolean;
  /** Where it was written: the window may show another thread by now. */
  thread?: SessionRef;
  /** The draft that leaves the composer with it. What other windows have typed into that stays; without it nothing does. */
  leaving?: string;
}

export type ThreadEnvironmentKind = 'local' | 'worktree';

export interface StartThreadInput {
  rootWorkspaceId: string;
  environment: ThreadEnvironmentKind;
  prompt?: string;
  attachments?: readonly ComposerAttachment[];
  provider?: string;
  modelId?: string;
  thinkingLevel?: string;
}

export interface ForkThreadInput {
  sourceWorkspaceId: string;
  sourceSessionId: string;
  rootWorkspaceId: string;
  environment: ThreadEnvironmentKind;
  sourceMessageId?: string;
  sourceMessageIndex?: number;
  userMessageIndex?: number;
  position?: 'before' | 'after';
}

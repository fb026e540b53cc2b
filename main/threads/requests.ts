/*
 * Two tables tie the names of requests to the functions that carry them out, so that a request can
 * be looked up by name and run against the store. Thread handlers get the store and then the
 * request's own arguments, which name the thread or project they mean. Composer handlers also get
 * a session reference in between, or undefined when no thread was shown. Nothing runs here, and no
 * state is kept.
 */
import type { composerRequests } from '../../common/requests/composer.ts';
import type { Actions } from '../../common/requests/request.ts';
import type { threadRequests } from '../../common/requests/threads.ts';
import type { SessionRef } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { cancelCurrentRun } from './cancel-run.ts';
import { sendChildThreadFollowUp, setChildSupervisionLoop } from './child-requests.ts';
import { setSessionModel, setSessionThinkingLevel } from './composer-commands.ts';
import { removeComposerAttachment } from './composer-drafts.ts';
import { forkThread } from './fork-thread.ts';
import {
  cancelQueuedComposerEdit,
  editQueuedComposerMessage,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
} from './queued-messages.ts';
import { archiveSession, createSession, renameSession, selectSession, unarchiveSession } from './sessions.ts';
import { startThread } from './start-thread.ts';
import { submitComposer } from './submit-composer.ts';
import { addWorkspace, removeWorkspace, renameWorkspace, selectWorkspace, syncCurrentWorkspace } from './workspaces.ts';
import { createWorktree } from './worktrees.ts';

/**
 * The key is the request's name and may differ from the function's: `addWorkspacePath` runs
 * `addWorkspace`. `satisfies` holds the table to the declared requests and leaves the functions'
 * own types as they are.
 */
export const threadActions = {
  addWorkspacePath: addWorkspace,
  selectWorkspace,
  renameWorkspace,
  removeWorkspace,
  syncCurrentWorkspace,
  createWorktree,
  selectSession,
  renameSession,
  archiveSession,
  unarchiveSession,
  createSession,
  startThread,
  forkThread,
  // The request carries two separate ids where the function takes one reference, so they are
  // joined here; listing the function directly would shift its arguments.
  setSessionModel: (store, workspaceId, sessionId, provider, modelId) =>
    setSessionModel(store, { workspaceId, sessionId }, provider, modelId),
  setSessionThinkingLevel: (store, workspaceId, sessionId, level) =>
    setSessionThinkingLevel(store, { workspaceId, sessionId }, level),
  sendChildThreadFollowUp,
  setChildSupervisionLoop,
} satisfies Actions<typeof threadRequests, [DesktopAppStore]>;

/** They are given the thread that the window showed as it asked. */
export const composerActions = {
  removeComposerAttachment,
  submitComposer,
  editQueuedComposerMessage,
  cancelQueuedComposerEdit,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
  cancelCurrentRun,
} satisfies Actions<typeof composerRequests, [DesktopAppStore, SessionRef | undefined]>;

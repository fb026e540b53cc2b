/*
 * Declares the requests by which a page acts on projects and threads, together with the shapes of
 * three inputs. Nothing is carried out here: `reply` records only how a request travels, and the
 * arguments and answer live in its type argument, so nothing in the table checks them at run time.
 * Each request is answered with a whole `DesktopAppState`, not just the project or thread it
 * touched.
 */
import type { ForkThreadInput, StartThreadInput } from '../composer.ts';
import type { DesktopAppState, SessionRef } from '../state.ts';
import { reply } from './request.ts';

/**
 * Taken by `moveConversation` in the table of window requests, not by the table below. The target
 * names only a workspace.
 */
export interface MoveConversationInput {
  sourceWorkspaceId: string;
  sourceSessionId: string;
  targetWorkspaceId: string;
}

export interface CreateWorktreeInput {
  workspaceId: string;
  /**
   * Neither this nor `fromSessionId` requires the other in the type, so whoever answers must allow
   * for one coming alone.
   */
  fromSessionWorkspaceId?: string;
  fromSessionId?: string;
}

/**
 * Also for the window requests, whose `removeWorktree` takes it.
 */
export interface RemoveWorktreeInput {
  workspaceId: string;
  worktreeId: string;
}

/** What users do with projects and threads. */
export const threadRequests = {
  selectWorkspace: reply<(workspaceId: string) => DesktopAppState>(),
  renameWorkspace: reply<(workspaceId: string, displayName: string) => DesktopAppState>(),
  removeWorkspace: reply<(workspaceId: string) => DesktopAppState>(),
  createWorktree: reply<(input: CreateWorktreeInput) => DesktopAppState>(),
  selectSession: reply<(ref: SessionRef) => DesktopAppState>(),
  renameSession: reply<(ref: SessionRef, title: string) => DesktopAppState>(),
  archiveSession: reply<(ref: SessionRef) => DesktopAppState>(),
  unarchiveSession: reply<(ref: SessionRef) => DesktopAppState>(),
  startThread: reply<(input: StartThreadInput) => DesktopAppState>(),
  forkThread: reply<(input: ForkThreadInput) => DesktopAppState>(),
  setSessionModel:
    reply<(workspaceId: string, sessionId: string, provider: string, modelId: string) => DesktopAppState>(),
  setSessionThinkingLevel: reply<(workspaceId: string, sessionId: string, thinkingLevel: string) => DesktopAppState>(),

  // For callers outside the windows, which rely on them: no window asks these.
  addWorkspacePath: reply<(path: string) => DesktopAppState>(),
  syncCurrentWorkspace: reply<() => DesktopAppState>(),
  createSession: reply<(input: { workspaceId: string; title?: string }) => DesktopAppState>(),
  sendChildThreadFollowUp: reply<(input: { childThreadId: string; text: string }) => DesktopAppState>(),
  setChildSupervisionLoop: reply<(input: { childThreadId: string; gate: 'continue' | 'stop' }) => DesktopAppState>(),
};

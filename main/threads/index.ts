/** Everything a user does with projects and threads, as actions on the store. */
export { cancelCurrentRun } from './cancel-run.ts';
export {
  hydrateOrchestrationChildren,
  projectOrchestrationChildren,
  projectOrchestrationChildrenForSession,
} from './child-projection.ts';
export { hasOrchestrationChildSession, hasOrchestrationParentSession } from './child-records.ts';
export { cancelChildRunsForParent, sendChildThreadFollowUp, setChildSupervisionLoopGate } from './child-requests.ts';
export { setSessionModel, setSessionThinkingLevel } from './composer-commands.ts';
export { addComposerAttachments, removeComposerAttachment, updateComposerDraft } from './composer-drafts.ts';
export { forkThread } from './fork-thread.ts';
export { GitWorktreeManager } from './git-worktree-manager.ts';
export { moveConversation } from './move-conversation.ts';
export { readPersistedChild, toPersistedOrchestrationChildren } from './persisted-children.ts';
export {
  cancelQueuedComposerEdit,
  editQueuedComposerMessage,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
} from './queued-messages.ts';
export { archiveSession, createSession, renameSession, selectSession, unarchiveSession } from './sessions.ts';
export { startThread } from './start-thread.ts';
export { submitComposer } from './submit-composer.ts';
export { reconcileDueSupervisionLoops } from './supervision.ts';
export { nextSupervisionRunAt } from './supervision-loops.ts';
export { handleOrchestrationThreadToolResult } from './thread-tool-rows.ts';
export { addWorkspace, removeWorkspace, renameWorkspace, selectWorkspace, syncCurrentWorkspace } from './workspaces.ts';
export { createWorktree, reconcileWorktrees, removeWorktree, syncAndListWorktrees } from './worktrees.ts';

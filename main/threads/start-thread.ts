import type { ComposerAttachment, StartThreadInput } from '../../common/composer.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { storedAttachments } from '../store/kept-pictures.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { startAutoTitle } from './auto-title.ts';
import { saveUntilAccepted } from './composer-drafts.ts';
import { sendMessageToSession } from './send-message.ts';
import { showNewSession } from './sessions.ts';
import { requireWorkspace } from './workspaces.ts';
import { buildWorktreeOptions, withNewWorktree } from './worktrees.ts';
import { buildCreateSessionOptions } from '../store/model-settings.ts';
import { withErrorHandling, withSessionError } from '../store/errors.ts';

/** Starts a thread. The answer shows it at once; its first message and its title follow by themselves. */
export async function startThread(store: DesktopAppStore, input: StartThreadInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const project = requireWorkspace(store, input.rootWorkspaceId);
    const prompt = input.prompt?.trim() ?? '';
    // A draft of many photographs only names them.
    const attachments = await storedAttachments(store, input.attachments);
    const defaults = await buildCreateSessionOptions(store, project.workspaceId);
    const { provider, modelId } = input;
    const model = provider && modelId ? { provider, modelId } : defaults?.initialModel;
    const thinkingLevel = input.thinkingLevel || defaults?.initialThinkingLevel;

    const createIn = async (workspace: WorkspaceRef) => {
      const session = await store.driver.createSession(workspace, {
        title: NEW_THREAD_PLACEHOLDER_TITLE,
        ...(model && { initialModel: model }),
        ...(thinkingLevel && { initialThinkingLevel: thinkingLevel }),
      });
      return { workspace, session };
    };
    const inWorktree = input.environment === 'worktree';
    const { workspace, session } = inWorktree
      ? await withNewWorktree(store, project, buildWorktreeOptions(store, project, { titleHint: prompt }), createIn)
      : await createIn(project);
    const state = await showNewSession(store, session, { refreshWorktrees: inWorktree });

    sendFirstMessage(store, session.ref, prompt, attachments);
    if (prompt) {
      void startAutoTitle(store, session.ref, workspace, {
        prompt,
        ...(model && { model }),
        ...(thinkingLevel && { thinkingLevel }),
      }).catch((error: unknown) => console.error('[app-store] auto-title could not be started', error));
    }
    return state;
  });
}

function sendFirstMessage(
  store: DesktopAppStore,
  session: SessionRef,
  text: string,
  attachments: readonly ComposerAttachment[],
): void {
  if (!text && attachments.length === 0) return;
  // The thread exists for this message: when it can't be sent, its row stays, and the user can copy it.
  const sending = sendMessageToSession(store, session, { text, attachments }, { keepsRowOnError: true });
  void saveUntilAccepted(store, session, text, sending)
    .then((run) => run.completion)
    .catch((error: unknown) => withSessionError(store, session, error))
    .catch((error: unknown) => console.error('[app-store] failed to report a failed first message', error));
}

import type { StartThreadInput } from '../../common/composer.ts';
import { newThreadPlace, wordsSentWith } from '../../common/new-thread-draft.ts';
import { type DesktopAppState, sessionKey, type SessionRef } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import type { WorkspaceRef } from '../../runtime-driver/src/types.ts';
import { storedAttachments } from '../store/kept-pictures.ts';
import { persistComposerAttachments } from '../store/persistence.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { toSessionAttachments } from '../store/composer-conversions.ts';
import { appendUserMessage } from '../store/timeline.ts';
import { startAutoTitle } from './auto-title.ts';
import {
  type ComposerContents,
  giveBack,
  isEmptyComposer,
  saveAttachments,
  saveUntilAccepted,
} from './composer-drafts.ts';
import { reportRunFailure, sendMessageToSession } from './send-message.ts';
import { showNewSession } from './sessions.ts';
import { requireWorkspace } from './workspaces.ts';
import { buildWorktreeOptions, withNewWorktree } from './worktrees.ts';
import { buildCreateSessionOptions } from '../store/model-settings.ts';
import { withErrorHandling } from '../store/errors.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';

/**
 * Starts a thread. The answer shows it at once; its first message and its title follow by themselves. Photographs take a
 * while to be attached: whoever looks at something else by now stays there, and may be writing to another client's thread.
 */
export async function startThread(store: DesktopAppStore, input: StartThreadInput): Promise<DesktopAppState> {
  await store.initialize();
  return withErrorHandling(store, async () => {
    const project = requireWorkspace(store, input.rootWorkspaceId);
    refuseSilentFolder(store, project);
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
    const first = { draft: prompt, attachments };
    let rowId: string | undefined;
    const { activeView, selectedWorkspaceId, selectedSessionId } = store.state;
    const shown = activeView === 'new-thread' ? {} : { activeView, selectedWorkspaceId, selectedSessionId };
    const state = await showNewSession(store, session, { refreshWorktrees: inWorktree, ...shown }, () => {
      rowId = announce(store, session.ref, first);
    });

    void sendFirstMessage(store, session.ref, first, { rowId, forgetDraft: () => forgetDraft(store, input) }).catch(
      (error: unknown) => console.error('[app-store] failed to report a failed first message', error),
    );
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

/** The thread opens with its question, however long the way to the agent is. */
function announce(store: DesktopAppStore, session: SessionRef, typed: ComposerContents): string | undefined {
  if (isEmptyComposer(typed)) return undefined;
  return appendUserMessage(store.sessions.of(session), typed.draft, toSessionAttachments(typed.attachments));
}

/** Nobody waits for it: what can't be sent stands in the thread's composer, to be sent again. */
async function sendFirstMessage(
  store: DesktopAppStore,
  session: SessionRef,
  typed: ComposerContents,
  { rowId, forgetDraft }: { rowId: string | undefined; forgetDraft: () => Promise<void> },
): Promise<void> {
  if (isEmptyComposer(typed)) return;
  // On disk it all is a draft of the thread until the driver has taken it; in memory it is on its way.
  store.sessions.of(session).attachments = [];
  const whenShown = async () => {
    await persistComposerAttachments(store, sessionKey(session), typed.attachments);
    await forgetDraft();
  };
  const message = { text: typed.draft, attachments: typed.attachments };
  try {
    const run = await saveUntilAccepted(store, session, typed.draft, () =>
      sendMessageToSession(store, session, message, { rowId, whenShown }),
    );
    await saveAttachments(store, session);
    reportRunFailure(store, session, run);
  } catch (error) {
    // It stays readable until the next try takes its place.
    const memory = store.sessions.of(session);
    if (rowId) memory.refusedRows = [...memory.refusedRows, { id: rowId }];
    await giveBack(store, session, typed, error);
  }
}

/** What was written for the new thread lies with the thread now: it must never come back where it was written. */
async function forgetDraft({ halfWritten }: DesktopAppStore, input: StartThreadInput): Promise<void> {
  const place = newThreadPlace(input.rootWorkspaceId);
  const { words } = await halfWritten.read(place);
  await halfWritten.change(place, wordsSentWith(input, words));
  await halfWritten.save(place);
}

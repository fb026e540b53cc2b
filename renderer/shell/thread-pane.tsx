/*
 * Lays out the selected thread from the top down: header, run status, notice, timeline, composer,
 * then whichever dialogs are open. The caller hands in the results of the conversation, case and
 * dock hooks, so scrolling, search and the state of the modals live outside this pane. What it
 * looks up itself is the app state, the model runtime, the project around the workspace and the
 * cited papers. Changes go back through change and app, and their failures to reportRequest.
 */
import type { ReactNode } from 'react';
import type { SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { ComposerPanel } from '../conversation/composer/composer-panel.tsx';
import { ExtensionDialog } from '../conversation/composer/extension-dock.tsx';
import type { ComposerDraftSync } from '../conversation/composer/use-composer-draft-sync.ts';
import { CitedPapers } from '../conversation/message-parts.tsx';
import { ForkModal } from '../conversation/fork-modal.tsx';
import { RunStatus } from '../conversation/run-status.tsx';
import { getEffectiveModelRuntime, resolveModelChoice } from '../settings/models/model-options.ts';
import { TreeModal } from '../conversation/tree-modal.tsx';
import { reportRequest, useAppState, useRequests } from '../ui/app-state.tsx';
import { GrowingTimeline } from './growing-timeline.tsx';
import type { SelectedThread } from './selected-thread.ts';
import { NewerRuntimeNotice, ThreadHeader } from './thread-header.tsx';
import type { useCaseRequests } from './use-case-requests.ts';
import type { Conversation } from './use-conversation.ts';
import { useCitedPapers } from './use-cited-papers.ts';
import type { useExtensionDock } from './use-extension-dock.ts';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';

interface ThreadPaneProps {
  workspace: WorkspaceRecord;
  session: SessionRecord;
  /**
   * Its key finds the thread's pending dialogs and tells React when another thread is shown.
   */
  thread: SelectedThread;
  draft: ComposerDraftSync;
  conversation: Conversation;
  /**
   * The hook is imported as a type only: the caller runs it, and this pane shares that one result.
   */
  cases: ReturnType<typeof useCaseRequests>;
  extensionDock: ReturnType<typeof useExtensionDock>;
  executionControls: ReactNode;
  promptRailVisible: boolean;
  promptResizeHandle: ReactNode;
  /** The settings of the thread's project, on the given section. */
  onOpenModelSettings: (section: string) => void;
}

/** The shown thread: its title, timeline, composer, and the questions that wait for an answer. */
export function ThreadPane(props: ThreadPaneProps) {
  const { workspace, session, thread, conversation, cases } = props;
  const { scroll, modals } = conversation;
  // As a constant tuple it can be spread as the first two arguments of the requests below, and the
  // type checker still counts them.
  const ids = [workspace.id, session.id] as const;
  const { rootWorkspace, linkedWorktreeByWorkspaceId } = useWorkspaceContext();
  const { app, change } = useRequests();
  const state = useAppState((held) => held);
  // Worked out from the whole state and this workspace, then used twice: the composer gets it
  // directly and also through resolveModelChoice, which joins it with the session's own config.
  const runtime = getEffectiveModelRuntime(state, workspace);
  const citedPapers = useCitedPapers(cases.open.matter);
  // Only the first waiting question is shown; the next has its turn when this one has left the
  // list. A thread without an entry gives undefined, and no dialog is drawn.
  const question = state.sessionExtensionUiBySession[thread.key]?.pendingDialogs[0];

  // The keys made from thread.key mount the run status and the composer anew when another thread
  // is selected, so no local state passes from one thread to the next. The dialog is keyed by its
  // request for the same reason: an answer begun for one question must not stand in the following
  // one. Forking is withheld while the session runs, by passing undefined instead of the handler.
  return (
    <div
      className={[
        'thread',
        props.promptRailVisible && 'has-prompt-rail',
        // Asked by the style sheet, it would cost each row that is drawn.
        conversation.search.isOpen && 'is-searched',
      ]
        .filter(Boolean)
        .join(' ')}
      onKeyDown={scroll.handlePageKey}
      onWheel={(event) => scroll.handleWheelBeside(event.nativeEvent)}
    >
      <ThreadHeader
        workspace={workspace}
        rootWorkspace={rootWorkspace}
        worktree={linkedWorktreeByWorkspaceId.get(workspace.id)}
        session={session}
        title={thread.title}
      />
      <RunStatus key={`run ${thread.key}`} status={session.status} transcript={thread.transcript?.transcript ?? []} />
      {conversation.isFromNewerRuntime && <NewerRuntimeNotice onDismiss={conversation.dismissNewerRuntimeNotice} />}
      <CitedPapers value={citedPapers}>
        <GrowingTimeline
          thread={thread}
          scroll={scroll}
          timelinePaneRef={conversation.timelinePaneRef}
          threadSearch={conversation.search}
          promptRailVisible={props.promptRailVisible}
          promptResizeHandle={props.promptResizeHandle}
          onViewFileInDiff={cases.viewFileInDiff}
          onOpenWorkspaceFile={cases.openWorkspaceFile}
          onRevealWorkspaceFile={cases.revealWorkspaceFile}
          onOpenProviders={() => props.onOpenModelSettings('providers')}
          onForkFromMessage={session.status === 'running' ? undefined : modals.openForkModal}
        />
      </CitedPapers>
      <ComposerPanel
        key={thread.key}
        workspaceId={workspace.id}
        session={session}
        draft={props.draft}
        composer={conversation.composer}
        composerRef={conversation.composerRef}
        runtime={runtime}
        {...resolveModelChoice(runtime, session.config)}
        onSetThinkingLevel={(level) => {
          // The result isn't awaited here, so without the catch a refused change would end as an
          // unhandled rejection.
          change(() => app.setSessionThinkingLevel(...ids, level)).catch(reportRequest);
        }}
        onOpenModelSettings={props.onOpenModelSettings}
        executionControls={props.executionControls}
        extensionDock={props.extensionDock}
      />
      {question && (
        <ExtensionDialog
          key={question.requestId}
          dialog={question}
          onRespond={(response) => {
            // Both handlers go to the same call of then, so the focus moves to the composer only
            // after the answer was accepted; a failure is reported and leaves the focus alone.
            change(() => app.respondToHostUiRequest(...ids, response)).then(conversation.focusComposer, reportRequest);
          }}
        />
      )}
      {modals.treeModalState.open && (
        <TreeModal
          {...modals.treeModalState}
          onClose={modals.closeTreeModal}
          onNavigate={modals.navigateTreeSelection}
        />
      )}
      {modals.forkModalState.open && (
        <ForkModal
          {...modals.forkModalState}
          copiedProjectId={modals.copiedProjectId}
          onClose={modals.closeForkModal}
          onSubmit={modals.handleForkSubmit}
        />
      )}
    </div>
  );
}

/*
 * Joins the state of one thread to the composer surface that new threads use too. The text comes
 * from the draft sync, the attachments, menus and sending from the session composer, and the queue
 * from the app state. Changes go back through the handlers of the same objects; the panel keeps no
 * state of its own. What it adds is the footer: the key hints, the model selector and the buttons
 * to stop and send.
 */
import type { ReactNode, RefObject } from 'react';
import type { RuntimeSnapshot } from '../../../common/runtime.ts';
import { sessionKey, type SessionRecord } from '../../../common/state.ts';
import { useAppState } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { ArrowUpIcon, StopSquareIcon } from '../../ui/icons.tsx';
import { ModelOnboardingNoticeBanner } from '../models/model-onboarding.tsx';
import { ModelSelector } from '../models/model-selector.tsx';
import { useRunningLabel } from '../running-label.ts';
import { ComposerSurface } from './composer-surface.tsx';
import type { ExtensionDockModel } from './extension-dock.tsx';
import type { ComposerDraftSync } from './use-composer-draft-sync.ts';
import type { SessionComposer } from './use-session-composer.ts';

interface ComposerPanelProps {
  workspaceId: string;
  /**
   * Its id forms the scope key of the add menu together with the workspace, so another thread gets
   * a fresh menu. Its runningSince feeds the running label.
   */
  session: SessionRecord;
  /**
   * Holds the text as typed, which can be ahead of the stored draft until it is flushed.
   */
  draft: ComposerDraftSync;
  composer: SessionComposer;
  /**
   * Belongs to the host and is handed on to the text area. The add menu reads the caret from it,
   * and the surface gives it the focus after a chip is removed.
   */
  composerRef: RefObject<HTMLTextAreaElement | null>;
  runtime: RuntimeSnapshot | undefined;
  provider: string | undefined;
  modelId: string | undefined;
  thinkingLevel: string | undefined;
  onSetThinkingLevel: (level: string) => void;
  /** Opens the settings of the thread's project. */
  onOpenModelSettings: (section: string) => void;
  /**
   * Made by the host and set between the model selector and the add button.
   */
  executionControls: ReactNode;
  extensionDock: { model: ExtensionDockModel; expanded: boolean; onToggle: () => void } | undefined;
}

/** The composer of the shown thread; a fresh one for every thread. */
export function ComposerPanel({ session, draft, composer, composerRef, ...props }: ComposerPanelProps) {
  const { t } = useI18n();
  // Only the messages and the mark of the one being edited are read here. What the user does to
  // them goes through the composer's handlers.
  const messages = useAppState((state) => state.queuedComposerMessages);
  const editingQueuedMessageId = useAppState((state) => state.editingQueuedMessageId);
  // These decide the buttons. An idle thread shows Send, disabled while there is no input or a
  // model must be chosen first. A running one shows Stop, and Send beside it as soon as there is
  // input, since a message can then be queued.
  const { isRunning, hasInput, modelOnboarding } = composer;
  // An idle thread passes no start time, and the label is then not shown: the hint uses it only
  // during a run.
  const runningLabel = useRunningLabel(isRunning ? session.runningSince : undefined);
  /** Choosing clears a half-typed command from the stored draft, which therefore has to be what is typed now. */
  const afterWriting = <Args extends readonly unknown[]>(act: (...args: Args) => void) => {
    // Flushes first and then passes the arguments on unchanged. In the other order the action
    // would clear the command from an older text, and a later flush could bring it back. The
    // thinking level goes through this; the model is set by the composer's own setModel.
    return (...args: Args) => {
      draft.flushComposerDraft();
      act(...args);
    };
  };

  // The hint is split before each " · ", and the separator stays with the part behind it: "Enter
  // to send · Shift+Enter for newline" becomes "Enter to send" and " · Shift+Enter for newline".
  // Each part has its own span, so the layout can treat it as a unit. The parts serve as keys and
  // therefore have to differ within one hint.
  return (
    <footer className="composer">
      <ComposerSurface
        composerDraft={draft.composerDraft}
        setComposerDraft={draft.setComposerDraft}
        composerRef={composerRef}
        attachments={composer.composerAttachments}
        onRemoveAttachment={composer.handleRemoveAttachment}
        waitingFiles={composer.waitingFiles}
        onCancelWaitingFile={composer.cancelWaitingFile}
        queue={{
          messages,
          editingQueuedMessageId,
          isRunning,
          onSendMessage: composer.handleSendQueuedMessage,
          onSteerMessage: composer.handleSteerQueuedMessage,
          onEditMessage: composer.handleEditQueuedMessage,
          onRemoveMessage: composer.handleRemoveQueuedMessage,
          onCancelEdit: composer.handleCancelQueuedEdit,
        }}
        slashMenu={composer.slashMenu}
        mentionMenu={composer.mentionMenu}
        onComposerKeyDown={composer.handleComposerKeyDown}
        onComposerPaste={composer.handleComposerPaste}
        onComposerDrop={composer.handleComposerDrop}
        onPickAttachments={composer.handlePickAttachments}
        addMenu={{
          scopeKey: sessionKey({ workspaceId: props.workspaceId, sessionId: session.id }),
          workspaceId: props.workspaceId,
          isRunning,
          // The same callback serves the model selector, which asks for the providers section
          // instead.
          onManage: () => props.onOpenModelSettings('skills'),
        }}
        lastError={composer.lastError}
        topNotice={
          <ModelOnboardingNoticeBanner notice={modelOnboarding.notice} onOpenSettings={props.onOpenModelSettings} />
        }
        extensionDock={props.extensionDock}
        textareaLabel={t('Composer')}
        textareaPlaceholder={t('Ask about the documents, change a draft, or continue this conversation…')}
        footer={(addButton) => (
          <div className="composer-footer">
            <span className="hint">
              {(isRunning
                ? `${runningLabel} · ${t('Enter to queue · Cmd+Enter to steer')}`
                : t('Enter to send · Shift+Enter for newline')
              )
                .split(/(?= · )/)
                .map((part) => (
                  <span key={part}>{part}</span>
                ))}
            </span>
            <div className="composer-actions">
              <ModelSelector
                runtime={props.runtime}
                provider={props.provider}
                modelId={props.modelId}
                thinkingLevel={props.thinkingLevel}
                disabled={isRunning}
                unselectedModelLabel={modelOnboarding.unselectedModelLabel}
                emptyModelTitle={modelOnboarding.emptyModelTitle}
                onConnectModel={() => props.onOpenModelSettings('providers')}
                onSetModel={composer.setModel}
                onSetThinking={afterWriting(props.onSetThinkingLevel)}
              />
              {props.executionControls}
              {addButton}
              {isRunning && (
                <button type="button" className="send is-stop" aria-label={t('Stop run')} onClick={composer.stopRun}>
                  <StopSquareIcon />
                </button>
              )}
              {(!isRunning || hasInput) && (
                <button
                  type="button"
                  className="send"
                  aria-label={t('Send message')}
                  disabled={!hasInput || modelOnboarding.requiresModelSelection}
                  onClick={() => composer.submitComposerDraft()}
                >
                  <ArrowUpIcon />
                </button>
              )}
            </div>
          </div>
        )}
      />
    </footer>
  );
}

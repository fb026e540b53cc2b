import { useRef, useState, type RefObject } from 'react';
import type { ComposerAttachment, QueuedComposerMessage, SubmitComposerOptions } from '../../../common/composer.ts';
import { sessionKey, type DesktopAppState, type SessionRecord, type WorkspaceRecord } from '../../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../../common/workspace-family.ts';
import { reportRequest, useAppState, useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { useChange } from '../../ui/use-change.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { deriveModelOnboardingState } from '../models/model-onboarding.tsx';
import {
  getEffectiveModelRuntime,
  choiceBecomesDefault,
  resolveModelChoice,
} from '../../settings/models/model-options.ts';
import type { AttachableFile } from './attachments.ts';
import { useAttaching } from './use-attaching.ts';
import { useComposerGestures } from './use-composer-gestures.ts';
import { draftText } from './draft-text.ts';
import { parseTreeComposerCommand } from './slash-commands.ts';
import type { ComposerDraftSync } from './use-composer-draft-sync.ts';
import { useMentionMenu } from './use-mention-menu.ts';
import { useSlashMenu } from './use-slash-menu.ts';

interface SessionComposerOptions {
  workspace: WorkspaceRecord | undefined;
  session: SessionRecord | undefined;
  draft: ComposerDraftSync;
  composerRef: RefObject<HTMLTextAreaElement | null>;
  focusComposer: () => void;
  openTreeModal: () => void;
  /** The failure that the end of the thread tells; it isn't told again. */
  toldFailure: string | undefined;
  /** A message is on its way into the thread. */
  onSent: () => void;
  openSettings: (workspaceId?: string, section?: string) => void;
  /** Where a pasted image goes while a new thread is being written. */
  newThread: {
    composerRef: RefObject<HTMLTextAreaElement | null>;
    appendAttachment: (attachment: ComposerAttachment) => void;
  };
}

export type SessionComposer = ReturnType<typeof useSessionComposer>;

/** Whoever sends a message may press Enter once more without meaning to stop the answer. */
const NO_STOP_AFTER_SENDING_MS = 1000;
const noAttachments: readonly ComposerAttachment[] = [];

/** What the composer of the shown thread does with keys, files and commands. */
export function useSessionComposer(options: SessionComposerOptions) {
  const { workspace, session, draft, composerRef, focusComposer, openTreeModal } = options;
  const { app, change } = useRequests();
  const state = useAppState((held) => held);
  const { t } = useI18n();
  const thread = workspace && session && { workspaceId: workspace.id, sessionId: session.id };
  const key = thread ? sessionKey(thread) : '';
  /** For what ends later: the composer may hold another thread's words by then. */
  const isStillShown = useStableCallback((threadKey: string) => threadKey === key);
  const [areAttachmentsHidden, setAttachmentsHidden] = useState(false);
  const attaching = useAttaching();
  const waitingFiles = attaching.waiting.filter(({ place }) => place === key);
  /** What the page itself has refused. It stays until the user goes on, whatever the main process tells meanwhile. */
  const [refusal, setRefusal] = useState<string>();
  /** What the thread has told stays told when the next question stands below it: the state forgets it a moment later. */
  const [told, setTold] = useState<string>();
  useChange(state.lastError, () => setTold(undefined));
  if (options.toldFailure !== undefined && options.toldFailure === state.lastError && told !== options.toldFailure)
    setTold(options.toldFailure);
  const sentAt = useRef(-Infinity);
  useChange(key, () => setRefusal(undefined));
  useChange(draft.composerDraft, () => setRefusal(undefined));

  const runtime = workspace && state.runtimeByWorkspace[workspace.id];
  const modelRuntime = getEffectiveModelRuntime(state, workspace);
  const becomesDefault = choiceBecomesDefault(state, modelRuntime);
  const choice = resolveModelChoice(modelRuntime, session?.config);
  const modelOnboarding = deriveModelOnboardingState(modelRuntime, choice, becomesDefault);

  const text = draftText(draft.composerDraft, () => draft.composerDraftRef.current, draft.setComposerDraft);
  const composerAttachments = areAttachmentsHidden ? noAttachments : state.composerAttachments;
  const isRunning = session?.status === 'running';
  const hasInput = draft.composerDraft.trim() !== '' || composerAttachments.length + waitingFiles.length > 0;

  const send = (action: () => Promise<DesktopAppState>) => {
    change(action).catch(reportRequest);
  };

  const deliver = (message: string, leaving: string, submitOptions?: SubmitComposerOptions) =>
    change(() => app.submitComposer(message, { ...submitOptions, ...(thread && { thread }), leaving }));
  const submit = async (message: string, submitOptions?: SubmitComposerOptions) => {
    setAttachmentsHidden(true);
    const sent = draft.sendComposerDraft(message, (leaving) => deliver(message, leaving, submitOptions));
    await sent.catch(reportRequest);
    setAttachmentsHidden(false);
  };

  const stopRun = () => send(() => app.cancelCurrentRun());

  const submitComposerDraft = async ({ deliverAs = 'followUp' }: SubmitComposerOptions = {}) => {
    if (!session) return;
    if (!hasInput) {
      if (isRunning && performance.now() - sentAt.current > NO_STOP_AFTER_SENDING_MS) stopRun();
      return;
    }
    if (modelOnboarding.requiresModelSelection) return;
    const tree = parseTreeComposerCommand(text.read());
    if (tree?.type === 'error') setRefusal(t(tree.message));
    if (tree?.type === 'tree') openTreeModal();
    if (tree) return;
    const draftToSend = draft.composerDraftRef.current;
    // Files that are still being opened belong to the message. Whoever writes on meanwhile will send it again.
    await attaching.settled(key);
    if (draft.readDraftIn(key) !== draftToSend) return;
    const submitOptions = isRunning ? { deliverAs } : undefined;
    if (!isStillShown(key)) {
      await deliver(draftToSend, draftToSend, submitOptions).catch(reportRequest);
      return;
    }
    sentAt.current = performance.now();
    options.onSent();
    await submit(draftToSend, submitOptions);
  };

  /** For requests that change the stored draft: what was typed before them must not be written after them. */
  const requestAfterDraft = (action: () => Promise<DesktopAppState>) => {
    draft.flushComposerDraft();
    return change(action);
  };
  const configure = (action: (workspaceId: string, sessionId: string) => Promise<DesktopAppState>) => {
    if (workspace && session) requestAfterDraft(() => action(workspace.id, session.id)).catch(reportRequest);
  };

  const setModel = (provider: string, modelId: string) => {
    configure((...ids) => app.setSessionModel(...ids, provider, modelId));
    if (becomesDefault) configure((workspaceId) => app.setDefaultModel(workspaceId, provider, modelId));
  };

  const slashMenu = useSlashMenu({
    draft: text,
    runtime,
    modelRuntime,
    sessionCommands: state.sessionCommandsBySession[key],
    compatibility: workspace && state.extensionCommandCompatibilityByWorkspace[workspace.id],
    sessionKey: key,
    model: { provider: session?.config?.provider, modelId: session?.config?.modelId },
    running: isRunning,
    focusComposer,
    actions: {
      submitCommand: (command) => {
        submit(command).catch(reportRequest);
      },
      openSettings: (section) => options.openSettings(resolveRepoWorkspaceId(state.workspaces, workspace?.id), section),
      openTree: openTreeModal,
      setModel,
      setThinkingLevel: (level) => configure((...ids) => app.setSessionThinkingLevel(...ids, level)),
      loginProvider: (providerId) => configure((workspaceId) => app.loginProvider(workspaceId, providerId)),
      logoutProvider: (providerId) => configure((workspaceId) => app.logoutProvider(workspaceId, providerId)),
    },
  });
  const mentionMenu = useMentionMenu({
    draft: text,
    composerRef,
    workspaceId: workspace?.id,
    runtime,
  });

  /** The message whose button was pressed may leave the queue, and would take the focus along. */
  const changeQueue = (action: () => Promise<DesktopAppState>) => {
    requestAfterDraft(action).then(focusComposer, reportRequest);
  };

  const addAttachments = (attachments: readonly ComposerAttachment[]) => {
    if (attachments.length > 0) send(() => app.addComposerAttachments(attachments, thread));
  };
  const addFiles = async (files: readonly AttachableFile[]) => {
    if (!thread) return;
    setRefusal(undefined);
    const leftOut = await attaching.attach(files, key, (attachment) =>
      change(() => app.addComposerAttachments([attachment], thread)),
    );
    if (leftOut) setRefusal(leftOut);
  };

  const gestures = useComposerGestures({
    slashMenu,
    mentionMenu,
    addFiles,
    addImage: (image) => addAttachments([image]),
    onSend: ({ metaKey, ctrlKey }) => submitComposerDraft({ deliverAs: metaKey || ctrlKey ? 'steer' : 'followUp' }),
  });

  return {
    composerAttachments,
    waitingFiles,
    cancelWaitingFile: attaching.cancel,
    hasInput,
    isRunning,
    lastError: refusal ?? (state.lastError === told ? undefined : state.lastError),
    modelOnboarding,
    slashMenu,
    mentionMenu,
    submitComposerDraft,
    setModel,
    /** For the button, which leaves the page with the run. */
    stopRun: () => {
      stopRun();
      focusComposer();
    },
    ...gestures,
    handlePastedClipboardImage: async (attachment: ComposerAttachment) => {
      if (document.activeElement === composerRef.current) addAttachments([attachment]);
      else if (document.activeElement === options.newThread.composerRef.current)
        options.newThread.appendAttachment(attachment);
    },
    handlePickAttachments: () => {
      const attached = app.pickComposerAttachments().then((files) => {
        focusComposer();
        return addFiles(files);
      });
      attached.catch(reportRequest);
    },
    handleRemoveAttachment: (id: string) => send(() => app.removeComposerAttachment(id)),
    handleEditQueuedMessage: (id: string) =>
      changeQueue(() => app.editQueuedComposerMessage(id, draft.composerDraftRef.current)),
    /** As if it had been taken into the composer and sent from there; what is being written comes back afterwards. */
    handleSendQueuedMessage: ({ id, text: queued }: QueuedComposerMessage) =>
      changeQueue(async () => {
        const answer = await change(() => app.editQueuedComposerMessage(id, draft.composerDraftRef.current));
        if (answer.editingQueuedMessageId !== id) return answer;
        options.onSent();
        return app.submitComposer(queued, thread && { thread });
      }),
    handleCancelQueuedEdit: () => changeQueue(() => app.cancelQueuedComposerEdit()),
    handleRemoveQueuedMessage: (id: string) => changeQueue(() => app.removeQueuedComposerMessage(id)),
    handleSteerQueuedMessage: (id: string) => changeQueue(() => app.steerQueuedComposerMessage(id)),
    /** Puts a slash command into the composer. */
    fillComposerFromSlash: slashMenu.fillComposerFromSlash,
  };
}

import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { ComposerAttachment, ThreadEnvironmentKind } from '../../../common/composer.ts';
import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import type { DesktopAppState } from '../../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../../common/workspace-family.ts';
import { reportRequest, type SetSnapshot, updateSnapshot } from '../../ui/app-state.tsx';
import type { WorkspaceContext } from '../../ui/workspace-context.ts';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n } from '../../ui/i18n.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { AttachableFile } from '../composer/attachments.ts';
import { useAttaching } from '../composer/use-attaching.ts';
import { useComposerGestures } from '../composer/use-composer-gestures.ts';
import { draftText } from '../composer/draft-text.ts';
import { parseTreeComposerCommand } from '../composer/slash-commands.ts';
import { useMentionMenu } from '../composer/use-mention-menu.ts';
import { useSlashMenu } from '../composer/use-slash-menu.ts';
import { deriveModelOnboardingState } from '../models/model-onboarding.tsx';
import { getEffectiveModelRuntime, resolveModelChoice } from '../../settings/models/model-options.ts';
import { useKeptDraft } from './use-kept-draft.ts';
import { useRestartDraft } from './use-restart-draft.ts';

interface NewThreadOptions {
  api: CorvelaneApp;
  snapshot: DesktopAppState;
  setSnapshot: SetSnapshot;
  context: WorkspaceContext;
  expandWorkspace: (workspaceId: string) => void;
  openSettings: (workspaceId?: string, section?: string) => void;
}

export type NewThreadController = ReturnType<typeof useNewThreadController>;

/** Everything that the user has settled about a thread before it exists. */
export interface NewThreadDraft {
  /** The project; empty when there is none. */
  rootWorkspaceId: string;
  environment: ThreadEnvironmentKind;
  /** With the case contexts that travel behind the text. */
  prompt: string;
  attachments: readonly ComposerAttachment[];
  /** Chosen for this thread; the project's defaults hold where nothing is. */
  provider: string | undefined;
  modelId: string | undefined;
  thinkingLevel: string | undefined;
}

const ownModel = { provider: undefined, modelId: undefined, thinkingLevel: undefined };
const defaults = { environment: 'local', ...ownModel } as const;
/** Translated where it is shown. */
const signInFirst = 'Sign in with your browser to start a conversation.';

const emptyDraft: NewThreadDraft = { rootWorkspaceId: '', prompt: '', attachments: [], ...defaults };

/** The thread that is being written before it exists: its project, prompt and files. One for the life of the window. */
export function useNewThreadController(options: NewThreadOptions) {
  const { api, snapshot, setSnapshot, context, expandWorkspace, openSettings } = options;
  const { rootWorkspace, rootWorkspaceOptions, visibleWorkspaces, selectedWorkspace } = context;
  const { t } = useI18n();
  const composerRef = useRef<HTMLTextAreaElement>(null);
  const [draft, readDraft, changeDraft] = useRecord(emptyDraft);
  const [composerError, setComposerError] = useState<string>();
  const [submitting, setSubmitting] = useState(false);
  /** Known at once, before the page has been drawn with `submitting`. */
  const isStarting = useRef(false);
  const request = (action: () => Promise<DesktopAppState>) => updateSnapshot(api, setSnapshot, action);

  // ---- The project ----

  /** Just opened, and awaited among the projects. */
  const pendingWorkspaceId = useRef('');
  const requestedWorkspaceId = useRef('');
  const seenView = useRef<DesktopAppState['activeView']>(undefined);
  const { workspaces, activeView } = snapshot;
  const isProject = (id: string | undefined) => rootWorkspaceOptions.some((project) => project.id === id);
  const projectOf = (id: string | undefined) => resolveRepoWorkspaceId(workspaces, id);

  /** Follows the projects that there are. Of several reasons to choose one the last counts. */
  const settleProject = useStableCallback(() => {
    let { rootWorkspaceId } = readDraft();
    if (!isProject(rootWorkspaceId)) rootWorkspaceId = rootWorkspaceOptions[0]?.id ?? '';
    if (!rootWorkspaceId) changeDraft({ environment: 'local' });

    const opened = projectOf(pendingWorkspaceId.current);
    if (opened && isProject(opened)) {
      rootWorkspaceId = opened;
      pendingWorkspaceId.current = '';
    }

    const isEntering = activeView === 'new-thread' && seenView.current !== 'new-thread';
    seenView.current = activeView;
    if (isEntering) {
      rootWorkspaceId = projectOf(requestedWorkspaceId.current || selectedWorkspace?.id) ?? rootWorkspaceId;
      requestedWorkspaceId.current = '';
    }
    changeDraft({ rootWorkspaceId });
  });
  useLayoutEffect(() => settleProject(), [settleProject, rootWorkspaceOptions, workspaces, activeView]);

  const workspace = rootWorkspaceOptions.find(({ id }) => id === draft.rootWorkspaceId);

  /** Words and files that have not been sent stay: who looked something up meanwhile comes back this way. */
  const resetSurface = (workspaceId?: string) => {
    const next = projectOf(workspaceId) ?? rootWorkspace?.id ?? visibleWorkspaces[0]?.id;
    changeDraft({ ...defaults, ...(next && { rootWorkspaceId: next }) });
    setComposerError(undefined);
  };
  const showSurface = async (workspaceId = '') => {
    requestedWorkspaceId.current = workspaceId;
    await request(() => api.setActiveView('new-thread'));
    requestAnimationFrame(() => composerRef.current?.focus());
  };

  // ---- The model ----

  const runtime = getEffectiveModelRuntime(snapshot, workspace);
  const model = resolveModelChoice(runtime, draft);
  const modelOnboarding = deriveModelOnboardingState(runtime, model);

  /** The first model that is chosen becomes the default, or it would have to be chosen for every conversation. */
  const setModel = (provider: string, modelId: string) => {
    changeDraft({ provider, modelId });
    if (!runtime?.settings.defaultModelId) inProject((id) => api.setDefaultModel(id, provider, modelId));
  };

  // ---- Prompt and files ----

  const setPrompt = (prompt: string) => changeDraft({ prompt });
  const appendAttachments = (added: readonly ComposerAttachment[]) =>
    changeDraft({ attachments: [...readDraft().attachments, ...added] });
  const attaching = useAttaching();
  const addFiles = async (files: readonly AttachableFile[]) => {
    setComposerError(undefined);
    const leftOut = await attaching.attach(files, '', (attachment) => appendAttachments([attachment]));
    if (leftOut) setComposerError(leftOut);
  };
  const hasInput = draft.prompt.trim() !== '' || draft.attachments.length + attaching.waiting.length > 0;

  const text = draftText(
    draft.prompt,
    () => readDraft().prompt,
    (prompt) => {
      setComposerError(undefined);
      setPrompt(prompt);
    },
  );
  const focusComposer = () => {
    requestAnimationFrame(() => composerRef.current?.focus());
  };
  const inProject = (action: (workspaceId: string) => Promise<DesktopAppState>) => {
    if (workspace) request(() => action(workspace.id)).catch(reportRequest);
  };
  const slashMenu = useSlashMenu({
    api,
    draft: text,
    runtime,
    modelRuntime: runtime,
    sessionKey: `new-thread:${workspace?.id ?? ''}`,
    model,
    focusComposer,
    actions: {
      openSettings: (section) => openSettings(workspace?.id, section),
      setModel,
      setThinkingLevel: (thinkingLevel) => changeDraft({ thinkingLevel }),
      loginProvider: (providerId) => inProject((id) => api.loginProvider(id, providerId)),
      logoutProvider: (providerId) => inProject((id) => api.logoutProvider(id, providerId)),
    },
  });
  const mentionMenu = useMentionMenu({
    api,
    draft: text,
    composerRef,
    workspaceId: workspace?.id,
    runtime,
    request,
  });

  const forgetSignIn = useStableCallback(async () => {
    if (composerError === signInFirst && (await isSignedIn())) setComposerError(undefined);
  });
  useEffect(
    () =>
      window.legalApp?.onAccountChanged(() => {
        forgetSignIn().catch(console.error);
      }),
    [forgetSignIn],
  );

  // ---- The start ----

  const start = async () => {
    await attaching.settled('');
    const { rootWorkspaceId, environment, prompt, attachments } = readDraft();
    if (api.managedModels && !(await isSignedIn())) {
      setComposerError(signInFirst);
      return;
    }
    const state = await request(() =>
      api.startThread({
        rootWorkspaceId,
        environment: workspace?.hasGit ? environment : 'local',
        prompt,
        attachments,
        ...(model.provider && { provider: model.provider }),
        ...(model.modelId && { modelId: model.modelId }),
        ...(model.thinkingLevel && { thinkingLevel: model.thinkingLevel }),
      }),
    );
    if (state.lastError) {
      setComposerError(state.lastError);
      return;
    }
    // What was written and added meanwhile belongs to the next thread.
    const now = readDraft();
    changeDraft({
      prompt: now.prompt === prompt ? '' : now.prompt,
      attachments: now.attachments.filter(({ id }) => !attachments.some((sent) => sent.id === id)),
    });
    // Of several windows that were closed over half-written words, one after the other is gone on with.
    await takeUpKeptDraft(true);
  };

  const startThread = async () => {
    if (isStarting.current || !workspace || !hasInput || modelOnboarding.requiresModelSelection) return;
    const tree = parseTreeComposerCommand(text.read());
    if (tree) {
      setComposerError(t(tree.type === 'error' ? tree.message : '/tree is only available inside an existing session.'));
      return;
    }
    isStarting.current = true;
    setSubmitting(true);
    setComposerError(undefined);
    expandWorkspace(workspace.id);
    try {
      await start();
    } catch (error) {
      setComposerError(failureMessage(error));
    } finally {
      isStarting.current = false;
      setSubmitting(false);
    }
  };

  const gestures = useComposerGestures({
    api,
    slashMenu,
    mentionMenu,
    addFiles,
    addImage: (image) => appendAttachments([image]),
    onSend: startThread,
  });

  const { takeUpKeptDraft, writeKeptDraft } = useKeptDraft({ draft, readDraft, changeDraft });
  const preserveGraphRestartDraft = useRestartDraft({
    api,
    snapshot,
    setSnapshot,
    projects: rootWorkspaceOptions,
    readDraft,
    changeDraft,
    showSurface,
    onError: setComposerError,
    onTried: (hasRestored) => takeUpKeptDraft(!hasRestored),
  });

  return {
    composerRef,
    submitting,
    workspace,
    runtime,
    rootWorkspaceId: draft.rootWorkspaceId,
    environment: draft.environment,
    prompt: draft.prompt,
    attachments: draft.attachments,
    waitingFiles: attaching.waiting,
    cancelWaitingFile: attaching.cancel,
    composerError,
    resolvedProvider: model.provider,
    resolvedModelId: model.modelId,
    resolvedThinkingLevel: model.thinkingLevel,
    modelOnboarding,
    hasInput,
    slashMenu,
    mentionMenu,

    setPrompt,
    setEnvironment: (environment: ThreadEnvironmentKind) => changeDraft({ environment }),
    setModel,
    setThinkingLevel: (thinkingLevel: string) => changeDraft({ thinkingLevel }),
    /** The workspace becomes the project as soon as there is one of it. */
    setPendingWorkspaceId: (id: string) => {
      pendingWorkspaceId.current = id;
      settleProject();
    },
    selectWorkspace: (rootWorkspaceId: string) => {
      pendingWorkspaceId.current = '';
      changeDraft({ rootWorkspaceId, ...ownModel });
      setComposerError(undefined);
    },
    resetSurface,
    openSurface: async (workspaceId?: string) => {
      pendingWorkspaceId.current = '';
      resetSurface(workspaceId);
      await showSurface(workspaceId);
    },

    pickAttachments: () => {
      const attached = api.pickComposerAttachments().then((files) => {
        composerRef.current?.focus();
        return addFiles(files);
      });
      attached.catch(reportRequest);
    },
    appendAttachment: (attachment: ComposerAttachment) => appendAttachments([attachment]),
    removeAttachment: (id: string) =>
      changeDraft({ attachments: readDraft().attachments.filter((attachment) => attachment.id !== id) }),
    ...gestures,
    startThread,
    /** The window may be about to close. */
    preserveDraft: async (...restart: Parameters<typeof preserveGraphRestartDraft>) => {
      writeKeptDraft();
      await preserveGraphRestartDraft(...restart);
    },
  };
}

async function isSignedIn(): Promise<boolean> {
  const answer = await window.legalApp?.bootstrap();
  return Boolean(answer?.account.user);
}

/** A record in the page's state that can also be read as it is now, by what was waiting for an answer. */
function useRecord<Value extends object>(
  initial: Value,
): [value: Value, read: () => Value, change: (changes: Partial<Value>) => void] {
  const [value, setValue] = useState(initial);
  const latest = useRef(value);
  const read = useCallback(() => latest.current, []);
  const change = useCallback((changes: Partial<Value>) => {
    const names = Object.keys(changes) as (keyof Value)[];
    if (names.every((name) => Object.is(latest.current[name], changes[name]))) return;
    latest.current = { ...latest.current, ...changes };
    setValue(latest.current);
  }, []);
  return [value, read, change];
}

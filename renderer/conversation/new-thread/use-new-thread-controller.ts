import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { ComposerAttachment, ThreadEnvironmentKind } from '../../../common/composer.ts';
import {
  newThreadDraftIn,
  newThreadPlace,
  wordsOfAttached,
  wordsOfNewThread,
  wordsSentWith,
} from '../../../common/new-thread-draft.ts';
import type { DesktopAppState, SessionRef } from '../../../common/state.ts';
import { resolveRepoWorkspaceId } from '../../../common/workspace-family.ts';
import { reportRequest, useAppState, useHalfWrittenWords, useRequests } from '../../ui/app-state.tsx';
import { useWorkspaceContext } from '../../ui/use-workspace-context.ts';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n } from '../../ui/i18n.tsx';
import type { WrittenPlace } from '../../ui/half-written.ts';
import { readStorage, writeStorage } from '../../ui/page-storage.ts';
import { useHalfWritten } from '../../ui/use-half-written.ts';
import type { AskForGitTrust } from '../../ui/use-git-trust.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { AttachableFile } from '../composer/attachments.ts';
import { useAttaching } from '../composer/use-attaching.ts';
import { useComposerGestures } from '../composer/use-composer-gestures.ts';
import { draftText } from '../composer/draft-text.ts';
import { parseTreeComposerCommand } from '../composer/slash-commands.ts';
import { useMentionMenu } from '../composer/use-mention-menu.ts';
import { useSlashMenu } from '../composer/use-slash-menu.ts';
import { deriveModelOnboardingState } from '../models/model-onboarding.tsx';
import {
  getEffectiveModelRuntime,
  choiceBecomesDefault,
  resolveModelChoice,
} from '../../settings/models/model-options.ts';

interface NewThreadOptions {
  /** Puts words before those in the composer of this thread; false when the page shows another one. */
  writeBefore: (thread: SessionRef, words: string) => boolean;
  askForGitTrust: AskForGitTrust;
  expandWorkspace: (workspaceId: string) => void;
  openSettings: (workspaceId?: string, section?: string) => void;
}

export type NewThreadController = ReturnType<typeof useNewThreadController>;

const ownModel = { provider: undefined, modelId: undefined, thinkingLevel: undefined };
/** Translated where it is shown. */
const signInFirst = 'Sign in with your browser to start a conversation.';

/** Which project the last words were for: a new window begins there. */
const PROJECT_KEY = 'corvelane:new-thread-project:v1';

/** The thread that is being written before it exists: its project, prompt and files. One for the life of the window. */
export function useNewThreadController(options: NewThreadOptions) {
  const { expandWorkspace, openSettings } = options;
  const { rootWorkspace, rootWorkspaceOptions, visibleWorkspaces, selectedWorkspace } = useWorkspaceContext();
  const { t } = useI18n();
  const { app, legal, change } = useRequests();
  const state = useAppState((held) => held);
  const composerRef = useRef<HTMLTextAreaElement>(null);
  const [rootWorkspaceId, readProject, setProject] = useHeld('');
  const [composerError, setComposerError] = useState<string>();
  const [submitting, setSubmitting] = useState(false);
  /** Known at once, before the page has been drawn with `submitting`. */
  const isStarting = useRef(false);

  // ---- What is written, each project's own ----

  const words = useHalfWrittenWords();
  const attaching = useAttaching();
  const { written } = useHalfWritten(newThreadPlace(rootWorkspaceId));
  const draft = useMemo(() => newThreadDraftIn(written), [written]);
  const wordsOf = (projectId = readProject()) => words.at(newThreadPlace(projectId));
  const readDraft = () => newThreadDraftIn(wordsOf().read());
  const changeDraft = (changes: Parameters<typeof wordsOfNewThread>[0]) => wordsOf().change(wordsOfNewThread(changes));

  /** The words go along to the project that was chosen for them, unless something is written there already. */
  const goOnIn = (projectId: string) => {
    const before = readProject();
    const [here, there] = [wordsOf(before), wordsOf(projectId)];
    const move = () => {
      const { prompt, attachments } = newThreadDraftIn(there.read());
      if (here === there || prompt || attachments.length > 0) return;
      const { provider: _provider, modelId: _model, thinkingLevel: _level, ...moved } = here.read();
      there.change(moved);
      here.change(Object.fromEntries(Object.keys(here.read()).map((name) => [name, null])));
      attaching.move(before, projectId);
    };
    whenRead([here, there], move);
    setProject(projectId);
  };

  // ---- The project ----

  /** Just opened, and awaited among the projects; for what is being written, or for itself. */
  const pending = useRef({ id: '', isChosen: false });
  const requestedWorkspaceId = useRef('');
  const seenView = useRef<DesktopAppState['activeView']>(undefined);
  const { workspaces, activeView } = state;
  const isProject = (id: string | undefined) => rootWorkspaceOptions.some((project) => project.id === id);
  const projectOf = (id: string | undefined) => resolveRepoWorkspaceId(workspaces, id);

  /** Follows the projects that there are. Of several reasons to choose one the last counts. */
  const settleProject = useStableCallback(() => {
    if (!isProject(readProject())) {
      const first = rootWorkspaceOptions[0]?.id ?? '';
      if (readProject()) setProject(first);
      else goOnIn(first);
    }

    const opened = projectOf(pending.current.id);
    if (opened && isProject(opened)) {
      if (pending.current.isChosen) goOnIn(opened);
      else setProject(opened);
      pending.current = { id: '', isChosen: false };
    }

    const isEntering = activeView === 'new-thread' && seenView.current !== 'new-thread';
    const before = seenView.current === undefined ? readStorage(PROJECT_KEY) : undefined;
    seenView.current = activeView;
    if (!isEntering) return;
    const asked = requestedWorkspaceId.current || (isProject(before) ? before : selectedWorkspace?.id);
    setProject(projectOf(asked) ?? readProject());
    requestedWorkspaceId.current = '';
  });
  useLayoutEffect(() => settleProject(), [settleProject, rootWorkspaceOptions, workspaces, activeView]);
  useEffect(() => {
    if (activeView === 'new-thread') writeStorage(PROJECT_KEY, rootWorkspaceId);
  }, [activeView, rootWorkspaceId]);

  const workspace = rootWorkspaceOptions.find(({ id }) => id === rootWorkspaceId);

  /** Words and files that have not been sent stay: who looked something up meanwhile comes back this way. */
  const resetSurface = (workspaceId?: string) => {
    const next = projectOf(workspaceId) ?? rootWorkspace?.id ?? visibleWorkspaces[0]?.id;
    if (next) setProject(next);
    changeDraft({ environment: 'local', ...ownModel });
    setComposerError(undefined);
  };
  const showSurface = async (workspaceId = '') => {
    requestedWorkspaceId.current = workspaceId;
    await change(() => app.setActiveView('new-thread'), { activeView: 'new-thread' });
    requestAnimationFrame(() => composerRef.current?.focus());
  };

  // ---- The model ----

  const runtime = getEffectiveModelRuntime(state, workspace);
  const model = resolveModelChoice(runtime, draft);
  const becomesDefault = choiceBecomesDefault(state, runtime);
  const modelOnboarding = deriveModelOnboardingState(runtime, model, becomesDefault);

  const setModel = (provider: string, modelId: string) => {
    changeDraft({ provider, modelId });
    if (becomesDefault) change(() => app.setDefaultModel(workspace?.id ?? '', provider, modelId)).catch(reportRequest);
  };

  // ---- Prompt and files ----

  const setPrompt = (prompt: string) => changeDraft({ prompt });
  /** A file that takes a while to open goes where it was given, whatever is written by then. */
  const appendAttachments = (added: readonly ComposerAttachment[], projectId = readProject()) => {
    const place = wordsOf(projectId);
    place.change(wordsOfAttached(added, place.read()));
  };
  const addFiles = async (files: readonly AttachableFile[]) => {
    setComposerError(undefined);
    const leftOut = await attaching.attach(files, readProject(), (file, place) => appendAttachments([file], place));
    if (leftOut) setComposerError(leftOut);
  };
  const waitingFiles = attaching.waiting.filter(({ place }) => place === rootWorkspaceId);
  const hasInput = draft.prompt.trim() !== '' || draft.attachments.length + waitingFiles.length > 0;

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
    if (workspace) change(() => action(workspace.id)).catch(reportRequest);
  };
  const slashMenu = useSlashMenu({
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
      loginProvider: (providerId) => inProject((id) => app.loginProvider(id, providerId)),
      logoutProvider: (providerId) => inProject((id) => app.logoutProvider(id, providerId)),
    },
  });
  const mentionMenu = useMentionMenu({
    draft: text,
    composerRef,
    workspaceId: workspace?.id,
    runtime,
  });

  const readWorkspaces = useStableCallback(() => workspaces);
  const isSignedIn = async () => Boolean((await legal.bootstrap()).account.user);
  const forgetSignIn = useStableCallback(async () => {
    if (composerError === signInFirst && (await isSignedIn())) setComposerError(undefined);
  });
  useEffect(
    () =>
      legal.onAccountChanged(() => {
        forgetSignIn().catch(console.error);
      }),
    [legal, forgetSignIn],
  );

  // ---- The start ----

  const start = async () => {
    const projectId = readProject();
    // Whoever types on means the next message, however long the program takes with this one.
    const { prompt } = readDraft();
    await attaching.settled(projectId);
    if (app.managedModels && !(await isSignedIn())) {
      setComposerError(signInFirst);
      return;
    }
    const place = wordsOf(projectId);
    // The program throws away what it has been sent, and so has to know it.
    await place.flush().catch(reportRequest);
    const { attachments, provider, modelId, thinkingLevel, ...chosen } = newThreadDraftIn(place.read());
    const environment = workspace?.hasGit ? chosen.environment : 'local';
    if (environment === 'worktree' && !(await options.askForGitTrust(workspace))) return;
    const before = readWorkspaces();
    const { lastError, selectedWorkspaceId, selectedSessionId } = await change(() =>
      app.startThread({
        rootWorkspaceId: projectId,
        environment,
        prompt,
        attachments,
        // Only what was chosen: the program knows the project's defaults, also before this page has them.
        ...(provider && { provider }),
        ...(modelId && { modelId }),
        ...(thinkingLevel && { thinkingLevel }),
      }),
    );
    if (lastError) {
      setComposerError(lastError);
      return;
    }
    const hasGoneOn = newThreadDraftIn(place.read()).prompt.startsWith(prompt);
    place.change(wordsSentWith({ prompt, attachments }, place.read()));
    const next = newThreadDraftIn(place.read()).prompt;
    const thread = { workspaceId: selectedWorkspaceId, sessionId: selectedSessionId };
    // Whoever was looking at another thread by then still does.
    const isShown = !before.some(({ sessions }) => sessions.some(({ id }) => id === selectedSessionId));
    if (!prompt || !hasGoneOn || !next || !isShown || !options.writeBefore(thread, next)) return;
    place.change({ prompt: null });
    await place.flush();
  };

  const startThread = async () => {
    if (isStarting.current || !workspace || !hasInput || modelOnboarding.requiresModelSelection) return;
    const tree = parseTreeComposerCommand(text.read());
    if (tree) {
      setComposerError(t(tree.type === 'error' ? tree.message : '/tree works in a conversation that has begun.'));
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
    slashMenu,
    mentionMenu,
    addFiles,
    addImage: (image) => appendAttachments([image]),
    onSend: startThread,
  });

  return {
    composerRef,
    submitting,
    workspace,
    runtime,
    rootWorkspaceId,
    environment: draft.environment,
    prompt: draft.prompt,
    attachments: draft.attachments,
    waitingFiles,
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
    /** For what another view adds to the words of the project, which may have been opened a moment ago. */
    extendPrompt: (extend: (prompt: string) => string) => {
      const place = wordsOf();
      whenRead([place], () => place.change({ prompt: extend(newThreadDraftIn(place.read()).prompt) }));
    },
    setEnvironment: (environment: ThreadEnvironmentKind) => changeDraft({ environment }),
    setModel,
    setThinkingLevel: (thinkingLevel: string) => changeDraft({ thinkingLevel }),
    /** The workspace becomes the project as soon as there is one of it. */
    setPendingWorkspaceId: (id: string) => {
      pending.current = { id, isChosen: activeView === 'new-thread' };
      settleProject();
    },
    selectWorkspace: (projectId: string) => {
      pending.current = { id: '', isChosen: false };
      if (isProject(projectId)) goOnIn(projectId);
      changeDraft(ownModel);
      setComposerError(undefined);
    },
    resetSurface,
    showSurface,
    openSurface: async (workspaceId?: string) => {
      pending.current = { id: '', isChosen: false };
      resetSurface(workspaceId);
      await showSurface(workspaceId);
    },

    pickAttachments: () => {
      const attached = app.pickComposerAttachments().then((files) => {
        composerRef.current?.focus();
        return addFiles(files);
      });
      attached.catch(reportRequest);
    },
    appendAttachment: (attachment: ComposerAttachment) => appendAttachments([attachment]),
    removeAttachment: (id: string) => wordsOf().change(wordsSentWith({ attachments: [{ id }] }, wordsOf().read())),
    ...gestures,
    startThread,
  };
}

/** Until it is known what was written before, the old words and the new ones would be mixed. */
function whenRead(places: readonly WrittenPlace[], work: () => void): void {
  if (places.every((place) => place.isRead())) work();
  else Promise.all(places.map((place) => place.flush())).then(work, reportRequest);
}

/** A value of the page that can also be read as it is now, by what was waiting for an answer. */
function useHeld(initial: string): [value: string, read: () => string, set: (value: string) => void] {
  const [value, setValue] = useState(initial);
  const latest = useRef(value);
  const read = useCallback(() => latest.current, []);
  const set = useCallback((next: string) => {
    latest.current = next;
    setValue(next);
  }, []);
  return [value, read, set];
}

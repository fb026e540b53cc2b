import type { ComposerAttachment } from '../../common/composer.ts';
import {
  type CorvelaneApp,
  type DesktopEvents,
  type DesktopRequests,
  desktopEvents,
  desktopRequests,
} from '../../common/desktop-requests.ts';
import {
  type LegalApp,
  type LegalEvents,
  type LegalRequests,
  legalEvents,
  legalRequests,
} from '../../common/legal-requests.ts';
import {
  getSelectedWorkspace,
  sessionKey,
  type DesktopAppState,
  type ResolvedTheme,
  type SessionRecord,
  type SessionRef,
  type WorkspaceRecord,
} from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE, type TranscriptItem } from '../../common/transcript.ts';
import { fakeSettings } from './fake-settings.ts';
import { sampleDesk, sampleMatter, sampleRuntime, session, workspace, type SampleDesk } from './sample-cases.ts';

type Answers<Requests> = {
  [Name in keyof Requests]?: Requests[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Answer | Promise<Answer>
    : never;
};

export interface FakeBridgeOptions {
  desk?: SampleDesk;
  platform?: string;
  theme?: ResolvedTheme;
  managedModels?: boolean;
  /** Milliseconds between two pieces of a streamed answer. */
  pace?: number;
}

export type FakeBridges = ReturnType<typeof createFakeBridges>;

/**
 * Both bridges over a state in memory, so that the whole page runs in any browser tab and in tests. `desktop` and
 * `legal` hold the answers by the requests' names and may be replaced one by one; a request without an answer rejects.
 */
export function createFakeBridges(options: FakeBridgeOptions = {}) {
  const desk = options.desk ?? sampleDesk();
  let state = desk.state;
  let theme = options.theme ?? 'light';
  let ids = 0;
  const nextId = (kind: string) => `${kind}-${++ids}`;
  const transcripts = new Map(Object.entries(desk.transcripts));
  const asked: { name: string; args: readonly unknown[] }[] = [];
  const listeners = new Map<string, Set<(payload: never) => unknown>>();

  const push = <Name extends keyof DesktopEvents | keyof LegalEvents>(
    name: Name,
    payload: (DesktopEvents & LegalEvents)[Name],
  ): unknown[] => [...(listeners.get(name) ?? [])].map((listener) => listener(payload as never));

  const selected = (): SessionRef => ({ workspaceId: state.selectedWorkspaceId, sessionId: state.selectedSessionId });

  const selectedTranscript = () =>
    state.selectedSessionId ? { ...selected(), transcript: transcripts.get(sessionKey(selected())) ?? [] } : null;

  /** What any action of the main process does: replace the state, raise the revision, tell the page. */
  const change = (changes: Partial<DesktopAppState>): DesktopAppState => {
    const shown = sessionKey(selected());
    const { lastError: _overcome, ...before } = state;
    state = { ...before, ...changes, revision: state.revision + 1 };
    push('onStateChanged', state);
    if (sessionKey(selected()) !== shown) push('onSelectedTranscriptChanged', selectedTranscript());
    return state;
  };

  const changeWorkspace = (id: string, update: (workspace: WorkspaceRecord) => WorkspaceRecord) =>
    change({ workspaces: state.workspaces.map((one) => (one.id === id ? update(one) : one)) });

  const changeSession = (ref: SessionRef, changes: Partial<Record<keyof SessionRecord, unknown>>) =>
    changeWorkspace(ref.workspaceId, (owner) => ({
      ...owner,
      sessions: owner.sessions.map((one) =>
        one.id === ref.sessionId
          ? (Object.fromEntries(
              Object.entries({ ...one, ...changes }).filter(([, value]) => value !== undefined),
            ) as unknown as SessionRecord)
          : one,
      ),
    }));

  const changeTranscript = (
    ref: SessionRef,
    update: (items: readonly TranscriptItem[]) => readonly TranscriptItem[],
  ) => {
    transcripts.set(sessionKey(ref), update(transcripts.get(sessionKey(ref)) ?? []));
    if (sessionKey(ref) === sessionKey(selected())) push('onSelectedTranscriptChanged', selectedTranscript());
  };

  const refuse = (message: string) => change({ lastError: message });
  const select = (ref: SessionRef) =>
    change({ selectedWorkspaceId: ref.workspaceId, selectedSessionId: ref.sessionId, activeView: 'threads' });
  const running = new Map<string, ReturnType<typeof setInterval>>();

  const stopRun = (ref: SessionRef) => {
    clearInterval(running.get(sessionKey(ref)));
    running.delete(sessionKey(ref));
    return changeSession(ref, { status: 'idle', runningSince: undefined, updatedAt: new Date().toISOString() });
  };

  /** A thread at work: the prompt appears, then an answer word by word. */
  const run = (ref: SessionRef, prompt: string, attachments: readonly ComposerAttachment[] = []) => {
    const createdAt = new Date().toISOString();
    const message = { kind: 'message', createdAt } as const;
    const answer = nextId('answer');
    const words = `This answer comes from the test bench. You wrote: ${prompt}`.split(/(?<= )/);
    changeTranscript(ref, (items) => [
      ...items,
      {
        ...message,
        id: nextId('prompt'),
        role: 'user',
        text: prompt,
        ...(attachments.length && { attachments: attachments.map(({ id: _id, ...attachment }) => attachment) }),
      },
      { ...message, id: answer, role: 'assistant', text: '' },
    ]);
    running.set(
      sessionKey(ref),
      setInterval(() => {
        const word = words.shift();
        if (word === undefined) {
          stopRun(ref);
          return;
        }
        changeTranscript(ref, (items) =>
          items.map((item) =>
            item.id === answer && item.kind === 'message' ? { ...item, text: item.text + word } : item,
          ),
        );
      }, options.pace ?? 60),
    );
    return changeSession(ref, { status: 'running', runningSince: createdAt, preview: prompt });
  };

  const openWorkspace = (path: string) => {
    const id = nextId('workspace');
    const opened = workspace(id, path.split('/').at(-1) || path, [], { path });
    change({
      workspaces: [...state.workspaces, opened],
      runtimeByWorkspace: { ...state.runtimeByWorkspace, [id]: sampleRuntime(opened) },
      selectedWorkspaceId: id,
      selectedSessionId: '',
      activeView: 'new-thread',
    });
    push('onWorkspacePicked', id);
    return state;
  };

  const desktop: Answers<DesktopRequests> = {
    getState: () => state,
    getSelectedTranscript: selectedTranscript,
    ...fakeSettings({ getState: () => state, change }, options.managedModels ?? false),

    getThemeMode: () => state.themeMode,
    getResolvedTheme: () => theme,
    setThemeMode: (themeMode) => {
      theme = themeMode === 'system' ? 'light' : themeMode;
      push('onThemeChanged', theme);
      return change({ themeMode });
    },
    setThemePresetId: (themePresetId) => change({ themePresetId }),
    setEnableTransparency: (enableTransparency) => change({ enableTransparency }),
    setLanguage: (language) => change({ language }),
    setNotificationPreferences: (preferences) =>
      change({ notificationPreferences: { ...state.notificationPreferences, ...preferences } }),
    setIntegratedTerminalShell: (integratedTerminalShell) => change({ integratedTerminalShell }),
    setActiveView: (activeView) => change({ activeView }),
    setSidebarCollapsed: (sidebarCollapsed) => change({ sidebarCollapsed }),

    addWorkspacePath: openWorkspace,
    pickWorkspace: () => openWorkspace(`/home/ann/Cases/Case ${state.workspaces.length + 1}`),
    selectWorkspace: (id) =>
      select({ workspaceId: id, sessionId: state.workspaces.find((one) => one.id === id)?.sessions[0]?.id ?? '' }),
    renameWorkspace: (id, name) => changeWorkspace(id, (one) => ({ ...one, name })),
    removeWorkspace: (id) => {
      const workspaces = state.workspaces.filter((one) => one.id !== id);
      if (id !== state.selectedWorkspaceId) return change({ workspaces });
      const next = workspaces[0];
      return change({
        workspaces,
        selectedWorkspaceId: next?.id ?? '',
        selectedSessionId: next?.sessions[0]?.id ?? '',
      });
    },
    reorderWorkspaces: (workspaceOrder) => change({ workspaceOrder }),
    syncCurrentWorkspace: () => state,
    openWorkspaceInFinder: () => undefined,
    createWorktree: ({ workspaceId }) => {
      const id = nextId('worktree');
      const root = state.workspaces.find((one) => one.id === workspaceId);
      if (!root) return refuse(`Unknown workspace: ${workspaceId}`);
      const linked = workspace(`${id}-folder`, id, [], { kind: 'worktree', rootWorkspaceId: root.id, branchName: id });
      return change({
        workspaces: [...state.workspaces, linked],
        worktreesByWorkspace: {
          ...state.worktreesByWorkspace,
          [root.id]: [
            {
              id,
              rootWorkspaceId: root.id,
              linkedWorkspaceId: linked.id,
              name: id,
              path: linked.path,
              status: 'ready',
              branchName: id,
              updatedAt: new Date().toISOString(),
            },
            ...(state.worktreesByWorkspace[root.id] ?? []),
          ],
        },
        selectedWorkspaceId: linked.id,
        selectedSessionId: '',
      });
    },
    removeWorktree: ({ workspaceId, worktreeId }) => {
      const removed = state.worktreesByWorkspace[workspaceId]?.find((one) => one.id === worktreeId);
      return change({
        workspaces: state.workspaces.filter((one) => one.id !== removed?.linkedWorkspaceId),
        worktreesByWorkspace: {
          ...state.worktreesByWorkspace,
          [workspaceId]: (state.worktreesByWorkspace[workspaceId] ?? []).filter((one) => one.id !== worktreeId),
        },
        selectedWorkspaceId: workspaceId,
      });
    },

    selectSession: (ref) => {
      changeSession(ref, { hasUnseenUpdate: false });
      return select(ref);
    },
    renameSession: (ref, title) => changeSession(ref, { title }),
    archiveSession: (ref) => changeSession(ref, { archivedAt: new Date().toISOString() }),
    unarchiveSession: (ref) => changeSession(ref, { archivedAt: undefined }),
    markSessionRead: (ref) => changeSession(ref, { hasUnseenUpdate: false }),
    setSessionPinned: (ref, pinned) => changeSession(ref, { pinnedAt: pinned ? new Date().toISOString() : undefined }),
    reorderPinnedSessions: (pinnedSessionOrder) => change({ pinnedSessionOrder }),
    moveConversation: ({ sourceWorkspaceId, sourceSessionId, targetWorkspaceId }) => {
      const ref = { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId };
      const moved = state.workspaces
        .find((one) => one.id === sourceWorkspaceId)
        ?.sessions.find((one) => one.id === sourceSessionId);
      if (!moved) return refuse('The conversation no longer exists.');
      const target = { workspaceId: targetWorkspaceId, sessionId: sourceSessionId };
      transcripts.set(sessionKey(target), transcripts.get(sessionKey(ref)) ?? []);
      changeWorkspace(sourceWorkspaceId, (one) => ({
        ...one,
        sessions: one.sessions.filter((each) => each !== moved),
      }));
      changeWorkspace(targetWorkspaceId, (one) => ({ ...one, sessions: [moved, ...one.sessions] }));
      return select(target);
    },
    createSession: ({ workspaceId, title }) => {
      const created = session(nextId('session'), title ?? NEW_THREAD_PLACEHOLDER_TITLE, 0);
      changeWorkspace(workspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      return select({ workspaceId, sessionId: created.id });
    },
    startThread: ({ rootWorkspaceId, prompt, attachments }) => {
      const created = session(nextId('session'), prompt?.slice(0, 40) || NEW_THREAD_PLACEHOLDER_TITLE, 0);
      const ref = { workspaceId: rootWorkspaceId, sessionId: created.id };
      changeWorkspace(rootWorkspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      select(ref);
      return prompt ? run(ref, prompt, attachments) : state;
    },
    forkThread: ({ sourceWorkspaceId, sourceSessionId, rootWorkspaceId }) => {
      const source = { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId };
      const created = session(nextId('session'), 'Fork', 0);
      const ref = { workspaceId: rootWorkspaceId, sessionId: created.id };
      transcripts.set(sessionKey(ref), transcripts.get(sessionKey(source)) ?? []);
      changeWorkspace(rootWorkspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      return select(ref);
    },
    cancelCurrentRun: () => stopRun(selected()),
    getSessionTree: (ref) => {
      let roots: ReturnType<DesktopRequests['getSessionTree']>['roots'] = [];
      const messages = (transcripts.get(sessionKey(ref)) ?? []).filter((item) => item.kind === 'message');
      for (const { id, role, text } of messages.toReversed())
        roots = [{ id, kind: 'message', role, title: text.slice(0, 80), children: roots }];
      const leafId = messages.at(-1)?.id;
      return leafId === undefined ? { roots } : { roots, leafId };
    },
    navigateSessionTree: () => ({ state, result: {} }),
    sendChildThreadFollowUp: () => state,
    setChildSupervisionLoop: () => state,
    respondToHostUiRequest: (workspaceId, sessionId, { requestId }) => {
      const key = sessionKey({ workspaceId, sessionId });
      const shown = state.sessionExtensionUiBySession[key];
      if (!shown) return state;
      const pendingDialogs = shown.pendingDialogs.filter((one) => one.requestId !== requestId);
      return change({
        sessionExtensionUiBySession: { ...state.sessionExtensionUiBySession, [key]: { ...shown, pendingDialogs } },
      });
    },

    pickComposerAttachments: () => state,
    readClipboardImage: () => null,
    addComposerAttachments: (attachments) =>
      change({ composerAttachments: [...state.composerAttachments, ...attachments] }),
    removeComposerAttachment: (id) =>
      change({ composerAttachments: state.composerAttachments.filter((one) => one.id !== id) }),
    editQueuedComposerMessage: (id) =>
      change({
        editingQueuedMessageId: id,
        composerDraft: state.queuedComposerMessages.find((one) => one.id === id)?.text ?? '',
        composerDraftSyncSource: 'queued-message-edit',
        composerDraftSyncNonce: state.composerDraftSyncNonce + 1,
      }),
    cancelQueuedComposerEdit: () => {
      const { editingQueuedMessageId: _ended, ...rest } = state;
      state = rest;
      return change({ composerDraft: '', composerDraftSyncNonce: state.composerDraftSyncNonce + 1 });
    },
    removeQueuedComposerMessage: (id) =>
      change({ queuedComposerMessages: state.queuedComposerMessages.filter((one) => one.id !== id) }),
    steerQueuedComposerMessage: (id) =>
      change({ queuedComposerMessages: state.queuedComposerMessages.filter((one) => one.id !== id) }),
    updateComposerDraft: (composerDraft) =>
      change({
        composerDraft,
        composerDraftSyncSource: 'persist',
        composerDraftSyncNonce: state.composerDraftSyncNonce + 1,
      }),
    submitComposer: (text, { deliverAs } = {}) => {
      const ref = selected();
      const isRunning = running.has(sessionKey(ref));
      const at = new Date().toISOString();
      const attachments = state.composerAttachments;
      change({
        composerDraft: '',
        composerDraftSyncSource: 'state',
        composerDraftSyncNonce: state.composerDraftSyncNonce + 1,
        composerAttachments: [],
        ...(isRunning &&
          deliverAs !== 'steer' && {
            queuedComposerMessages: [
              ...state.queuedComposerMessages,
              { id: nextId('queued'), text, mode: 'followUp' as const, attachments, createdAt: at, updatedAt: at },
            ],
          }),
      });
      return isRunning ? state : run(ref, text, attachments);
    },

    refreshRuntime: () => state,
    setModelSettingsScopeMode: (modelSettingsScopeMode) => change({ modelSettingsScopeMode }),
    setDefaultModel: (_workspaceId, defaultProvider, defaultModelId) =>
      change({ globalModelSettings: { ...state.globalModelSettings, defaultProvider, defaultModelId } }),
    setDefaultThinkingLevel: (_workspaceId, defaultThinkingLevel) =>
      change({ globalModelSettings: { ...state.globalModelSettings, defaultThinkingLevel } }),
    setSessionModel: (workspaceId, sessionId, provider, modelId) =>
      changeSession({ workspaceId, sessionId }, { config: { provider, modelId } }),
    setSessionThinkingLevel: (workspaceId, sessionId, thinkingLevel) =>
      changeSession({ workspaceId, sessionId }, { config: { thinkingLevel } }),
    setEnableSkillCommands: () => state,
    setScopedModelPatterns: (_workspaceId, enabledModelPatterns) =>
      change({ globalModelSettings: { ...state.globalModelSettings, enabledModelPatterns } }),

    listWorkspaceFiles: () => ['Lease 2019.docx', 'Letters/Reply to landlord.md', 'Letters/Notice 14 April.pdf'],
    listWorkspaceDirectory: () => [],
    openWorkspaceFile: () => undefined,
    revealWorkspaceFile: () => undefined,
    workspaceFileApplications: () => [
      { id: 'default', name: 'Default application', isDefault: true },
      { id: 'writer', name: 'Writer', isDefault: true },
      { id: 'text', name: 'Text Editor', isDefault: false },
    ],

    setTerminalFocused: () => undefined,
    getNotificationPermissionStatus: () => 'granted',
    requestNotificationPermission: () => 'granted',
    openSystemNotificationSettings: () => undefined,
    getUpdateState: () => ({
      status: 'idle',
      currentVersion: '0.1.0',
      automatic: true,
      visible: false,
      installerMode: 'unsupported',
    }),
    toggleWindowMaximize: () => undefined,
    openExternal: () => undefined,
    ping: () => 'pong',
  };

  const account = {
    serviceUrl: '',
    savedAccounts: [],
    activeAccountId: null,
    persistence: 'plaintext',
    user: null,
    authorization: { status: 'idle' },
    processingRegion: 'provider-settings',
  } as const;

  const legal: Answers<LegalRequests> = {
    bootstrap: () => ({ account, matters: [] }),
    project: (workspaceId) => {
      const found = state.workspaces.find((one) => one.id === workspaceId);
      if (!found) throw new Error('项目不存在');
      return sampleMatter(found);
    },
    setExecutionPolicy: (_id, policy) => ({
      ...sampleMatter(getSelectedWorkspace(state) ?? state.workspaces[0]!),
      executionPolicy: { ...policy, revision: 2 },
    }),
    resolveFile: (_id, path) => ({ fileId: path, versionId: '1' }),
    fileApplications: () => [{ id: 'default', name: 'Default application', isDefault: true }],
    openFile: () => undefined,
    revealFile: () => undefined,
    copyFile: () => null,
    graphAvailable: () => false,
    getGraphActivationStatus: () => ({ ownerId: 'local', enabled: false, needsRestart: false, canEnable: true }),
  };

  const members = <Requests extends object, Events extends object>(
    answers: Answers<Requests>,
    requests: Readonly<Record<keyof Requests, unknown>>,
    events: Readonly<Record<keyof Events, unknown>>,
  ) => ({
    ...Object.fromEntries(
      Object.keys(requests).map((name) => {
        const answer = (args: unknown[]): unknown => {
          asked.push({ name, args });
          const known = answers[name as keyof Requests] as ((...args: unknown[]) => unknown) | undefined;
          if (!known) throw new Error(`The test bench has no answer for "${name}".`);
          return known(...args);
        };
        return [
          name,
          requests[name as keyof Requests] === 'sync'
            ? (...args: unknown[]) => answer(args)
            : async (...args: unknown[]) => answer(args),
        ];
      }),
    ),
    ...Object.fromEntries(
      Object.keys(events).map((name) => [
        name,
        (listener: (payload: never) => unknown) => {
          const those = listeners.get(name) ?? new Set();
          listeners.set(name, those.add(listener));
          return () => void those.delete(listener);
        },
      ]),
    ),
  });

  const corvelaneApp = {
    ...members<DesktopRequests, DesktopEvents>(desktop, desktopRequests, desktopEvents),
    managedModels: options.managedModels ?? false,
    platform: options.platform ?? 'linux',
    versions: {},
    getPathForFile: async (file: { name: string }) => `/home/ann/${file.name}`,
  } as unknown as CorvelaneApp;

  const legalApp = members<LegalRequests, LegalEvents>(legal, legalRequests, legalEvents) as unknown as LegalApp;

  return {
    corvelaneApp,
    legalApp,
    desktop,
    legal,
    /** Every request the page made, in order. */
    asked,
    getState: () => state,
    change,
    changeSession,
    changeTranscript,
    push,
    /** Resolves when the page has written its draft, as the main process waits for it before it closes a window. */
    requestDraftFlush: () => Promise.all(push('onComposerDraftFlushRequested', '')),
    /** Ends runs that are still going on. */
    dispose: () => running.forEach((timer) => clearInterval(timer)),
  };
}

/** Puts the bridges where the page looks for them. */
export function installFakeBridges(options: FakeBridgeOptions = {}): FakeBridges {
  const bridges = createFakeBridges(options);
  for (const name of ['corvelaneApp', 'legalApp'] as const)
    Object.defineProperty(window, name, { value: bridges[name], configurable: true, enumerable: true });
  return bridges;
}

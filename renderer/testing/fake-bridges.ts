/*
 * Builds the page's two bridges over a state in memory. `desktop` and `legal` hold answers by
 * request name, and `members` turns each of them into an object with a function per request and a
 * subscribing function per event. A call is noted in `asked`, looked up and answered, mostly by
 * changing the state of createFakeState; news goes the other way, through `push` to the listeners.
 * installFakeBridges puts both objects on `window`, which has to happen before code that reads
 * them there.
 */
import {
  type CorvelaneApp,
  type DesktopEvents,
  type DesktopRequests,
  desktopEvents,
  desktopRequests,
} from '../../common/desktop-requests.ts';
import {
  type CaseEvents,
  type CaseRequests,
  caseEvents,
  caseRequests,
  type LegalApp,
} from '../../common/requests/case.ts';
import type { PreferenceChanges } from '../../common/preferences.ts';
import { sessionKey, type ResolvedTheme, type SessionRef } from '../../common/state.ts';
import { NEW_THREAD_PLACEHOLDER_TITLE } from '../../common/transcript.ts';
import { createFakeAccount } from './fake-account.ts';
import { createFakeCases } from './fake-cases.ts';
import { fakeChanges } from './fake-changes.ts';
import { fakeComposer } from './fake-composer.ts';
import { fakeSettings } from './fake-settings.ts';
import { graphAnswers } from './graph-answers.ts';
import { fakeTerminals } from './fake-terminals.ts';
import { createFakeState, type PushEvent } from './fake-state.ts';
import type { SampleGraph } from './sample-graph.ts';
import { sampleDesk, sampleRuntime, session, workspace, type SampleDesk } from './sample-cases.ts';

/**
 * An answer takes the arguments of the real request but may return its result plain or as a
 * promise. Each one is optional, so a gap shows when the request is called, not in the type check.
 */
type Answers<Requests> = {
  [Name in keyof Requests]?: Requests[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Answer | Promise<Answer>
    : never;
};

export interface FakeBridgeOptions {
  desk?: SampleDesk;
  platform?: string;
  /**
   * The resolved theme to begin with; it doesn't touch themeMode in the state.
   */
  theme?: ResolvedTheme;
  /**
   * Goes both to the settings answers and to the member of the same name on the bridge, so that
   * the two agree.
   */
  managedModels?: boolean;
  /** What every case's graph begins with; without it the graph isn't switched on. */
  graph?: SampleGraph;
  /** Milliseconds between two pieces of a streamed answer. */
  pace?: number;
}

export type FakeBridges = ReturnType<typeof createFakeBridges>;

/**
 * Both bridges over a state in memory, so that the whole page runs in any browser tab and in tests. `desktop` and
 * `legal` hold the answers by the requests' names and may be replaced one by one; a request without an answer rejects.
 */
function createFakeBridges(options: FakeBridgeOptions = {}) {
  // Kept outside the state, whose themeMode can also be 'system' and then doesn't name a theme to
  // draw.
  let theme = options.theme ?? 'light';
  const asked: { name: string; args: readonly unknown[] }[] = [];
  // One map for both bridges, so `push` needs nothing but the event's name.
  const listeners = new Map<string, Set<(payload: never) => unknown>>();

  // Copies the set first, so a listener may subscribe or unsubscribe while it is being called. The
  // listeners' results are returned because requestDraftFlush waits for them; an event without
  // listeners gives an empty array.
  const push: PushEvent = (name, payload) =>
    [...(listeners.get(name) ?? [])].map((listener) => listener(payload as never));

  const fake = createFakeState({ desk: options.desk ?? sampleDesk(), pace: options.pace ?? 60, push });
  const { getState, nextId, transcriptOf, change, changeWorkspace, changeSession, changeTranscript, run } = fake;
  // Gets a function and not the list, because changes put a new workspaces array into the state
  // and a list handed over once would go stale.
  const cases = createFakeCases(() => getState().workspaces, push);
  // A refused request still resolves: the message travels in lastError of the state and not as an
  // exception.
  const refuse = (message: string) => change({ lastError: message });
  // Sets project, thread and view in one change, so the page never sees a project together with
  // the thread of another.
  const select = (ref: SessionRef) =>
    change({ selectedWorkspaceId: ref.workspaceId, selectedSessionId: ref.sessionId, activeView: 'threads' });

  const openWorkspace = (path: string) => {
    const id = nextId('workspace');
    // The name is the last piece of the path: '/home/ann/Cases/Case 3' gives 'Case 3'. A path that
    // ends in a slash has an empty last piece, so `||` takes the whole path.
    const opened = workspace(id, path.split('/').at(-1) || path, [], { path });
    change({
      workspaces: [...getState().workspaces, opened],
      runtimeByWorkspace: { ...getState().runtimeByWorkspace, [id]: sampleRuntime(opened) },
      selectedWorkspaceId: id,
      selectedSessionId: '',
      activeView: 'new-thread',
    });
    // Comes after the change, so a listener finds the new project in the state.
    push('onWorkspacePicked', id);
    return getState();
  };

  // The setters for single preferences end here as well, so the theme event and the merge below
  // hold for them too.
  const setPreferences = (changes: PreferenceChanges) => {
    const { themeMode } = changes;
    if (themeMode) {
      // 'system' means 'light' here, whatever the machine prefers, so results don't depend on
      // where the page runs.
      theme = themeMode === 'system' ? 'light' : themeMode;
      // A listener that asks for the resolved theme now gets the new one, while themeMode in the
      // state follows only with the change below.
      push('onThemeChanged', theme);
    }
    // Notification preferences are merged one level deeper; the outer spread alone would replace
    // the whole object with the few fields that were changed.
    return change({
      ...changes,
      notificationPreferences: { ...getState().notificationPreferences, ...changes.notificationPreferences },
    });
  };

  // An entry written below the spreads wins over one of the same name inside them, so the order of
  // this object matters.
  const desktop: Answers<DesktopRequests> = {
    getState,
    getSelectedTranscript: fake.selectedTranscript,
    ...fakeSettings(fake, options.managedModels ?? false),
    ...fakeComposer(fake),
    ...fakeTerminals(push),
    ...fakeChanges(),

    getThemeMode: () => getState().themeMode,
    getResolvedTheme: () => theme,
    setPreferences,
    setThemeMode: (themeMode) => setPreferences({ themeMode }),
    setThemePresetId: (themePresetId) => setPreferences({ themePresetId }),
    setEnableTransparency: (enableTransparency) => setPreferences({ enableTransparency }),
    setLanguage: (language) => setPreferences({ language }),
    setNotificationPreferences: (notificationPreferences) => setPreferences({ notificationPreferences }),
    setIntegratedTerminalShell: (integratedTerminalShell) => setPreferences({ integratedTerminalShell }),
    setModelSettingsScopeMode: (modelSettingsScopeMode) => setPreferences({ modelSettingsScopeMode }),
    setActiveView: (activeView) => change({ activeView }),
    setSidebarCollapsed: (sidebarCollapsed) => change({ sidebarCollapsed }),

    addWorkspacePath: openWorkspace,
    pickWorkspace: () => openWorkspace(`/home/ann/Cases/Case ${getState().workspaces.length + 1}`),
    // Selects the first thread of the project, or '' if it has none or isn't in the list.
    selectWorkspace: (id) =>
      select({ workspaceId: id, sessionId: getState().workspaces.find((one) => one.id === id)?.sessions[0]?.id ?? '' }),
    renameWorkspace: (id, name) => changeWorkspace(id, (one) => ({ ...one, name })),
    removeWorkspace: (id) => {
      const workspaces = getState().workspaces.filter((one) => one.id !== id);
      // Removing a project that isn't selected leaves the selection alone.
      if (id !== getState().selectedWorkspaceId) return change({ workspaces });
      // The first remaining project takes over. When the last one is removed, both ids become ''.
      const next = workspaces[0];
      return change({
        workspaces,
        selectedWorkspaceId: next?.id ?? '',
        selectedSessionId: next?.sessions[0]?.id ?? '',
      });
    },
    reorderWorkspaces: (workspaceOrder) => change({ workspaceOrder }),
    syncCurrentWorkspace: () => getState(),
    openWorkspaceInFinder: () => undefined,
    createWorktree: ({ workspaceId }) => {
      const id = nextId('worktree');
      const root = getState().workspaces.find((one) => one.id === workspaceId);
      if (!root) return refuse('This project is no longer in the list.');
      // The generated id serves as name and branch of the copy, while the workspace made for it
      // has the id with '-folder' behind it, so the two kinds of id can't be confused.
      const linked = workspace(`${id}-folder`, id, [], { kind: 'worktree', rootWorkspaceId: root.id, branchName: id });
      // The workspace and its worktree record refer to each other and are therefore added in one
      // change. The newest record comes first.
      return change({
        workspaces: [...getState().workspaces, linked],
        worktreesByWorkspace: {
          ...getState().worktreesByWorkspace,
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
            ...(getState().worktreesByWorkspace[root.id] ?? []),
          ],
        },
        selectedWorkspaceId: linked.id,
        selectedSessionId: '',
      });
    },
    removeWorktree: ({ workspaceId, worktreeId }) => {
      // Looked up before the change, because the record is what leads from worktreeId to the
      // linked workspace. An unknown id gives undefined, which equals no workspace's id, so none
      // is removed.
      const removed = getState().worktreesByWorkspace[workspaceId]?.find((one) => one.id === worktreeId);
      return change({
        workspaces: getState().workspaces.filter((one) => one.id !== removed?.linkedWorkspaceId),
        worktreesByWorkspace: {
          ...getState().worktreesByWorkspace,
          [workspaceId]: (getState().worktreesByWorkspace[workspaceId] ?? []).filter((one) => one.id !== worktreeId),
        },
        selectedWorkspaceId: workspaceId,
      });
    },

    selectSession: (ref) => {
      // Opening a thread counts as reading it.
      changeSession(ref, { hasUnseenUpdate: false });
      return select(ref);
    },
    renameSession: (ref, title) => changeSession(ref, { title }),
    archiveSession: (ref) => changeSession(ref, { archivedAt: new Date().toISOString() }),
    // Names the field with undefined; a change without the field would say nothing about the
    // archive.
    unarchiveSession: (ref) => changeSession(ref, { archivedAt: undefined }),
    markSessionRead: (ref) => changeSession(ref, { hasUnseenUpdate: false }),
    setSessionPinned: (ref, pinned) => changeSession(ref, { pinnedAt: pinned ? new Date().toISOString() : undefined }),
    reorderPinnedSessions: (pinnedSessionOrder) => change({ pinnedSessionOrder }),
    // Moves a conversation in three steps: transcript, removal, insertion. The session keeps its
    // id, and only the workspace half of its reference changes.
    moveConversation: ({ sourceWorkspaceId, sourceSessionId, targetWorkspaceId }) => {
      const ref = { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId };
      const moved = getState()
        .workspaces.find((one) => one.id === sourceWorkspaceId)
        ?.sessions.find((one) => one.id === sourceSessionId);
      if (!moved) return refuse('The conversation no longer exists.');
      const target = { workspaceId: targetWorkspaceId, sessionId: sourceSessionId };
      // The transcript is in place under the new reference before the session appears there, so
      // the target never shows the conversation empty.
      changeTranscript(target, () => transcriptOf(ref));
      // Compares by identity, so the session object must not be replaced between the lookup above
      // and this step.
      changeWorkspace(sourceWorkspaceId, (one) => ({
        ...one,
        sessions: one.sessions.filter((each) => each !== moved),
      }));
      // Has to follow the removal: if source and target were the same project, the filter would
      // otherwise take out the inserted entry too, and the conversation would be lost.
      changeWorkspace(targetWorkspaceId, (one) => ({ ...one, sessions: [moved, ...one.sessions] }));
      return select(target);
    },
    createSession: ({ workspaceId, title }) => {
      // `??` keeps a title that was given as an empty string; only a missing one gets the
      // placeholder.
      const created = session(nextId('session'), title ?? NEW_THREAD_PLACEHOLDER_TITLE, 0);
      changeWorkspace(workspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      return select({ workspaceId, sessionId: created.id });
    },
    startThread: ({ rootWorkspaceId, prompt, attachments }) => {
      // The title is the first 40 characters of the prompt. `||` is used here because an empty
      // prompt gives '' and needs the placeholder as much as a missing one.
      const created = session(nextId('session'), prompt?.slice(0, 40) || NEW_THREAD_PLACEHOLDER_TITLE, 0);
      const ref = { workspaceId: rootWorkspaceId, sessionId: created.id };
      changeWorkspace(rootWorkspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      // Selected before the run begins, so the thread is already shown when the answer starts to
      // arrive. Without a prompt nothing runs, and the state is returned as it is.
      select(ref);
      return prompt ? run(ref, prompt, attachments) : getState();
    },
    forkThread: ({ sourceWorkspaceId, sourceSessionId, rootWorkspaceId }) => {
      const source = { workspaceId: sourceWorkspaceId, sessionId: sourceSessionId };
      const created = session(nextId('session'), 'Fork', 0);
      const ref = { workspaceId: rootWorkspaceId, sessionId: created.id };
      // The fork gets the source's transcript under its own new id; the source thread keeps its
      // own.
      changeTranscript(ref, () => transcriptOf(source));
      changeWorkspace(rootWorkspaceId, (one) => ({ ...one, sessions: [created, ...one.sessions] }));
      return select(ref);
    },
    cancelCurrentRun: () => fake.stopRun(fake.selected()),
    // Makes a tree without branches out of the flat transcript; items that aren't messages are
    // left out.
    getSessionTree: (ref) => {
      let roots: ReturnType<DesktopRequests['getSessionTree']>['roots'] = [];
      const messages = transcriptOf(ref).filter((item) => item.kind === 'message');
      // Goes from the last message to the first and makes what has been built so far the children
      // of the next one. Messages a, b, c give c, then b with c inside, then a with b inside, so
      // `roots` ends with the single entry a.
      for (const { id, role, text } of messages.toReversed())
        roots = [{ id, kind: 'message', role, title: text.slice(0, 80), children: roots }];
      const leafId = messages.at(-1)?.id;
      // For a transcript without messages leafId is left out altogether, not set to undefined.
      return leafId === undefined ? { roots } : { roots, leafId };
    },
    navigateSessionTree: () => ({ state: getState(), result: {} }),
    sendChildThreadFollowUp: () => getState(),
    setChildSupervisionLoop: () => getState(),
    // Only the requestId of the response is used: the dialog is taken off the list, and what was
    // answered in it has no effect. A session without extension UI leaves the state as it is.
    respondToHostUiRequest: (workspaceId, sessionId, { requestId }) => {
      const key = sessionKey({ workspaceId, sessionId });
      const shown = getState().sessionExtensionUiBySession[key];
      if (!shown) return getState();
      const pendingDialogs = shown.pendingDialogs.filter((one) => one.requestId !== requestId);
      return change({
        sessionExtensionUiBySession: { ...getState().sessionExtensionUiBySession, [key]: { ...shown, pendingDialogs } },
      });
    },

    refreshRuntime: () => getState(),
    // The workspace is ignored here and in the two other setters of globalModelSettings, so a
    // default set in one project holds for all.
    setDefaultModel: (_workspaceId, defaultProvider, defaultModelId) =>
      change({ globalModelSettings: { ...getState().globalModelSettings, defaultProvider, defaultModelId } }),
    setDefaultThinkingLevel: (_workspaceId, defaultThinkingLevel) =>
      change({ globalModelSettings: { ...getState().globalModelSettings, defaultThinkingLevel } }),
    setSessionModel: (workspaceId, sessionId, provider, modelId) =>
      changeSession({ workspaceId, sessionId }, { config: { provider, modelId } }),
    setSessionThinkingLevel: (workspaceId, sessionId, thinkingLevel) =>
      changeSession({ workspaceId, sessionId }, { config: { thinkingLevel } }),
    setEnableSkillCommands: () => getState(),
    setScopedModelPatterns: (_workspaceId, enabledModelPatterns) =>
      change({ globalModelSettings: { ...getState().globalModelSettings, enabledModelPatterns } }),

    listWorkspaceFiles: () => ['Lease 2019.docx', 'Letters/Reply to landlord.md', 'Letters/Notice 14 April.pdf'],
    listWorkspaceDirectory: cases.listFolder,
    beginOpening: () => true,
    endOpening: () => undefined,
    // The same text for any path. sizeBytes is the length before encoding: 20 characters, which
    // btoa turns into 28.
    previewWorkspaceFile: (_workspaceId, path) => ({
      path,
      format: 'txt',
      revision: '1:1',
      sizeBytes: 20,
      data: btoa('A file of the folder'),
      truncated: false,
    }),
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

  // Changes asked for by the page and those made by a test both reach the page through this event.
  const account = createFakeAccount(() => push('onAccountChanged', { ownerChanged: false }));

  const legal: Answers<CaseRequests> = {
    ...account.answers,
    ...cases.answers,
    fileApplications: () => [{ id: 'default', name: 'Default application', isDefault: true }],
    openFile: () => undefined,
    revealFile: () => undefined,
    copyFile: () => null,
    // True only if a graph was given, and the same condition adds the graph's answers on the next
    // line, so flag and answers can't disagree.
    graphAvailable: () => options.graph !== undefined,
    ...(options.graph && graphAnswers(options.graph, () => cases.announce())),
    getGraphActivationStatus: () => ({ ownerId: 'local', enabled: false, needsRestart: false, canEnable: true }),
  };

  // Goes by the declared names of requests and events, not by the answers, so the page finds a
  // function for each declared request, and one without an answer fails only when it is called.
  const members = <Requests extends object, Events extends object>(
    answers: Answers<Requests>,
    requests: Readonly<Record<keyof Requests, { travels: string }>>,
    events: Readonly<Record<keyof Events, unknown>>,
  ) => ({
    ...Object.fromEntries(
      Object.keys(requests).map((name) => {
        const answer = (args: unknown[]): unknown => {
          // Noted before the lookup, so `asked` also holds requests that have no answer.
          asked.push({ name, args });
          // Read anew at each call. That is why an entry of `desktop` or `legal` that a test
          // replaces works at once, even after the bridges are installed.
          const known = answers[name as keyof Requests] as ((...args: unknown[]) => unknown) | undefined;
          if (!known) throw new Error(`The test bench has no answer for "${name}".`);
          return known(...args);
        };
        // A request marked 'sync' returns or throws directly. The others go through an async
        // function, so a plain answer becomes a promise and an error, also one thrown inside an
        // answer, a rejection.
        return [
          name,
          requests[name as keyof Requests].travels === 'sync'
            ? (...args: unknown[]) => answer(args)
            : async (...args: unknown[]) => answer(args),
        ];
      }),
    ),
    ...Object.fromEntries(
      Object.keys(events).map((name) => [
        name,
        (listener: (payload: never) => unknown) => {
          // A set keeps a listener that is added twice only once, so the first of its two
          // unsubscribe functions already removes it.
          const those = listeners.get(name) ?? new Set();
          // `add` returns the set itself, so this line both adds the listener and stores a set
          // that was just made.
          listeners.set(name, those.add(listener));
          return () => void those.delete(listener);
        },
      ]),
    ),
  });

  // The members after the spread aren't requests: they bypass `answer` and don't appear in
  // `asked`. The cast is needed because Object.fromEntries loses the names of the members.
  const corvelaneApp = {
    ...members<DesktopRequests, DesktopEvents>(desktop, desktopRequests, desktopEvents),
    managedModels: options.managedModels ?? false,
    platform: options.platform ?? 'linux',
    versions: {},
    // A browser tab doesn't reveal where a file lies, so a path is made from its name: 'a.pdf'
    // gives '/home/ann/a.pdf'.
    getPathForFile: async (file: { name: string }) => `/home/ann/${file.name}`,
  } as unknown as CorvelaneApp;

  const legalApp = members<CaseRequests, CaseEvents>(legal, caseRequests, caseEvents) as unknown as LegalApp;

  return {
    corvelaneApp,
    legalApp,
    desktop,
    legal,
    /** Changes a case as the agent or another window would: `cases.change(id, (matter) => ({ … }))`. */
    cases,
    account,
    /** Every request the page made, in order. */
    asked,
    getState,
    change,
    changeSession,
    changeTranscript,
    push,
    /** Resolves when the page has written its draft, as the main process waits for it before it closes a window. */
    requestDraftFlush: () => Promise.all(push('onComposerDraftFlushRequested', '')),
    dispose: fake.dispose,
  };
}

/** Puts the bridges where the page looks for them. */
export function installFakeBridges(options: FakeBridgeOptions = {}): FakeBridges {
  const bridges = createFakeBridges(options);
  // `configurable` lets a later call put new bridges in the same window; without it the second
  // defineProperty would throw. The property isn't writable, so a plain assignment doesn't replace
  // a bridge.
  for (const name of ['corvelaneApp', 'legalApp'] as const)
    Object.defineProperty(window, name, { value: bridges[name], configurable: true, enumerable: true });
  return bridges;
}

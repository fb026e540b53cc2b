import { desktopRequestMessages } from '../../bridge/messages.ts';
import { type FlatSessionTree, flattenSessionTree } from '../../bridge/session-tree.ts';
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { type DesktopAppState, isThemeMode, type SessionRef } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import { withNativeDialog } from '../services/native-dialogs.ts';
import { probeCustomProviderModels } from '../store/custom-providers.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { installApplicationMenu } from './application-menu.ts';
import { readComposerAttachment, validateComposerAttachmentPayload } from './composer-attachments.ts';
import type { Desktop } from './desktop.ts';
import { openExternalAddress } from './external-addresses.ts';
import { createFileHandlers } from './file-requests.ts';
import { moveConversation } from './move-conversation.ts';
import type { RequestHandler, RequestHandlers } from './pages.ts';
import { createRuntimeLoginCallbacks } from './provider-sign-in-prompts.ts';
import {
  runImmediateStateResultForWindow,
  runUnscopedStateResultForWindow,
  runWindowScopedForWindow,
  runWindowScopedStateResult,
} from './request-runner.ts';
import { createServiceHandlers } from './service-requests.ts';
import { viewForWebContents } from './window-views.ts';
import { pickWorkspaceViaDialog, resolveDialogWindow, stateForWindow } from './workspace-picker.ts';

/** Requests that are exactly one store action with the same name and arguments, run in the queue. */
const storeActions = [
  'updateConfiguration',
  'setProjectTrust',
  'setThemePresetId',
  'setNotificationPreferences',
  'setIntegratedTerminalShell',
  'setActiveView',
  'setSidebarCollapsed',
  'selectWorkspace',
  'renameWorkspace',
  'removeWorkspace',
  'reorderWorkspaces',
  'syncCurrentWorkspace',
  'createWorktree',
  'removeWorktree',
  'selectSession',
  'renameSession',
  'archiveSession',
  'unarchiveSession',
  'markSessionRead',
  'setSessionPinned',
  'reorderPinnedSessions',
  'createSession',
  'startThread',
  'forkThread',
  'cancelCurrentRun',
  'sendChildThreadFollowUp',
  'setChildSupervisionLoop',
  'removeComposerAttachment',
  'editQueuedComposerMessage',
  'cancelQueuedComposerEdit',
  'removeQueuedComposerMessage',
  'steerQueuedComposerMessage',
  'submitComposer',
  'refreshRuntime',
  'setModelSettingsScopeMode',
  'setDefaultModel',
  'setDefaultThinkingLevel',
  'logoutProvider',
  'setProviderApiKey',
  'setCustomProvider',
  'deleteCustomProvider',
  'setEnableSkillCommands',
  'setScopedModelPatterns',
  'setSkillEnabled',
  'setExtensionEnabled',
] as const satisfies StoreActionName[];

/** The store takes what the page sends and answers a state, or the name doesn't belong in the list. */
type StoreActionName = {
  [Name in keyof DesktopRequests & keyof DesktopAppStore]: DesktopAppStore[Name] extends (
    ...args: Parameters<DesktopRequests[Name]>
  ) => Promise<DesktopAppState>
    ? Name
    : never;
}[keyof DesktopRequests & keyof DesktopAppStore];

/** All others. The session tree travels in a form that the page's bridge turns back. */
type OtherRequests = Omit<DesktopRequests, (typeof storeActions)[number] | 'getSessionTree'> & {
  getSessionTree(session: SessionRef): FlatSessionTree;
};

/** Answers every request of the desktop's table from now on. */
export function registerDesktopRequests(desktop: Desktop): void {
  const { pages, store } = desktop;
  const actions = store as unknown as Record<string, (...args: unknown[]) => Promise<DesktopAppState>>;
  for (const name of storeActions) {
    pages.handle(desktopRequestMessages[name], (window, ...args) =>
      runWindowScopedForWindow(desktop, window, async () => actions[name]!(...args)),
    );
  }
  const handlers = createHandlers(desktop);
  for (const name of Object.keys(handlers) as (keyof OtherRequests)[]) {
    const refusal = name === 'getUpdateState' || name === 'updateAction' ? 'Untrusted update caller' : undefined;
    pages.handle(desktopRequestMessages[name], handlers[name] as RequestHandler, refusal);
  }
}

function createHandlers(desktop: Desktop): RequestHandlers<OtherRequests> {
  const { shell, store, themeManager } = desktop;
  const viewOf = (window: ShellWindow) => viewForWebContents(desktop, window.page.id);
  const queued = (window: ShellWindow | undefined, action: () => Promise<DesktopAppState>) =>
    runWindowScopedForWindow(desktop, window, action);

  return {
    ...createFileHandlers(desktop),
    ...createServiceHandlers(desktop),

    getState: (window) => store.getStateForView(viewOf(window)),
    getSelectedTranscript: (window) => store.getSelectedTranscriptForView(viewOf(window)),
    getConfiguration: (_window, workspaceId) => store.getConfiguration(workspaceId),
    getThemeMode: () => themeManager.getMode(),
    getResolvedTheme: () => themeManager.getResolvedTheme(),
    async setThemeMode(window, mode) {
      // Every window changes at once, however long the queue is; the store refuses and tells what is no mode.
      if (isThemeMode(mode)) themeManager.setMode(mode);
      const state = await queued(window, () => store.setThemeMode(mode));
      // One that could not be saved gives way to the one before.
      themeManager.setMode(store.state.themeMode);
      return state;
    },
    async setEnableTransparency(window, enabled) {
      const state = await store.setEnableTransparency(enabled);
      // Outside the queue the store may hold another window's selection.
      return store.projectStateForView(viewOf(window), state);
    },
    async setLanguage(window, language) {
      const state = await queued(window, () => store.setLanguage(language));
      installApplicationMenu(desktop);
      return state;
    },

    addWorkspacePath: (window, path) => queued(window, () => store.addWorkspace(path)),
    pickWorkspace: (window) => pickWorkspaceViaDialog(desktop, window),
    moveConversation: (window, input) => queued(window, () => moveConversation(desktop, input)),

    getSessionTree: async (_window, session) => flattenSessionTree(await store.getSessionTree(session)),
    async navigateSessionTree(window, session, targetId, options) {
      // A model may write a summary first: the other requests don't wait for it.
      const result = await store.moveInSessionTree(session, targetId, options);
      return runWindowScopedStateResult(desktop, window, () => store.applySessionTreeMove(session, result));
    },
    respondToHostUiRequest: (window, workspaceId, sessionId, response) =>
      runImmediateStateResultForWindow(desktop, window, () =>
        store.respondToHostUiRequest({ workspaceId, sessionId }, response),
      ),

    async pickComposerAttachments(window) {
      const parent = resolveDialogWindow(desktop, window);
      const title = store.state.language === 'zh-CN' ? '附加文件' : 'Attach files';
      const paths = await withNativeDialog(() => shell.chooseFiles({ title, parent, multiple: true }));
      if (paths.length === 0) return stateForWindow(desktop, parent);
      const attachments = await Promise.all(paths.map(readComposerAttachment));
      return queued(parent, () => store.addComposerAttachments(attachments));
    },
    // The system's clipboard can't be read from here; a page takes images from its own paste event.
    readClipboardImage: () => null,
    addComposerAttachments(window, attachments) {
      const valid = attachments.flatMap(validateComposerAttachmentPayload);
      return queued(window, () => store.addComposerAttachments(valid));
    },
    updateComposerDraft: (window, draft) =>
      queued(window, async () => {
        desktop.currentComposerDraftPersistOriginWebContentsId = window.page.id;
        try {
          return await store.updateComposerDraft(draft);
        } finally {
          desktop.currentComposerDraftPersistOriginWebContentsId = undefined;
        }
      }),

    setSessionModel: (window, workspaceId, sessionId, provider, modelId) =>
      queued(window, () => store.setSessionModel({ workspaceId, sessionId }, provider, modelId)),
    setSessionThinkingLevel: (window, workspaceId, sessionId, level) =>
      queued(window, () => store.setSessionThinkingLevel({ workspaceId, sessionId }, level)),
    loginProvider: (window, workspaceId, providerId) =>
      runUnscopedStateResultForWindow(desktop, window, () =>
        store.loginProvider(workspaceId, providerId, createRuntimeLoginCallbacks(desktop, window)),
      ),
    listCustomProviders: () => store.listCustomProviders(),
    probeCustomProviderModels: (_window, input) => probeCustomProviderModels(store, input),
    toggleWindowMaximize(window) {
      if (window.isMaximized()) window.unmaximize();
      else window.maximize();
    },
    openExternal: (_window, address) => openExternalAddress(shell, address),
    ping: () =>
      process.env['CORVELANE_DEV_RELOAD_MARKERS'] === '1'
        ? 'Corvelane desktop ready:main-probe-v1'
        : 'Corvelane desktop ready',
  };
}

import { desktopRequestMessages } from '../../bridge/messages.ts';
import { type FlatSessionTree, flattenSessionTree } from '../../bridge/session-tree.ts';
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { type DesktopAppState, isThemeMode, type SessionRef } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import { withNativeDialog } from '../services/native-dialogs.ts';
import {
  deleteCustomProvider,
  listCustomProviders,
  probeCustomProviderModels,
  setCustomProvider,
} from '../store/custom-providers.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  getConfiguration,
  refreshRuntime,
  setModelSettingsScopeMode,
  setProjectTrust,
  updateConfiguration,
} from '../store/configuration.ts';
import {
  setEnableTransparency,
  setIntegratedTerminalShell,
  setLanguage,
  setNotificationPreferences,
  setThemeMode,
  setThemePresetId,
} from '../store/preferences.ts';
import { setActiveView, setSidebarCollapsed } from '../store/selection.ts';
import {
  addWorkspace,
  removeWorkspace,
  renameWorkspace,
  selectWorkspace,
  syncCurrentWorkspace,
} from '../threads/workspaces.ts';
import { reorderPinnedSessions, reorderWorkspaces, setSessionPinned } from '../store/pins-and-orders.ts';
import { createWorktree, removeWorktree } from '../threads/worktrees.ts';
import { archiveSession, createSession, renameSession, selectSession, unarchiveSession } from '../threads/sessions.ts';
import { markSessionRead } from '../store/read-marks.ts';
import { startThread } from '../threads/start-thread.ts';
import { forkThread } from '../threads/fork-thread.ts';
import { cancelCurrentRun } from '../threads/cancel-run.ts';
import { sendChildThreadFollowUp, setChildSupervisionLoop } from '../threads/child-requests.ts';
import { addComposerAttachments, removeComposerAttachment, updateComposerDraft } from '../threads/composer-drafts.ts';
import {
  cancelQueuedComposerEdit,
  editQueuedComposerMessage,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
} from '../threads/queued-messages.ts';
import { submitComposer } from '../threads/submit-composer.ts';
import { loginProvider, logoutProvider, setProviderApiKey } from '../store/providers.ts';
import { setEnableSkillCommands, setExtensionEnabled, setSkillEnabled } from '../store/runtime-updates.ts';
import { installApplicationMenu } from './application-menu.ts';
import { readComposerAttachment, validateComposerAttachmentPayload } from './composer-attachments.ts';
import type { Desktop } from './desktop.ts';
import { openExternalAddress } from './external-addresses.ts';
import { createFileHandlers } from './file-requests.ts';
import { moveConversationWithWindows } from './move-conversation.ts';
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
import { setSessionModel, setSessionThinkingLevel } from '../threads/composer-commands.ts';
import { respondToHostUiRequest } from '../threads/answer-extension.ts';
import { applySessionTreeMove, getSessionTree, moveInSessionTree } from '../store/session-tree.ts';
import { getSelectedTranscriptForView } from '../store/selected-transcript.ts';
import { getStateForView, projectStateForView } from '../store/window-views.ts';
import { setDefaultModel, setDefaultThinkingLevel, setScopedModelPatterns } from '../store/model-defaults.ts';

/** Requests that are exactly one action on the store with the same name and arguments, run in the queue. */
const storeActions = {
  updateConfiguration,
  setProjectTrust,
  setThemePresetId,
  setNotificationPreferences,
  setIntegratedTerminalShell,
  setActiveView,
  setSidebarCollapsed,
  selectWorkspace,
  renameWorkspace,
  removeWorkspace,
  reorderWorkspaces,
  syncCurrentWorkspace,
  createWorktree,
  removeWorktree,
  selectSession,
  renameSession,
  archiveSession,
  unarchiveSession,
  markSessionRead,
  setSessionPinned,
  reorderPinnedSessions,
  createSession,
  startThread,
  forkThread,
  cancelCurrentRun,
  sendChildThreadFollowUp,
  setChildSupervisionLoop,
  removeComposerAttachment,
  editQueuedComposerMessage,
  cancelQueuedComposerEdit,
  removeQueuedComposerMessage,
  steerQueuedComposerMessage,
  submitComposer,
  refreshRuntime,
  setModelSettingsScopeMode,
  setDefaultModel,
  setDefaultThinkingLevel,
  logoutProvider,
  setProviderApiKey,
  setCustomProvider,
  deleteCustomProvider,
  setEnableSkillCommands,
  setScopedModelPatterns,
  setSkillEnabled,
  setExtensionEnabled,
};

type StoreAction = (store: DesktopAppStore, ...args: unknown[]) => Promise<DesktopAppState>;

/** All others. The session tree travels in a form that the page's bridge turns back. */
type OtherRequests = Omit<DesktopRequests, keyof typeof storeActions | 'getSessionTree'> & {
  getSessionTree(session: SessionRef): FlatSessionTree;
};

/** Answers every request of the desktop's table from now on. */
export function registerDesktopRequests(desktop: Desktop): void {
  const { pages, store } = desktop;
  for (const [name, action] of Object.entries(storeActions) as [keyof typeof storeActions, StoreAction][]) {
    pages.handle(desktopRequestMessages[name], (window, ...args) =>
      runWindowScopedForWindow(desktop, window, () => action(store, ...args)),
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

    getState: (window) => getStateForView(store, viewOf(window)),
    getSelectedTranscript: (window) => getSelectedTranscriptForView(store, viewOf(window)),
    getConfiguration: (_window, workspaceId) => getConfiguration(store, workspaceId),
    getThemeMode: () => themeManager.getMode(),
    getResolvedTheme: () => themeManager.getResolvedTheme(),
    async setThemeMode(window, mode) {
      // Every window changes at once, however long the queue is; the store refuses and tells what is no mode.
      if (isThemeMode(mode)) themeManager.setMode(mode);
      const state = await queued(window, () => setThemeMode(store, mode));
      // One that could not be saved gives way to the one before.
      themeManager.setMode(store.state.themeMode);
      return state;
    },
    async setEnableTransparency(window, enabled) {
      const state = await setEnableTransparency(store, enabled);
      // Outside the queue the store may hold another window's selection.
      return projectStateForView(store, viewOf(window), state);
    },
    async setLanguage(window, language) {
      const state = await queued(window, () => setLanguage(store, language));
      installApplicationMenu(desktop);
      return state;
    },

    addWorkspacePath: (window, path) => queued(window, () => addWorkspace(store, path)),
    pickWorkspace: (window) => pickWorkspaceViaDialog(desktop, window),
    moveConversation: (window, input) => queued(window, () => moveConversationWithWindows(desktop, input)),

    getSessionTree: async (_window, session) => flattenSessionTree(await getSessionTree(store, session)),
    async navigateSessionTree(window, session, targetId, options) {
      // A model may write a summary first: the other requests don't wait for it.
      const result = await moveInSessionTree(store, session, targetId, options);
      return runWindowScopedStateResult(desktop, window, () => applySessionTreeMove(store, session, result));
    },
    respondToHostUiRequest: (window, workspaceId, sessionId, response) =>
      runImmediateStateResultForWindow(desktop, window, () =>
        respondToHostUiRequest(store, { workspaceId, sessionId }, response),
      ),

    async pickComposerAttachments(window) {
      const parent = resolveDialogWindow(desktop, window);
      const title = store.state.language === 'zh-CN' ? '附加文件' : 'Attach files';
      const paths = await withNativeDialog(() => shell.chooseFiles({ title, parent, multiple: true }));
      if (paths.length === 0) return stateForWindow(desktop, parent);
      const attachments = await Promise.all(paths.map(readComposerAttachment));
      return queued(parent, () => addComposerAttachments(store, attachments));
    },
    // The system's clipboard can't be read from here; a page takes images from its own paste event.
    readClipboardImage: () => null,
    addComposerAttachments(window, attachments) {
      const valid = attachments.flatMap(validateComposerAttachmentPayload);
      return queued(window, () => addComposerAttachments(store, valid));
    },
    updateComposerDraft: (window, draft) =>
      queued(window, async () => {
        desktop.currentComposerDraftPersistOriginWebContentsId = window.page.id;
        try {
          return await updateComposerDraft(store, draft);
        } finally {
          desktop.currentComposerDraftPersistOriginWebContentsId = undefined;
        }
      }),

    setSessionModel: (window, workspaceId, sessionId, provider, modelId) =>
      queued(window, () => setSessionModel(store, { workspaceId, sessionId }, provider, modelId)),
    setSessionThinkingLevel: (window, workspaceId, sessionId, level) =>
      queued(window, () => setSessionThinkingLevel(store, { workspaceId, sessionId }, level)),
    loginProvider: (window, workspaceId, providerId) =>
      runUnscopedStateResultForWindow(desktop, window, () =>
        loginProvider(store, workspaceId, providerId, createRuntimeLoginCallbacks(desktop, window)),
      ),
    listCustomProviders: () => listCustomProviders(store),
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

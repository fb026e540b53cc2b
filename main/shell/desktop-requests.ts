import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import { desktopRequestMessages } from '../../bridge/messages.ts';
import { flattenSessionTree } from '../../bridge/session-tree.ts';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { updateActions } from '../../common/services.ts';
import { type DesktopAppState, isThemeMode } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';
import { listFileApplications, openFileApplication } from '../services/file-applications.ts';
import { withNativeDialog } from '../services/native-dialogs.ts';
import { probeCustomProviderModels } from '../store/custom-providers.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  listWorkspaceDirectory,
  listWorkspaceFiles,
  previewWorkspaceFile,
  readWorkspaceFile,
} from '../threads/workspace-files.ts';
import { resolveExistingWorkspacePath } from '../threads/workspace-paths.ts';
import { installApplicationMenu } from './application-menu.ts';
import { readComposerAttachment, validateComposerAttachmentPayload } from './composer-attachments.ts';
import type { Desktop } from './desktop.ts';
import { openExternalAddress } from './external-addresses.ts';
import type { RequestHandler, RequestHandlers } from './pages.ts';
import { createRuntimeLoginCallbacks } from './provider-sign-in-prompts.ts';
import {
  moveConversation,
  runImmediateStateResultForWindow,
  runUnscopedStateResultForWindow,
  runWindowScopedForWindow,
  runWindowScopedStateResult,
} from './request-runner.ts';
import { getTerminalService, updateChecker } from './services.ts';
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

type OtherRequests = Omit<DesktopRequests, (typeof storeActions)[number]>;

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
  pages.handle(desktopRequestMessages.getSessionTree, async (window, ...args) =>
    flattenSessionTree(
      await handlers.getSessionTree(window, ...(args as Parameters<DesktopRequests['getSessionTree']>)),
    ),
  );
}

function createHandlers(desktop: Desktop): RequestHandlers<OtherRequests> {
  const { shell, store, themeManager, services } = desktop;
  const viewOf = (window: ShellWindow) => viewForWebContents(desktop, window.page.id);
  const queued = (window: ShellWindow | undefined, action: () => Promise<DesktopAppState>) =>
    runWindowScopedForWindow(desktop, window, action);
  const workspaceFolder = (workspaceId: string) => {
    const path = store.getWorkspacePath(workspaceId);
    if (path === undefined) throw new Error(`Unknown workspace: ${workspaceId}`);
    return path;
  };
  const openPath = async (path: string) => {
    const problem = await shell.openPath(path);
    if (problem) throw new Error(problem);
  };
  const gitChanges = () => {
    if (!services.gitChanges) throw new Error('Git changes are not available in this version.');
    return services.gitChanges;
  };

  return {
    getState: (window) => store.getStateForView(viewOf(window)),
    getSelectedTranscript: (window) => store.getSelectedTranscriptForView(viewOf(window)),
    getConfiguration: (_window, workspaceId) => store.getConfiguration(workspaceId),
    openConfiguration: async (_window, scope, workspaceId) =>
      openPath(await configurationFile(store, scope, workspaceId)),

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
    openWorkspaceInFinder: async (_window, workspaceId) => openPath(workspaceFolder(workspaceId)),
    moveConversation: (window, input) => queued(window, () => moveConversation(desktop, input)),

    getSessionTree: (_window, session) => store.getSessionTree(session),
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
    async openSkillInFinder(_window, workspaceId, filePath) {
      const known = store.getSkillFilePath(workspaceId, filePath);
      if (!known) throw new Error(`Unknown skill: ${filePath}`);
      await shell.openPath(dirname(known));
    },
    async openExtensionInFinder(_window, workspaceId, extensionPath) {
      const known = store.getExtensionFilePath(workspaceId, extensionPath);
      if (!known) throw new Error(`Unknown extension: ${extensionPath}`);
      await shell.openPath(dirname(known));
    },

    async listWorkspaceFiles(_window, workspaceId, options) {
      const folder = store.getWorkspacePath(workspaceId);
      return folder === undefined ? [] : listWorkspaceFiles(folder, options);
    },
    listWorkspaceDirectory: async (_window, workspaceId, folder) =>
      listWorkspaceDirectory(workspaceFolder(workspaceId), folder),
    previewWorkspaceFile: async (_window, workspaceId, filePath) =>
      previewWorkspaceFile(workspaceFolder(workspaceId), filePath),
    readWorkspaceFile: async (_window, workspaceId, filePath) =>
      readWorkspaceFile(workspaceFolder(workspaceId), filePath),
    async openWorkspaceFile(_window, workspaceId, filePath, applicationId) {
      const path = await resolveExistingWorkspacePath(workspaceFolder(workspaceId), filePath);
      await openFileApplication(shell, path, applicationId);
    },
    async workspaceFileApplications(_window, workspaceId, filePath) {
      await resolveExistingWorkspacePath(workspaceFolder(workspaceId), filePath);
      return listFileApplications();
    },
    async revealWorkspaceFile(_window, workspaceId, filePath) {
      await shell.revealInFolder(await resolveExistingWorkspacePath(workspaceFolder(workspaceId), filePath));
    },
    async getChangedFiles(_window, workspaceId) {
      const folder = store.getWorkspacePath(workspaceId);
      if (folder !== undefined) return gitChanges().getChangedFiles(folder);
      const message = 'Changed files are unavailable because this workspace could not be found.';
      return { state: 'unavailable', error: { code: 'workspace-unavailable', message } };
    },
    async getFileDiff(_window, workspaceId, filePath) {
      const folder = store.getWorkspacePath(workspaceId);
      return folder === undefined ? '' : gitChanges().getFileDiff(folder, filePath);
    },
    stageFile: async (_window, workspaceId, filePath, sourcePath) =>
      gitChanges().stageFile(workspaceFolder(workspaceId), filePath, sourcePath),

    ensureTerminalPanel: async ({ page }, workspaceId, scopeId, size) =>
      getTerminalService(desktop).ensurePanel(page, workspaceId, scopeId, size),
    createTerminalSession: async ({ page }, workspaceId, scopeId, size) =>
      getTerminalService(desktop).createSession(page, workspaceId, scopeId, size),
    setActiveTerminalSession: async ({ page }, workspaceId, scopeId, terminalId) =>
      getTerminalService(desktop).setActiveSession(page, workspaceId, scopeId, terminalId),
    writeTerminal: ({ page }, terminalId, data) => desktop.terminalService?.write(page, terminalId, data),
    resizeTerminal: ({ page }, terminalId, size) => desktop.terminalService?.resize(page, terminalId, size),
    restartTerminalSession: async ({ page }, terminalId, size) =>
      getTerminalService(desktop).restart(page, terminalId, size),
    closeTerminalSession: async ({ page }, terminalId) => getTerminalService(desktop).close(page, terminalId),
    setTerminalTitle: ({ page }, terminalId, title) => desktop.terminalService?.setTitle(page, terminalId, title),
    setTerminalFocused: ({ page }, focused) => shell.setTerminalFocused(page, focused),

    getNotificationPermissionStatus: async () => services.notificationPermission?.getCurrentStatus() ?? 'unknown',
    requestNotificationPermission: async () => services.notificationPermission?.requestPermission() ?? 'unknown',
    openSystemNotificationSettings: () => services.notificationPermission?.openSystemSettings(),
    getUpdateState: () => updateChecker(desktop).state,
    async updateAction(_window, action) {
      if (!updateActions.includes(action)) throw new Error('Invalid update action');
      return updateChecker(desktop).action(action);
    },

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

/** The path of a configuration file, which is created first where there is none. */
async function configurationFile(
  store: DesktopAppStore,
  scope: ConfigurationScope,
  workspaceId: string | undefined,
): Promise<string> {
  if (scope !== 'user' && scope !== 'project') throw new Error('Invalid configuration scope.');
  const configuration = await store.getConfiguration(workspaceId);
  const { projectTrusted: trusted } = configuration;
  if (scope === 'project' && !trusted) throw new Error('Trust this project before editing its configuration.');
  const path = scope === 'project' ? configuration.projectPath : configuration.userPath;
  if (!path) throw new Error('Select a workspace first.');
  if (!(await exists(path))) {
    const workspacePath = workspaceId === undefined ? undefined : store.getWorkspacePath(workspaceId);
    store.driver.configStore.patch(scope, {}, { trusted, ...(workspacePath === undefined ? {} : { workspacePath }) });
  }
  return path;
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    throw error;
  }
}

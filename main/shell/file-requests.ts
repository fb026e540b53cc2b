import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { listFileApplications, openFileApplication } from '../services/file-applications.ts';
import { openPath } from '../services/open-path.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  listWorkspaceDirectory,
  listWorkspaceFiles,
  previewWorkspaceFile,
  readWorkspaceFile,
} from '../threads/workspace-files.ts';
import { resolveExistingWorkspacePath } from '../../base/workspace-paths.ts';
import type { Desktop } from './desktop.ts';
import type { RequestHandlers } from './pages.ts';
import { getConfiguration } from '../store/configuration.ts';
import { gitChanges } from './running-services.ts';

/** Requests about what lies on disk: the files of a project, its changes in git, and where settings and skills are. */
export function createFileHandlers(desktop: Desktop) {
  const { shell, store } = desktop;
  const workspaceFolder = (workspaceId: string) => {
    const path = store.getWorkspacePath(workspaceId);
    if (path === undefined) throw new Error(`Unknown workspace: ${workspaceId}`);
    return path;
  };

  return {
    openWorkspaceInFinder: async (_window, workspaceId) => openPath(shell, workspaceFolder(workspaceId)),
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
      if (folder !== undefined) return gitChanges(desktop).getChangedFiles(folder);
      const message = 'Changed files are unavailable because this workspace could not be found.';
      return { state: 'unavailable', error: { code: 'workspace-unavailable', message } };
    },
    async getFileDiff(_window, workspaceId, filePath) {
      const folder = store.getWorkspacePath(workspaceId);
      return folder === undefined ? '' : gitChanges(desktop).getFileDiff(folder, filePath);
    },
    stageFile: async (_window, workspaceId, filePath, sourcePath) =>
      gitChanges(desktop).stageFile(workspaceFolder(workspaceId), filePath, sourcePath),

    openConfiguration: async (_window, scope, workspaceId) =>
      openPath(shell, await configurationFile(store, scope, workspaceId)),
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
  } satisfies Partial<RequestHandlers<DesktopRequests>>;
}

/** The path of a configuration file, which is created first where there is none. */
async function configurationFile(
  store: DesktopAppStore,
  scope: ConfigurationScope,
  workspaceId: string | undefined,
): Promise<string> {
  if (scope !== 'user' && scope !== 'project') throw new Error('Invalid configuration scope.');
  const configuration = await getConfiguration(store, workspaceId);
  const { projectTrusted: trusted } = configuration;
  if (scope === 'project' && !trusted) throw new Error('Trust this project before editing its configuration.');
  const path = scope === 'project' ? configuration.projectPath : configuration.userPath;
  if (!path) throw new Error('Select a workspace first.');
  if (!existsSync(path)) {
    const workspacePath = workspaceId === undefined ? undefined : store.getWorkspacePath(workspaceId);
    store.driver.configStore.patch(scope, {}, { trusted, ...(workspacePath === undefined ? {} : { workspacePath }) });
  }
  return path;
}

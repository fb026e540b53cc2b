/*
 * Answers the pages' requests about files on disk. A page names a project by its id; the store
 * turns that into a folder, and a service does the work there, told whether the folder is trusted
 * where that matters. When the project is gone, some reads answer with an empty or unavailable
 * result, while the other requests that need its folder fail. Skills, extensions and configuration
 * files are found through the store instead, and the path that is opened is the one it knows.
 */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { ConfigurationScope } from '../../common/configuration.ts';
import type { fileRequests } from '../../common/requests/files.ts';
import type { Actions } from '../../common/requests/request.ts';
import { getChangedFiles, getFileDiff, stageFile } from '../services/git-changes.ts';
import { listFileApplications, openFileApplication } from '../services/file-applications.ts';
import { runsNothing, openDocument } from '../services/open-document.ts';
import { openPath } from '../services/open-path.ts';
import type { DesktopAppStore } from '../store/store.ts';
import {
  listWorkspaceDirectory,
  listWorkspaceFiles,
  previewWorkspaceFile,
  readWorkspaceFile,
} from '../threads/workspace-files.ts';
import { papersNotInCopy } from '../threads/worktrees.ts';
import { resolveExistingWorkspacePath } from '../../base/workspace-paths.ts';
import type { Desktop } from './desktop.ts';
import { getConfiguration } from '../store/configuration.ts';
import { describeStoreError } from '../store/describe-error.ts';
import { refuseSilentFolder } from '../store/silent-folders.ts';
import { ensureRuntimeLoaded } from '../store/runtimes.ts';

/** Requests about what lies on disk: the files of a project, its changes in git, and where settings and skills are. */
export const fileActions = {
  // Async even without an await, so that the error of a missing project rejects the promise
  // instead of being thrown at the caller.
  openWorkspaceInFinder: async (desktop, workspaceId) =>
    openDocument(desktop.shell, workspaceFolder(desktop, workspaceId)),
  async listWorkspaceFiles(desktop, workspaceId, options) {
    const folder = desktop.store.getWorkspacePath(workspaceId);
    // Trust is spread last, so a "trusted" among the caller's options can't override the store's
    // answer.
    return folder === undefined ? [] : listWorkspaceFiles(folder, { ...options, ...trustIn(desktop, folder) });
  },
  listWorkspaceDirectory: async (desktop, workspaceId, folder) =>
    listWorkspaceDirectory(workspaceFolder(desktop, workspaceId), folder),
  previewWorkspaceFile: async (desktop, workspaceId, filePath) =>
    previewWorkspaceFile(workspaceFolder(desktop, workspaceId), filePath),
  readWorkspaceFile: async (desktop, workspaceId, filePath) =>
    readWorkspaceFile(workspaceFolder(desktop, workspaceId), filePath),
  async openWorkspaceFile(desktop, workspaceId, filePath, applicationId) {
    // Resolved first, so the application gets the resolved path and not the text that the page
    // sent.
    const path = await resolveExistingWorkspacePath(workspaceFolder(desktop, workspaceId), filePath);
    await openFileApplication(desktop.shell, path, applicationId);
  },
  async workspaceFileApplications(desktop, workspaceId, filePath) {
    // Only the check counts here: a path that can't be resolved fails the request, but the list
    // itself doesn't depend on the file.
    await resolveExistingWorkspacePath(workspaceFolder(desktop, workspaceId), filePath);
    return listFileApplications();
  },
  async revealWorkspaceFile(desktop, workspaceId, filePath) {
    await desktop.shell.revealInFolder(
      await resolveExistingWorkspacePath(workspaceFolder(desktop, workspaceId), filePath),
    );
  },
  async getChangedFiles(desktop, workspaceId) {
    const folder = desktop.store.getWorkspacePath(workspaceId);
    const unavailable = (message: string) =>
      ({ state: 'unavailable', error: { code: 'workspace-unavailable', message } }) as const;
    if (folder === undefined)
      return unavailable("This project is no longer in the list, so its changes can't be shown.");
    // Comes before git is started in the folder. The refusal is an error, turned here into an
    // ordinary answer that the page can show; errors of git's own step below are not caught.
    try {
      refuseSilentFolder(desktop.store, { workspaceId });
    } catch (error) {
      return unavailable(describeStoreError(error));
    }
    return getChangedFiles(folder, trustIn(desktop, folder));
  },
  async getFileDiff(desktop, workspaceId, filePath) {
    const folder = desktop.store.getWorkspacePath(workspaceId);
    // A project that is gone has an empty diff, whereas staging in it fails, since a change that
    // didn't happen must not look done.
    return folder === undefined ? '' : getFileDiff(folder, filePath, trustIn(desktop, folder));
  },
  async stageFile(desktop, workspaceId, filePath, sourcePath) {
    const folder = workspaceFolder(desktop, workspaceId);
    await stageFile(folder, filePath, sourcePath, trustIn(desktop, folder));
  },

  papersNotInCopy: async ({ store }, workspaceId) => papersNotInCopy(store, workspaceId),

  openConfiguration: async (desktop, scope, workspaceId) =>
    openPath(desktop.shell, await configurationFile(desktop.store, scope, workspaceId)),
  async openSkillInFinder(desktop, workspaceId, filePath) {
    // Has to be awaited first: the lookup after it is synchronous and can't wait for the runtime.
    await ensureRuntimeLoaded(desktop.store, workspaceId);
    // The page's path serves only as a key. What is opened is the path that the store answers, and
    // an unknown key ends in an error.
    const known = desktop.store.getSkillFilePath(workspaceId, filePath);
    if (!known) throw new Error(`Unknown skill: ${filePath}`);
    await showFolderOf(desktop, known);
  },
  async openExtensionInFinder(desktop, workspaceId, extensionPath) {
    await ensureRuntimeLoaded(desktop.store, workspaceId);
    const known = desktop.store.getExtensionFilePath(workspaceId, extensionPath);
    if (!known) throw new Error(`Unknown extension: ${extensionPath}`);
    await showFolderOf(desktop, known);
  },
} satisfies Actions<typeof fileRequests, [Desktop]>;

/**
 * For "/skills/a/SKILL.md" this shows "/skills/a".
 */
async function showFolderOf({ shell }: Desktop, file: string): Promise<void> {
  const folder = dirname(file);
  // A folder can itself be a program, as an .app bundle is on macOS, and opening it would start
  // it. One that doesn't pass is only pointed out in its parent folder.
  if (await runsNothing(folder)) await shell.openPath(folder);
  else await shell.revealInFolder(folder);
}

/**
 * For requests that can't go on without the project; those with an answer for a missing one ask
 * the store themselves.
 */
function workspaceFolder({ store }: Desktop, workspaceId: string): string {
  const path = store.getWorkspacePath(workspaceId);
  if (path === undefined) throw new Error('This project is no longer in the list.');
  return path;
}

/**
 * Asked anew for each request, so a change of trust counts from the next one on.
 */
const trustIn = ({ store }: Desktop, folder: string) => ({ trusted: store.isTrusted(folder) });

/** The path of a configuration file, which is created first where there is none. */
async function configurationFile(
  store: DesktopAppStore,
  scope: ConfigurationScope,
  workspaceId: string | undefined,
): Promise<string> {
  // The type doesn't bind what arrives at run time, and any other word would be taken for "user"
  // further down.
  if (scope !== 'user' && scope !== 'project') throw new Error('Invalid configuration scope.');
  const configuration = await getConfiguration(store, workspaceId);
  const { projectTrusted: trusted } = configuration;
  // Stands before the file is created, so that nothing is written for a project without trust.
  if (scope === 'project' && !trusted) throw new Error('Trust this project before editing its configuration.');
  const path = scope === 'project' ? configuration.projectPath : configuration.userPath;
  if (!path) throw new Error('Select a project first.');
  if (!existsSync(path)) {
    const workspacePath = workspaceId === undefined ? undefined : store.getWorkspacePath(workspaceId);
    // The patch is empty because no setting is to change; it is made for the file's sake. The
    // workspace path is left out entirely when there is none.
    store.driver.configStore.patch(scope, {}, { trusted, ...(workspacePath === undefined ? {} : { workspacePath }) });
  }
  return path;
}

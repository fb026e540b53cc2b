import type { ConfigurationScope } from '../configuration.ts';
import type { ChangedFilesResult } from '../services.ts';
import type {
  FileApplication,
  WorkspaceDirectoryEntry,
  WorkspaceFilePreview,
  WorkspaceFileText,
} from '../workspace-files.ts';
import { reply } from './request.ts';

/** What lies on disk: the files of a project, its changes in git, and where settings and skills are. */
export const fileRequests = {
  listWorkspaceFiles: reply<(workspaceId: string, options?: { force?: boolean }) => readonly string[]>(),
  listWorkspaceDirectory: reply<(workspaceId: string, folder: string) => readonly WorkspaceDirectoryEntry[]>(),
  previewWorkspaceFile: reply<(workspaceId: string, filePath: string) => WorkspaceFilePreview>(),
  readWorkspaceFile: reply<(workspaceId: string, filePath: string) => WorkspaceFileText>(),
  openWorkspaceFile: reply<(workspaceId: string, filePath: string, applicationId?: string) => void>(),
  workspaceFileApplications: reply<(workspaceId: string, filePath: string) => readonly FileApplication[]>(),
  revealWorkspaceFile: reply<(workspaceId: string, filePath: string) => void>(),
  openWorkspaceInFinder: reply<(workspaceId: string) => void>(),
  getChangedFiles: reply<(workspaceId: string) => ChangedFilesResult>(),
  getFileDiff: reply<(workspaceId: string, filePath: string) => string>(),
  stageFile: reply<(workspaceId: string, filePath: string, sourcePath?: string) => void>(),
  /** Papers that have changed since the commit that a separate copy of the project begins with. */
  papersNotInCopy: reply<(workspaceId: string) => readonly string[]>(),
  openConfiguration: reply<(scope: ConfigurationScope, workspaceId?: string) => void>(),
  openSkillInFinder: reply<(workspaceId: string, filePath: string) => void>(),
  openExtensionInFinder: reply<(workspaceId: string, extensionPath: string) => void>(),
};

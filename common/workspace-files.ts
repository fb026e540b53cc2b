import type { DrawnFormat } from './file-formats.ts';

/** What a window may learn about the files of a workspace. Paths are relative to its folder, with "/" between parts. */

export interface WorkspaceDirectoryEntry {
  name: string;
  path: string;
  kind: 'directory' | 'symlink' | 'file';
}

export interface WorkspaceFilePreview {
  path: string;
  format: DrawnFormat | 'txt';
  /** Changes with the file. */
  revision: string;
  sizeBytes: number;
  /** Base64. */
  data: string;
  truncated: boolean;
  unavailable?: 'too-large' | 'unsupported';
}

export interface WorkspaceFileText {
  path: string;
  content: string;
  truncated: boolean;
  binary: boolean;
  sizeBytes: number;
}

export interface FileApplication {
  id: string;
  name: string;
  isDefault: boolean;
}

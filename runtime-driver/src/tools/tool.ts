import { resolve } from 'node:path';
import type { ToolDefinition, ToolResult } from '../types.ts';

/** A picture that the model is to see beside a tool's text. */
export interface ToolPicture {
  data: string;
  mimeType: string;
}

export type NativeToolResult = ToolResult & { pictures?: readonly ToolPicture[] };

/** The tools every session has. Those that only look may run side by side. */
export interface NativeTool extends ToolDefinition {
  readOnly: boolean;
  execute(...call: Parameters<ToolDefinition['execute']>): Promise<NativeToolResult>;
}

export function answer(text: string, details?: Record<string, unknown>): ToolResult {
  return { content: [{ type: 'text', text }], ...(details ? { details } : {}) };
}

/** Relative paths count from the session's folder; models like to quote paths or to write "~". */
export function resolvePath(cwd: string, path: string): string {
  const plain = path.trim().replace(/^(["'`])(.*)\1$/, '$2');
  return resolve(
    cwd,
    plain.replace(/^~(?=$|[\\/])/, () => process.env['HOME'] ?? process.env['USERPROFILE'] ?? '~'),
  );
}

/** What a failed file operation means, without the platform's codes. */
export function fileProblem(error: unknown, path: string): Error {
  const code = (error as NodeJS.ErrnoException).code;
  const reason =
    code === 'ENOENT'
      ? 'does not exist. Use find or ls to see what is there'
      : code === 'EACCES' || code === 'EPERM'
        ? 'is protected: this user has no right to it'
        : code === 'EISDIR'
          ? 'is a folder. Use ls to list it'
          : code === 'ENOTDIR'
            ? 'leads through something that is no folder'
            : code === 'EBUSY'
              ? 'is open in another program. Close it there first'
              : code === 'ENOSPC'
                ? 'could not be written: the disk is full'
                : `failed: ${error instanceof Error ? error.message : String(error)}`;
  return new Error(`${path} ${reason}.`);
}

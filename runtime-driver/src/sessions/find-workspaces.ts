/*
 * Rebuilds the list of workspaces from the session files alone. Each subfolder is named by a
 * workspace id, and a thread's `cwd` is believed only if withWorkspace derives that same id from
 * it. What can't be read is passed over, so the search itself goes on.
 */
import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { withWorkspace } from '../catalog-changes.ts';
import type { Catalog } from '../catalog.ts';
import type { CatalogWorkspace } from '../types.ts';
import type { SessionHeader } from './entries.ts';

const LONGEST_HEADER_BYTES = 16_384;
const none: Catalog = { version: 1, workspaces: [], sessions: [], worktrees: [], moves: [] };

/** The workspaces whose threads lie in the folder: the first line of each thread names where it works. */
export function findWorkspaces(sessionsFolder: string): readonly CatalogWorkspace[] {
  let found = none;
  for (const workspaceId of namesIn(sessionsFolder)) {
    for (const name of namesIn(join(sessionsFolder, workspaceId)).filter((file) => file.endsWith('.jsonl'))) {
      const cwd = readHeader(join(sessionsFolder, workspaceId, name))?.cwd;
      // A thread that was moved here still names the folder it began in.
      const [own] = cwd ? withWorkspace(none, cwd, undefined).workspaces : [];
      if (own?.workspaceId !== workspaceId) continue;
      found = withWorkspace(found, own.path, undefined);
      // One matching thread is enough to know the folder's workspace; the others needn't be
      // opened.
      break;
    }
  }
  return found.workspaces;
}

function readHeader(path: string): Partial<SessionHeader> | undefined {
  try {
    const file = openSync(path, 'r');
    try {
      const bytes = Buffer.alloc(LONGEST_HEADER_BYTES);
      // Decodes only the bytes really read. A first line longer than the buffer is cut off, fails
      // to parse and counts as no header.
      const [line = ''] = bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, 0)).split('\n', 1);
      return JSON.parse(line) as Partial<SessionHeader>;
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // A plain file lying among the workspace folders ends up here as well, and counts as empty.
    return [];
  }
}

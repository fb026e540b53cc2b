import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve } from 'node:path';
import { syncDirectory } from './atomic-json.ts';
import { hasCode } from './has-code.ts';

/** The checks that keep work inside a case folder, and the write that never replaces a file's earlier version. */

function assertInsideWorkspace(rootPath: string, candidatePath: string): void {
  const inside = relative(rootPath, candidatePath);
  if (inside.startsWith('..') || isAbsolute(inside)) throw new Error('Path escapes workspace');
}

/** Where a path of the workspace lies, whether or not something is there. Links are not followed. */
export function resolveWorkspacePath(workspacePath: string, filePath: string): string {
  const root = resolve(workspacePath);
  const target = resolve(root, filePath);
  assertInsideWorkspace(root, target);
  return target;
}

/** The real path of something that exists, refused when a link leads out of the workspace. */
export async function resolveExistingWorkspacePath(workspacePath: string, filePath: string): Promise<string> {
  const target = resolveWorkspacePath(workspacePath, filePath);
  const [realRoot, realTarget] = await Promise.all([realpath(resolve(workspacePath)), realpath(target)]);
  assertInsideWorkspace(realRoot, realTarget);
  return realTarget;
}

/** Fails when the file exists: a version, once written, keeps its bytes. */
export async function writeImmutableVersion(filePath: string, bytes: Uint8Array): Promise<void> {
  const file = await open(filePath, 'wx');
  try {
    await file.writeFile(bytes);
    await file.sync();
  } finally {
    await file.close();
  }
  await syncDirectory(filePath);
}

/** The SHA-256 of the file as it is now; nothing when it is gone. */
export async function actualHash(filePath: string): Promise<string | undefined> {
  const digest = createHash('sha256');
  try {
    // In pieces: the whole of a large scan would hold up everything else while it is counted.
    for await (const piece of createReadStream(filePath, { highWaterMark: 1024 * 1024 }))
      digest.update(piece as Buffer);
    return digest.digest('hex');
  } catch (error) {
    if (hasCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

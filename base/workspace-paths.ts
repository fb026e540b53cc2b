import { createHash } from 'node:crypto';
import { type FileHandle, open, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { syncDirectory } from './atomic-json.ts';
import { hasCode } from './has-code.ts';
import { patiently } from './patiently.ts';
import { withRegularFile } from './read-regular-file.ts';

/** The checks that keep work inside a case folder, and the write that never replaces a file's earlier version. */

/** By their letters alone. A name may begin with dots, too. */
export function isInside(rootPath: string, candidatePath: string): boolean {
  const inside = relative(rootPath, candidatePath);
  return inside !== '..' && !inside.startsWith(`..${sep}`) && !isAbsolute(inside);
}

function assertInsideWorkspace(rootPath: string, candidatePath: string): void {
  if (!isInside(rootPath, candidatePath)) throw new Error('Path escapes workspace');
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

/**
 * Refuses a path that a linked folder leads out of the workspace. The file may be gone, and may be a link itself: that is
 * neither read nor followed by who asks this.
 */
export async function assertPlaceInWorkspace(workspacePath: string, filePath: string): Promise<void> {
  const root = resolve(workspacePath);
  const target = resolveWorkspacePath(root, filePath);
  for (let folder = target; folder !== root;) {
    folder = dirname(folder);
    const real = await realpath(folder).catch((error: unknown) => {
      if (hasCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
      throw error;
    });
    if (real !== undefined) return assertInsideWorkspace(await realpath(root), real);
  }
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

async function hashOf(file: FileHandle): Promise<string> {
  const digest = createHash('sha256');
  // In pieces: the whole of a large scan would hold up everything else while it is counted.
  for await (const piece of file.createReadStream({ highWaterMark: 1024 * 1024, autoClose: false }))
    digest.update(piece as Buffer);
  return digest.digest('hex');
}

/** The SHA-256 of the file as it is now; nothing when it is gone. */
export async function actualHash(filePath: string): Promise<string | undefined> {
  try {
    return await patiently(() => withRegularFile(filePath, hashOf));
  } catch (error) {
    if (hasCode(error, 'ENOENT', 'ENOTDIR')) return undefined;
    throw error;
  }
}

import { randomUUID } from 'node:crypto';
import { chmod, copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { OpenFileRef } from '../../../common/case.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { locate, storedCopy } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { filesByPath } from './registered-files.ts';
import { isOwed } from './write-owed.ts';

/** A file to open for one version: the working file itself, when it is that version, else a copy. */
export async function workingPath(files: FilesContext, id: string, ref: OpenFileRef): Promise<string> {
  const located = await locate(files, id, ref);
  const { matter, file, version } = located;
  const isLive =
    matter.projectPath !== undefined &&
    filesByPath(matter.files).get(file.relativePath ?? '') === file &&
    version.id === file.currentVersionId &&
    !version.conflict &&
    !isOwed(matter, file);
  if (isLive) {
    const live = resolveExistingWorkspacePath(matter.projectPath!, file.relativePath!);
    if (!files.store.graph) return live;
    const found = await live.catch(() => undefined);
    if (found !== undefined && (await actualHash(found)) === version.hash) return found;
  }
  const path = await storedCopy(files, located);
  const folder = join(files.store.directory(id), 'opened-copies', randomUUID());
  await mkdir(folder, { recursive: true });
  const copy = join(folder, file.name);
  await copyFile(path, copy);
  // Nobody looks at it again: what was typed there would be lost, so the other program must ask for another place.
  await chmod(copy, 0o444);
  return copy;
}

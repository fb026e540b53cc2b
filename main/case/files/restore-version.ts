import { locate, readBytes } from './file-references.ts';
import { snapshot } from './register-version.ts';
import { commitWorking } from './working-copies.ts';
import { dirname, join } from 'node:path';
import type { FileRef } from '../../../common/case.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { folderProblem } from './available-path.ts';
import type { FilesContext } from './files-context.ts';
import { exists } from '../record/file-identity.ts';
import { checkParent, makeFolder } from './folder-entries.ts';

/** Puts the bytes of an older version back as the working file and registers them as the newest version. */
export async function restoreVersion(files: FilesContext, id: string, ref: FileRef): Promise<void> {
  const { matter, file, version, bytes } = await readBytes(files, id, ref);
  const { version: current } = await locate(files, id, { fileId: file.id });
  const relativePath = file.relativePath!;
  const root = matter.projectPath!;
  // A file that was deleted comes back to its old place, with the folders that went with it.
  const isGone = file.missing === true;
  const path = isGone
    ? await freePlace(root, relativePath, await folderProblem(matter))
    : await resolveExistingWorkspacePath(root, relativePath);
  const expectedHash = isGone ? undefined : current.hash;
  if ((await actualHash(path)) !== expectedHash) throw new Error('文件在恢复前已变化，请重新预览');

  const options = { restoredFromVersionId: version.id };
  if (!files.store.graph) {
    if (!(await commitWorking(path, bytes, expectedHash))) throw new Error('当前文件已变化，历史内容未覆盖');
    await snapshot(files, id, file, bytes, 'restored', options);
    return;
  }
  const publication = { relativePath, ...(expectedHash !== undefined && { expectedHash }) };
  const restored = await snapshot(files, id, file, bytes, 'restored', { ...options, publication });
  const { graphPublications = [] } = await files.store.get(id);
  const order = graphPublications.find(({ versionId }) => versionId === restored.versionId);
  if (order?.status !== 'synced') throw new Error(order?.error ?? '历史版本已保留，但工作文件尚未恢复，请重试');
}

async function freePlace(root: string, relativePath: string, problem: string | undefined): Promise<string> {
  if (problem !== undefined) throw new Error(problem);
  const path = join(root, relativePath);
  await checkParent(root, path);
  if (await exists(path)) throw new Error('当前文件已变化，历史内容未覆盖');
  await makeFolder(dirname(path));
  return path;
}

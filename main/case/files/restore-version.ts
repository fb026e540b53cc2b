import type { FileRef } from '../../../common/case.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import type { CaseFiles } from './case-files.ts';

/** Puts the bytes of an older version back as the working file and registers them as the newest version. */
export async function restoreVersion(files: CaseFiles, id: string, ref: FileRef): Promise<void> {
  const { matter, file, version, bytes } = await files.bytes(id, ref);
  const { version: current } = await files.locate(id, { fileId: file.id });
  const relativePath = file.relativePath!;
  const path = await resolveExistingWorkspacePath(matter.projectPath!, relativePath);
  if ((await actualHash(path)) !== current.hash) throw new Error('文件在恢复前已变化，请重新预览');

  const options = { restoredFromVersionId: version.id };
  if (!files.store.graph) {
    if (!(await files.commitWorking(path, bytes, current.hash))) throw new Error('当前文件已变化，历史内容未覆盖');
    await files.snapshot(id, file, bytes, 'restored', options);
    return;
  }
  const publication = { relativePath, expectedHash: current.hash };
  const restored = await files.snapshot(id, file, bytes, 'restored', { ...options, publication });
  const { graphPublications = [] } = await files.store.get(id);
  const order = graphPublications.find(({ versionId }) => versionId === restored.versionId);
  if (order?.status !== 'synced') throw new Error(order?.error ?? '历史版本已保留，但工作文件尚未恢复，请重试');
}

import { dirname, join } from 'node:path';
import type { FileRef } from '../../../common/case.ts';
import { folderProblem } from './available-path.ts';
import { readBytes } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { checkParent, makeFolder } from './folder-entries.ts';
import { saveVersion } from './register-version.ts';
import { textsOf, lookAt } from './write-owed.ts';

/** Puts the bytes of an older version back as the working file and registers them as the newest version. */
export async function restoreVersion(files: FilesContext, id: string, ref: FileRef): Promise<void> {
  const { matter, file, version, bytes } = await readBytes(files, id, ref);
  const root = matter.projectPath!;
  const path = join(root, file.relativePath!);
  const problem = await folderProblem(matter);
  if (problem !== undefined) throw new Error(problem);
  await checkParent(root, path);
  const { hash, isOpen } = await lookAt(files.store, matter, file);
  // A file that was deleted comes back to its old place, with the folders that went with it.
  const isAsPreviewed = file.missing ? hash === undefined : hash !== undefined && textsOf(matter, file).has(hash);
  if (!isAsPreviewed) throw new Error('文件在恢复前已变化，请重新预览');
  if (isOpen) throw new Error('文件正在其他程序中打开，请在那里保存并关闭后再恢复。');
  await makeFolder(dirname(path));
  const { artifactId } = version;
  const restored = await saveVersion(files, id, file, bytes, 'restored', {
    restoredFromVersionId: version.id,
    ...(artifactId !== undefined && { artifactId }),
  });
  if (restored.conflict) throw new Error('当前文件已变化，历史内容未覆盖');
  if (!restored.isWritten) throw new Error('历史版本已保留，但暂时无法写入工作文件，稍后会自动重试。');
}

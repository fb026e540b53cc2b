import { relative } from 'node:path';
import type { FileRef, Matter } from '../../../common/case.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import type { FilesContext } from './files-context.ts';
import { portable } from '../record/file-identity.ts';
import { formatOf, isMaterial } from '../../../common/file-formats.ts';
import { linkedFile } from '../../../common/links.ts';
import { filesByPath } from './registered-files.ts';
import { locate } from './file-references.ts';

/** Operations that wait for their turn in the queue of the case. */
interface Queued {
  scan(): Promise<Matter>;
  receive(path: string): Promise<Matter>;
}

/** `corvelane-file:<fileId>:<versionId>` or a path of the case folder. */
export async function resolveFile(files: FilesContext, id: string, text: string, queued: Queued): Promise<FileRef> {
  const linked = linkedFile(text);
  if (linked) {
    const { file, version } = await locate(files, id, linked);
    return { fileId: file.id, versionId: version.id };
  }
  const matter = await queued.scan();
  if (matter.projectPath === undefined) throw new Error('案件尚未关联文件夹');
  const path = await resolveExistingWorkspacePath(matter.projectPath, text);
  const root = await resolveExistingWorkspacePath(matter.projectPath, '.');
  const relativePath = portable(relative(root, path));
  const find = ({ files }: Matter) => filesByPath(files).get(relativePath);
  let file = find(matter);
  if (!file && isMaterial(formatOf(path))) file = find(await queued.receive(path));
  if (!file) throw new Error('当前文件暂不支持案件预览，请使用文件列表打开');
  return { fileId: file.id, versionId: file.currentVersionId };
}

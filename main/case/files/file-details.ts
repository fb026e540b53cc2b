import { locate } from './file-references.ts';
import type { CaseFile, CaseFileRole, FileRef, Matter, OpenFileRef } from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { isMaterialCategory } from '../record/case-documents.ts';
import type { FilesContext } from './files-context.ts';

/** What the lawyer notes about a file and its versions. */

export type FileDetails = Partial<Pick<CaseFile, 'role' | 'category' | 'source' | 'batch'>>;

const roles: readonly unknown[] = ['material', 'workpaper', 'document'] satisfies CaseFileRole[];

export async function updateFile(files: FilesContext, id: string, fileId: string, input: FileDetails): Promise<Matter> {
  const { role, category, source, batch } = input;
  return files.store.mutate(id, (matter) => {
    const file = matter.files?.find((file) => file.id === fileId);
    if (!file) throw new Error('文件不存在');
    if (role && !roles.includes(role)) throw new Error('文件用途无效');
    if (category && !isMaterialCategory(category)) throw new Error('材料用途无效');
    if ([source, batch].some((text) => text !== undefined && !(typeof text === 'string' && text.length <= 300))) {
      throw new Error('来源或批次过长');
    }
    if (role) file.role = role;
    if (source !== undefined) file.source = source;
    if (batch !== undefined) file.batch = batch;
    if (!category) return;
    file.category = category;
    const versions = new Set(file.versions.map(({ documentId }) => documentId));
    for (const document of matter.documents) if (versions.has(document.id)) document.category = category;
    matter.revision++;
  });
}

export async function reviewFile(
  files: FilesContext,
  id: string,
  ref: OpenFileRef,
  action: 'review' | 'deliver',
): Promise<Matter> {
  const located = await locate(files, id, ref);
  const exact: FileRef = { fileId: located.file.id, versionId: located.version.id };
  if (action !== 'review' && action !== 'deliver') throw new Error('操作无效');
  return files.store.mutate(id, (matter) => {
    const file = matter.files?.find((file) => file.id === exact.fileId);
    const version = file?.versions.find((version) => version.id === exact.versionId);
    if (!version) throw new Error('文件版本不属于当前案件');
    if (action === 'deliver') {
      version.deliveredAt = now();
      return;
    }
    version.reviewedAt = now();
    version.reviewedRevision = matter.revision;
  });
}

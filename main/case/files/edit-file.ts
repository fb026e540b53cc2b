import { availablePath } from './available-path.ts';
import { locate, type LocatedFile, readBytes } from './file-references.ts';
import { isOpenElsewhere } from './open-elsewhere.ts';
import { snapshot, type VersionOptions } from './register-version.ts';
import { commitWorking, publishedEdit } from './working-copies.ts';
import { randomUUID } from 'node:crypto';
import { join, posix } from 'node:path';
import type { CaseFile, EditFileResult, FileRef, OpenFileRef } from '../../../common/case.ts';
import { actualHash, resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { requireText } from '../record/required.ts';
import type { FilesContext } from './files-context.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { decodeText } from '../documents/read-blocks.ts';
import { isChinese } from '../documents/result-words.ts';
import { exists, safeName } from '../record/file-identity.ts';
import { takeBack } from './folder-entries.ts';
import { scanAnyway } from './scan-folder.ts';
import { fileStamp } from '../record/json-file-cache.ts';

/**
 * Replaces one exactly quoted passage. Materials are evidence and stay as they came: an edited one becomes a document of
 * its own. Nobody else's change of a working file is written over; the edit is then kept beside it.
 */
export async function editFile(
  files: FilesContext,
  id: string,
  ref: OpenFileRef,
  quote: string,
  replacement: string,
  cancelled: () => boolean,
): Promise<EditFileResult> {
  if (!ref.versionId) throw new Error('修改必须指定材料版本');
  const located = await readBytes(files, id, ref);
  requireText(quote, '选中文字', 20_000);
  if (typeof replacement !== 'string' || replacement.length > 50_000) throw new Error('替换内容过长');
  const bytes = await replaceQuote(located.document.format, located.bytes, quote, replacement);
  if (cancelled()) throw new Error('任务已取消，未写入文件');

  const { sources } = located.version;
  const edit: Edit = { files, id, located, bytes, options: { ...(sources && { sources }), cancelled }, cancelled };
  const place = workingPlace(located);
  if (!place) return editAsCopy(edit);
  if (await exists(join(place.root, place.path))) return editInPlace(edit, place.root, place.path);
  // Somebody may have renamed it since the folder was looked through.
  await scanAnyway(files, id);
  const found = await locate(files, id, ref);
  return editInPlace({ ...edit, located: found }, place.root, workingPlace(found)?.path ?? place.path);
}

/** Where a document lies that is edited itself. */
function workingPlace({ matter, file }: LocatedFile): { root: string; path: string } | undefined {
  const isDocument = file.role !== 'material' && file.relativePath !== undefined && matter.projectPath !== undefined;
  return isDocument ? { root: matter.projectPath!, path: file.relativePath! } : undefined;
}

interface Edit {
  files: FilesContext;
  id: string;
  located: LocatedFile;
  bytes: Uint8Array;
  options: VersionOptions;
  cancelled: () => boolean;
}

async function editAsCopy({ files, id, located, bytes, options, cancelled }: Edit): Promise<EditFileResult> {
  const name = safeName(located.file.name);
  const extension = posix.extname(name);
  // An English letter goes to people who can't read a Chinese name.
  const texts = [name, ...located.document.anchors.map(({ text }) => text)];
  const ending = texts.some(isChinese) ? '工作稿' : 'working copy';
  const draftName = `${name.slice(0, name.length - extension.length)}-${ending}${extension}`;
  const { path, relativePath } = await availablePath(files.store, located.matter, `文书/${draftName}`);
  const { missing: _, observed: _observed, ...details } = located.file;
  const copy: CaseFile = {
    ...details,
    id: randomUUID(),
    relativePath,
    name: posix.basename(relativePath),
    role: 'document',
    versions: [],
    currentVersionId: '',
  };
  if (files.store.graph) {
    const ref = await snapshot(files, id, copy, bytes, 'agent', { ...options, publication: { relativePath } });
    return publishedEdit(files, id, ref, cancelled);
  }
  await commitWorking(path, bytes, undefined, cancelled);
  const stamp = await fileStamp(path);
  try {
    return saved(await snapshot(files, id, copy, bytes, 'agent', options));
  } catch (error) {
    // The next scan would take it for a material that came from outside.
    await takeBack(path, stamp);
    throw error;
  }
}

const changed = '文件已在外部更新；候选修改已保留，未覆盖工作文件。';

async function editInPlace(
  { files, id, located, bytes, options, cancelled }: Edit,
  root: string,
  relativePath: string,
): Promise<EditFileResult> {
  const { file, version } = located;
  const keepBeside = async (message: string): Promise<EditFileResult> => ({
    ...(await snapshot(files, id, file, bytes, 'agent', { ...options, conflict: true })),
    conflict: true,
    message,
  });
  const path = await resolveExistingWorkspacePath(root, relativePath);
  if (version.id !== file.currentVersionId || (await actualHash(path)) !== version.hash) return keepBeside(changed);
  if (await isOpenElsewhere(path)) {
    return keepBeside('文件正在其他程序中打开，未写入；修改已另存为候选版本。请在那里保存并关闭后再写入。');
  }
  if (files.store.graph) {
    const publication = { relativePath, expectedHash: version.hash };
    const ref = await snapshot(files, id, file, bytes, 'agent', { ...options, publication });
    return publishedEdit(files, id, ref, cancelled);
  }
  if (!(await commitWorking(path, bytes, version.hash, cancelled))) return keepBeside(changed);
  return saved(await snapshot(files, id, file, bytes, 'agent', options));
}

function saved(ref: FileRef): EditFileResult {
  return { ...ref, conflict: false, message: '已保存文件，供律师复核。' };
}

async function replaceQuote(
  format: string,
  bytes: Uint8Array,
  quote: string,
  replacement: string,
): Promise<Uint8Array> {
  switch (format) {
    case 'docx':
      return documentJobs.patchDocx(bytes, quote, replacement);
    case 'txt':
    case 'md':
    case 'csv':
    case 'tsv':
      return replaceInText(bytes, quote, replacement);
    default:
      throw new Error('此格式不能直接修改，请根据材料起草文书');
  }
}

/** Everything but the quotation keeps its bytes, the mark at the beginning of some files among them. */
function replaceInText(bytes: Uint8Array, quote: string, replacement: string): Uint8Array {
  const text = decodeText(bytes);
  const start = text.indexOf(quote);
  if (start < 0 || text.includes(quote, start + 1)) throw new Error('选中文字不唯一或已经变化，请重新选择');
  const hasMark = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf;
  const edited = text.slice(0, start) + replacement + text.slice(start + quote.length);
  return Buffer.from((hasMark ? '\ufeff' : '') + edited);
}

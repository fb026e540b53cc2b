import { randomUUID } from 'node:crypto';
import { join, posix } from 'node:path';
import type { CaseFile, EditFileResult, OpenFileRef } from '../../../common/case.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import { decodeText } from '../documents/read-blocks.ts';
import { isChinese } from '../documents/result-words.ts';
import { exists, safeName } from '../record/file-identity.ts';
import { requireText } from '../record/required.ts';
import { availablePath } from './available-path.ts';
import { locate, type LocatedFile, readBytes } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { saveVersion } from './register-version.ts';
import { scanAnyway } from './scan-folder.ts';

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

  // The lawyer edits in the window, the agent with its tool.
  const origin = files.store.actor?.kind === 'human' ? 'user' : 'agent';
  const save = async (file: CaseFile, madeFrom?: string): Promise<EditFileResult> => {
    const { sources } = located.version;
    const options = { cancelled, ...(madeFrom !== undefined && { madeFrom }), ...(sources && { sources }) };
    const { isWritten: _, ...result } = await saveVersion(files, id, file, bytes, origin, options);
    return result;
  };
  const place = workingPlace(located);
  if (!place) return save(await workingDraft(files, located));
  if (await exists(join(place.root, place.path))) return save(located.file, located.version.id);
  // Somebody may have renamed it since the folder was looked through.
  await scanAnyway(files, id);
  const { file } = await locate(files, id, ref);
  await resolveExistingWorkspacePath(place.root, file.relativePath!);
  return save(file, located.version.id);
}

/** Where a document lies that is edited itself. */
function workingPlace({ matter, file }: LocatedFile): { root: string; path: string } | undefined {
  const isDocument = file.role !== 'material' && file.relativePath !== undefined && matter.projectPath !== undefined;
  return isDocument ? { root: matter.projectPath!, path: file.relativePath! } : undefined;
}

/** The document that an edited material becomes. */
async function workingDraft(files: FilesContext, { matter, file, document }: LocatedFile): Promise<CaseFile> {
  const name = safeName(file.name);
  const extension = posix.extname(name);
  // An English letter goes to people who can't read a Chinese name.
  const texts = [name, ...document.anchors.map(({ text }) => text)];
  const ending = texts.some(isChinese) ? '工作稿' : 'working copy';
  const draftName = `${name.slice(0, name.length - extension.length)}-${ending}${extension}`;
  const { relativePath } = await availablePath(files.store, matter, `文书/${draftName}`);
  const { missing: _, observed: _observed, ...details } = file;
  return {
    ...details,
    id: randomUUID(),
    relativePath,
    name: posix.basename(relativePath),
    role: 'document',
    versions: [],
    currentVersionId: '',
  };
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

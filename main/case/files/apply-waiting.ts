import type { EditFileResult, FileRef } from '../../../common/case.ts';
import { cite } from '../../../common/links.ts';
import { waitingVersions } from '../../../common/waiting-changes.ts';
import { editFile } from './edit-file.ts';
import { locate } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { scanAnyway } from './scan-folder.ts';
import { keptBeside, lookAt } from './write-owed.ts';

/** Puts what a version beside a file has changed into the current one, with what the new sentences rest on. */
export async function applyWaiting(files: FilesContext, id: string, ref: FileRef): Promise<EditFileResult> {
  // Somebody may have saved the file a moment ago.
  await scanAnyway(files, id);
  const { matter, file, version } = await locate(files, id, ref);
  const current = { fileId: file.id, versionId: file.currentVersionId };
  const waiting = waitingVersions(matter, file).find((one) => one.version === version);
  if (!waiting) return { ...current, conflict: false, message: '当前版本中已有这处修改。' };
  // Another version beside it would only say the same.
  const { isOpen } = await lookAt(files.store, matter, file);
  if (isOpen) return { ...ref, conflict: true, message: keptBeside.open };

  const { sentencesOf } = await import('../../../common/paper-sentences.ts');
  const sentences = sentencesOf(matter, file, version);
  const withSources = (words: string) =>
    sentences.reduce((text, { text: sentence, sources }) => {
      return text.replace(sentence, () => sentence + sources.map(cite).join(''));
    }, words);
  const changes = waiting.changes.flatMap(({ quote, replacement, passage }) =>
    passage === undefined ? [] : { quote, replacement: withSources(replacement), passage },
  );
  if (changes.length === 0) {
    throw new Error('当前版本中的这段文字已有其他修改，未能写入。请比较两个版本，再在当前版本中修改。');
  }
  // From the end on, since a new paragraph moves those behind it.
  return editFile(files, id, current, changes.toReversed(), () => false);
}

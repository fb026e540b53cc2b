/*
 * Words a notice about versions of a file whose changes aren't in it yet, one sentence per version
 * with its author and its changes, or gives undefined when none waits. An empty replacement is
 * worded as a deletion.
 */
import type { CaseFile, Matter } from '../../../../common/case.ts';
import { waitingVersions } from '../../../../common/waiting-changes.ts';

const shownChanges = 5;

/** What the current version lacks: without it an agent confirms a letter as complete that isn't. */
export function waitingBeside(matter: Matter, file: CaseFile): string | undefined {
  const sentences = waitingVersions(matter, file).map(({ version: { id, origin }, changes }) => {
    const words = changes
      .slice(0, shownChanges)
      .map(({ quote, replacement }) => (replacement ? `“${quote}”改为“${replacement}”` : `删去“${quote}”`));
    // Seven changes give five quotations and “共 7 处”; five or fewer give no total.
    const more = changes.length > shownChanges ? `，共 ${changes.length} 处` : '';
    const author = origin === 'user' ? '律师在窗口中所作的修改' : '另存的一版';
    return `${author}尚未写入此文件（versionId ${id}）${words.length > 0 ? '：' : ''}${words.join('；')}${more}。`;
  });
  if (sentences.length === 0) return undefined;
  return `${sentences.join('')}不能把文件说成已经改好：告诉律师打开文件，按“写入当前版本”（Apply to the current version）。`;
}

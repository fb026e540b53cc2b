import { randomUUID } from 'node:crypto';
import { join, posix } from 'node:path';
import {
  type Anchor,
  type CaseFile,
  type EditFileResult,
  type FileVersion,
  isForOthers,
  type OpenFileRef,
} from '../../../common/case.ts';
import { knownFormat } from '../../../common/file-formats.ts';
import { findPassage } from '../../../common/find-passage.ts';
import { citedIn, withoutCitations } from '../../../common/cited-sentences.ts';
import { resultBehind, sentencesAfter, startOfQuotations } from '../../../common/paper-sources.ts';
import { rowOf, rowText } from '../../../common/table-rows.ts';
import { resolveExistingWorkspacePath } from '../../../base/workspace-paths.ts';
import { limitTime } from '../../../runtime-driver/src/limit-time.ts';
import { documentJobs } from '../documents/document-jobs.ts';
import type { LeftOut } from '../documents/patch-docx.ts';
import { changeEach, type TextChange } from '../documents/text-change.ts';
import { decodeText } from '../documents/utf8-text.ts';
import { isChinese } from '../documents/result-words.ts';
import { exists, safeName } from '../record/file-identity.ts';
import { requireText } from '../record/required.ts';
import { availablePath, folderProblem } from './available-path.ts';
import { locate, type LocatedFile, readBytes } from './file-references.ts';
import type { FilesContext } from './files-context.ts';
import { folderOfRole, workingCopyOf } from './own-papers.ts';
import { saveVersion } from './register-version.ts';
import { scanAnyway } from './scan-folder.ts';

export interface FileChange {
  quote: string;
  /** What it cites is kept beside the text. */
  replacement: string;
  /** The id of the passage that the quotation stands in, where its words stand in others, too. */
  passage?: string;
}

/**
 * Replaces exactly quoted words, all of them in one new version. Materials are evidence and stay as they came: an edited
 * one becomes a document of its own. Nobody else's change of a working file is written over; the edit is then kept beside it.
 */
export async function editFile(
  files: FilesContext,
  id: string,
  ref: OpenFileRef,
  changes: readonly FileChange[],
  cancelled: () => boolean,
): Promise<EditFileResult> {
  if (!ref.versionId) throw new Error('修改必须指定材料版本');
  const located = await readBytes(files, id, ref);
  for (const { quote, replacement } of changes) {
    requireText(quote, '选中文字', 20_000);
    if (typeof replacement !== 'string' || replacement.length > 50_000) throw new Error('替换内容过长');
  }
  // The lawyer edits in the window, the agent with its tool.
  const origin = files.store.actor?.kind === 'human' ? 'user' : 'agent';
  const { printed, leftOut, basis } = await printedChanges(located, changes, origin);
  const bytes = await replaceQuotes(located.document.format, located.bytes, printed, leftOut);
  if (cancelled()) throw new Error('任务已取消，未写入文件');

  const save = async (file: CaseFile, madeFrom?: string): Promise<EditFileResult> => {
    const options = { cancelled, ...(madeFrom !== undefined && { madeFrom }), ...basis };
    const { isWritten: _, ...result } = await saveVersion(files, id, file, bytes, origin, options);
    return result;
  };
  const place = workingPlace(located);
  if (!place) return save(await workingDraft(files, located));
  if (await exists(join(place.root, place.path))) return save(located.file, located.version.id);
  // Somebody may have renamed it since the folder was looked through.
  await scanAnyway(files, id);
  const { file, matter } = await locate(files, id, ref);
  // While the whole folder is away, the new version waits for it.
  if ((await folderProblem(matter)) === undefined) await resolveExistingWorkspacePath(place.root, file.relativePath!);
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
  // An English letter goes to people who can't read a Chinese name.
  const texts = [name, ...document.anchors.map(({ text }) => text)];
  const draftName = workingCopyOf(name, texts.some(isChinese) ? 'zh' : 'en');
  const { relativePath } = await availablePath(files.store, matter, `${folderOfRole.document}/${draftName}`);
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

/**
 * The changes as they are made in the text, and what the new version rests on. An id never stands in the text: a workpaper
 * has a number in its place where it prints one, and a paper for others nothing.
 */
async function printedChanges(
  located: LocatedFile,
  changes: readonly FileChange[],
  origin: 'user' | 'agent',
): Promise<{
  printed: TextChange[];
  leftOut: LeftOut | undefined;
  basis: Pick<FileVersion, 'sources' | 'sentences'>;
}> {
  const { sentencesOf } = await import('../../../common/paper-sentences.ts');
  const { matter, file, version, document } = located;
  const { anchors } = document;
  const list = startOfQuotations(anchors);
  const result = resultBehind(matter, file, version);
  const numbers = list < 0 ? [] : citedIn(result?.body ?? '');
  const leftOut = list >= 0 && result && isForOthers(result) ? quotationsOf(located, list, numbers) : undefined;
  const print = (text: string) =>
    withoutCitations(
      numbers.reduce((whole, source, index) => whole.replaceAll(`[[${source}]]`, `[${index + 1}]`), text),
    );
  const texts = anchors.map(({ text }) => text);
  /** Agents don't see the quotations at a workpaper's end, where the same words may stand again. */
  const ownText = (quote: string) => {
    const own = origin === 'agent' && list >= 0 ? texts.slice(0, list) : [];
    const isThere = own.some((text) => text.includes(quote) || text.includes(print(quote)));
    return isThere ? own.map((_, index) => index + 1) : undefined;
  };
  const before = sentencesOf(matter, file, version);
  let sentences = before;
  // Agents write Markdown, of which a Word file shows the signs.
  const isForWord = origin === 'agent' && knownFormat(document.format)?.shownAs === 'word';
  const meant = origin === 'agent' ? changes.flatMap((change) => changesOfCells(anchors, change)) : changes;
  const printed = meant.map(({ quote, replacement: written, passage: id, isCell }: CellChange): TextChange => {
    const replacement = isForWord && !quote.includes('**') ? written.replace(boldWords, '$1') : written;
    const named = id === undefined ? undefined : anchors.findIndex((anchor) => anchor.id === id);
    if (named === -1) throw new Error('要修改的段落不属于这个版本，请重新读取');
    // An agent reads a row of a table as one passage, and somebody in the window marks words in one of its cells.
    const isRow = origin === 'agent' && !isCell;
    const row =
      named === undefined
        ? ownText(quote)
        : (isRow ? rowOf(anchors, named) : [anchors[named]!]).map(({ ordinal }) => ordinal);
    const isThere = (words: string) => (text: string, index: number) =>
      text.includes(words) && (row?.includes(index + 1) ?? true);
    const words = texts.some(isThere(quote)) ? quote : print(quote);
    const place = texts.findIndex(isThere(words));
    if (besideText.test(anchors[place]?.label ?? '')) {
      throw new Error('脚注、批注、页眉和页脚请使用 Word/WPS 修改；原文件已保留');
    }
    const passage = texts[place] ?? words;
    const isOnce = texts.filter(isThere(words)).length === 1;
    const whole = replacement === '' && isOnce ? withItsBlank(passage, words) : words;
    sentences = sentencesAfter(matter, sentences, { passage, quote: whole, replacement });
    const change = { quote: whole, replacement: print(replacement), isOnce, ...(row && { passages: row }) };
    if (place >= 0) texts[place] = passage.replace(whole, () => change.replacement);
    return change;
  });
  if (sentences === before) return { printed, leftOut, basis: version.sources ? { sources: version.sources } : {} };

  const [known, now] = [before, sentences].map((list) => new Set(list.flatMap(({ sources }) => sources)));
  // What no sentence is known to rest on stays: nobody can tell whether the paper still does.
  const kept = (version.sources ?? []).filter((source) => now!.has(source) || !known!.has(source));
  return { printed, leftOut, basis: { sources: [...new Set([...kept, ...now!])], sentences } };
}

interface CellChange extends FileChange {
  /** Its passage is a cell of a table, and not the row. */
  isCell?: boolean;
}

/** Agents read and quote a row as one line: each of its cells that differs is changed by itself. */
function changesOfCells(anchors: readonly Anchor[], change: FileChange): CellChange[] {
  const { quote, replacement, passage: id } = change;
  const [before, after] = [quote, replacement].map((text) => text.split(betweenCells)) as [string[], string[]];
  if (before.length === 1 || before.length !== after.length || anchors.some(({ text }) => text.includes(quote))) {
    return [change];
  }
  const places = id === undefined ? anchors.keys() : [anchors.findIndex((anchor) => anchor.id === id)];
  const rows = Array.from(places, (place) => rowOf(anchors, place));
  const quoted = rows.filter((row) => rowText(row).includes(quote));
  const [row] = quoted;
  if (!row || quoted.some(([first]) => first !== row[0])) return [change];
  const text = rowText(row);
  const start = text.slice(0, text.indexOf(quote)).split(betweenCells).length;
  return before.flatMap((words, index) => {
    if (words === after[index]) return [];
    const cell = row.find((one) => one.cell?.column === start + index && oneLine(one.text).includes(words));
    if (!cell || words === '')
      throw new Error('表格的空格或跨段落的一格不能这样修改，请使用 Word/WPS 修改；原文件已保留');
    return [{ quote: words, replacement: after[index]!, passage: cell.id, isCell: true }];
  });
}

const betweenCells = ' | ';
const oneLine = (text: string) => text.replace(/\s*\n\s*/g, ' ');

const boldWords = /(?<!\d)\*\*(?=\S)([^*\n]*[^*\s])\*\*/g;

/** These passages come behind those of the text, so that one of them is found only when the text doesn't say the same. */
const besideText = /^(脚注|尾注|批注|页眉|页脚) /;

/** Words that are taken out leave no blank before a full stop, nor two between others. */
function withItsBlank(passage: string, words: string): string {
  const start = passage.indexOf(words);
  const end = start + words.length;
  if (start !== passage.lastIndexOf(words)) return words;
  if (passage[start - 1] === ' ') return /^[\s.,;:!?)\]]|^$/.test(passage.slice(end)) ? ` ${words}` : words;
  return start === 0 && passage[end] === ' ' ? `${words} ` : words;
}

/**
 * Papers for others were once printed with a list of all that they quote, what the client had told among it. Their next
 * version has none. Where somebody has written below it, nothing is taken out.
 */
function quotationsOf(
  { matter, document }: LocatedFile,
  list: number,
  numbers: readonly string[],
): LeftOut | undefined {
  const quoted = numbers.map((id) => bare(findPassage(matter, id)?.anchor.text ?? '')).join('\n');
  const entries = document.anchors.slice(list);
  const isOurs = entries.slice(1).every(({ text }) => /^\[\d+\] /.test(text) || quoted.includes(bare(text)));
  return isOurs ? { passages: entries.map(({ ordinal }) => ordinal), sources: numbers.length } : undefined;
}

const bare = (text: string) => text.replace(/\s+/g, '');

async function replaceQuotes(
  format: string,
  bytes: Uint8Array,
  changes: readonly TextChange[],
  leftOut: LeftOut | undefined,
): Promise<Uint8Array> {
  switch (knownFormat(format)?.shownAs) {
    case 'word':
      return documentJobs.patchDocx(bytes, changes, leftOut);
    case 'text':
      return limitTime(() => replaceInText(bytes, changes), bytes.length);
    default:
      throw new Error('此格式不能直接修改，请根据材料起草文书');
  }
}

/** Everything but the quotations keeps its bytes, the mark at the beginning of some files among them. */
function replaceInText(bytes: Uint8Array, changes: readonly TextChange[]): Uint8Array {
  const hasMark = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf;
  const before = decodeText(bytes);
  // Windows and agents know one kind of line end.
  const lineEnd = /\r\n/.test(before) && !/(?<!\r)\n/.test(before) ? '\r\n' : '\n';
  const asInFile = (words: string) => words.replace(/\r?\n/g, lineEnd);
  const changed = changeEach(before, changes, (text, { passages, ...change }) => {
    const [quote, replacement] = [change.quote, change.replacement].map(asInFile) as [string, string];
    // Each line that isn't blank is a passage.
    const lines =
      passages && Array.from(text.matchAll(/^.*\S.*$/gm), ({ index, 0: line }) => [index, index + line.length]);
    const [from = 0] = lines?.[passages![0]! - 1] ?? [];
    const [, to = text.length] = lines?.[passages!.at(-1)! - 1] ?? [];
    const start = text.indexOf(quote, from);
    const isOnce = start >= 0 && start + quote.length <= to && !text.slice(start + 1, to).includes(quote);
    if (!isOnce) throw new Error('选中文字不唯一或已经变化，请重新选择');
    return text.slice(0, start) + replacement + text.slice(start + quote.length);
  });
  return Buffer.from((hasMark ? '\ufeff' : '') + changed);
}

import { randomUUID } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  constants,
  existsSync,
  mkdirSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { codeOf } from '../caught-errors.ts';
import { readRegularFileSync } from '../regular-file.ts';
import { documentKinds, LARGEST_TEXT } from './read.ts';
import { decodeText, encodeText } from '../text-encoding.ts';
import type { TextEncoding } from '../text-encoding.ts';
import { limitTime, TooMuchWork } from '../limit-time.ts';
import { patientlySync } from '../patiently.ts';

export interface TextFile {
  /** With "\n" as the only line end, unless the file mixes them: then as it is. */
  text: string;
  encoding: TextEncoding;
  lineEnd: '\n' | '\r\n';
  damaged?: true;
}

export const newTextFile: TextFile = { text: '', encoding: 'utf-8', lineEnd: '\n' };

export function readTextFile(path: string, shownPath: string): TextFile {
  const bytes = readRegularFileSync(path, { maxBytes: LARGEST_TEXT });
  const decoded = limitTime(() => decodeText(bytes), bytes.length);
  if (!decoded) throw new Error(`${shownPath} is no text file; it can't be changed as text.`);
  const isWindows = decoded.text.includes('\r\n') && !/(^|[^\r])\n/.test(decoded.text);
  return isWindows
    ? { ...decoded, text: decoded.text.replaceAll('\r\n', '\n'), lineEnd: '\r\n' }
    : { ...decoded, lineEnd: '\n' };
}

/**
 * Puts a complete new file in the old one's place: whoever opens it meanwhile, and a crash at any moment, finds the
 * old text or the new one. Reading and writing happen without a pause, so that two sessions can't undo each other.
 */
export function writeTextFile(path: string, file: TextFile): void {
  makeFolder(dirname(path));
  const existing = statSync(path, { throwIfNoEntry: false });
  const target = existing ? realpathSync(path) : path;
  // A protected file could be replaced all the same, and it was protected for a reason.
  if (existing) accessSync(target, constants.W_OK);
  // Without the file's own name: a long Chinese one leaves no room for anything more.
  const unfinished = join(dirname(target), `.${randomUUID()}.tmp`);
  try {
    const text = file.lineEnd === '\n' ? file.text : file.text.replaceAll('\n', '\r\n');
    writeFileSync(unfinished, encodeText(text, file.encoding), { flush: true });
    if (existing) chmodSync(unfinished, existing.mode);
    patientlySync(() => renameSync(unfinished, target));
  } catch (error) {
    patientlySync(() => rmSync(unfinished, { force: true }));
    throw error;
  }
}

/** Node says of a folder on a read-only disk that it doesn't exist. Only the first one that is missing tells why. */
function makeFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true });
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
    let missing = path;
    while (dirname(missing) !== missing && !existsSync(dirname(missing))) missing = dirname(missing);
    mkdirSync(missing);
    mkdirSync(path, { recursive: true });
  }
}

/** A text under the name of a Word file opens nowhere, and would replace a document that does. */
export function refuseDocument(path: string): void {
  const kind = documentKinds[extname(path).toLowerCase()];
  if (!kind) return;
  throw new Error(
    `${path} would be ${kind}, which can't be written as plain text. Use the case tools: save_result makes a document, ` +
      'edit_case_file changes one. If this session has no such tools, write a Markdown file and convert a copy of it with bash.',
  );
}

/** What changed, for the window. Of a text that takes too long to be compared it says nothing. */
export async function unifiedDiff(path: string, before: string | undefined, after: string): Promise<string> {
  // Loaded with the first change: no start should wait for it.
  const { formatPatch, OMIT_HEADERS, structuredPatch } = await import('diff');
  const [old, fresh, line] = changedPart(before ?? '', after);
  const length = old.length + fresh.length;
  if (length > LONGEST_COMPARED) return '';
  const compare = () => {
    const patch = structuredPatch(path, path, old, fresh, undefined, undefined, { context: CONTEXT, timeout: 300 });
    if (!patch) return wholeChange(before ?? '', after);
    for (const hunk of patch.hunks) {
      hunk.oldStart += line;
      hunk.newStart += line;
    }
    return formatPatch(patch, OMIT_HEADERS);
  };
  try {
    const hunks = limitTime(compare, length);
    // The names are written here, because the package writes Chinese ones as octal codes.
    return hunks && `--- ${before === undefined ? '/dev/null' : path}\n+++ ${path}\n${hunks}`;
  } catch (error) {
    if (error instanceof TooMuchWork) return '';
    throw error;
  }
}

/** More nobody reads, and it would be kept with the conversation. */
const LONGEST_COMPARED = 5_000_000;
/** How many lines around a change are shown. */
const CONTEXT = 3;
/** What is alike may belong to a change all the same, where lines repeat. */
const COMPARED = 20;

/** Both texts without the lines that they begin and end with alike, and how many are left out before them. */
function changedPart(before: string, after: string): [before: string, after: string, line: number] {
  const least = Math.min(before.length, after.length);
  let start = 0;
  while (start < least && before.charCodeAt(start) === after.charCodeAt(start)) start++;
  for (let line = 0; line < COMPARED && start > 0; line++) start = before.lastIndexOf('\n', start - 2) + 1;
  let end = 0;
  while (end < least - start && before.charCodeAt(before.length - 1 - end) === after.charCodeAt(after.length - 1 - end))
    end++;
  for (let line = 0; line < COMPARED && end > 0; line++) {
    const next = before.indexOf('\n', before.length - end);
    end = next < 0 ? 0 : before.length - next - 1;
  }
  let line = 0;
  for (let at = before.indexOf('\n'); at >= 0 && at < start; at = before.indexOf('\n', at + 1)) line++;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end), line];
}

/** For two long texts with little in common: working out the smallest change would take minutes. */
function wholeChange(before: string, after: string): string {
  const removed = before.split('\n');
  const added = after.split('\n');
  const lines = [...removed.map((line) => `-${line}`), ...added.map((line) => `+${line}`)];
  return [`@@ -1,${removed.length} +1,${added.length} @@`, ...lines, ''].join('\n');
}

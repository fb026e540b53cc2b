import { spawn } from 'node:child_process';
import { readdir, readFile, readlink, stat } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { toText } from '../text-encoding.ts';
import { mailText } from './mail-text.ts';
import { isInside } from '../regular-file.ts';
import { answer, fileProblem, isSameFile, placeInProject } from './tool.ts';
import type { NativeContext, NativeTool } from './tool.ts';

const MATCH_LIMIT = 200;
const FILE_LIMIT = 500;
/** Of a long line, so much is shown around the match. */
const SHOWN_BEFORE = 120;
const SHOWN_AFTER = 280;
/** Hidden and ignored files may be evidence too; only git's own store never is. */
const ALL_FILES = ['--no-config', '--no-ignore', '--hidden', '-g', '!.git'];

export const grepTool: NativeTool = {
  name: 'grep',
  label: 'Search text',
  readOnly: true,
  description:
    'Search the text files and mails (.eml) of a folder for a regular expression. Gives "file:line: text". Small and capital letters count as the same. Chinese text is found in UTF-8 and GB18030 files. ' +
    'PDF, Word and Excel files, pictures and what is attached to mails are not searched: what they say is found with the case tools, or by reading them.',
  parameters: {
    type: 'object',
    properties: {
      pattern: { type: 'string', minLength: 1, description: 'Regular expression to look for.' },
      path: { type: 'string', description: 'Folder or file to search; the project folder when absent.' },
      glob: { type: 'string', description: 'Only files whose name fits, for example "*.txt".' },
      literal: { type: 'boolean', description: 'Take the pattern as plain text.' },
      match_case: { type: 'boolean', description: 'Tell small from capital letters.' },
      context: { type: 'integer', minimum: 0, maximum: 20, description: 'Lines to show around each match.' },
    },
    required: ['pattern'],
  },
  async execute(_id, params, signal, _onUpdate, context) {
    const input = params as {
      pattern: string;
      path?: string;
      glob?: string;
      literal?: boolean;
      match_case?: boolean;
      context?: number;
    };
    const folder = await existingPlace(context.cwd, input.path);
    const { context: around = 0 } = input;
    const files = [...ALL_FILES, ...(input.glob ? ['--glob-case-insensitive', '-g', input.glob] : [])];
    const options = [
      ...['-nH', '--null', '--no-heading', '--color=never', '--column'],
      ...(input.literal ? ['-F'] : []),
      ...(input.match_case ? [] : ['-i']),
      ...(around ? ['-C', String(around)] : []),
    ];
    const search = (encoding: string[]) =>
      isMail(folder)
        ? nothing
        : runRipgrep([...files, '-g', '!*.[eE][mM][lL]', ...options, ...encoding, '--', input.pattern, folder], signal);
    // The program looks for the pattern's bytes: Chinese text in an old encoding is found only when told which.
    const chinese = /[^\0-\x7f]/.test(input.pattern);
    const [first, second, inMails] = await Promise.all([
      search([]),
      chinese ? search(['-E', 'gb18030']) : undefined,
      searchMails(mailsIn(folder, files, signal), around, [...options, '--', input.pattern], signal),
    ]);
    const lines = new Map<string, string>();
    for (const line of [...first.lines, ...(second?.lines ?? []), ...inMails.lines]) {
      const match = readMatch(line, context);
      if (match && !lines.has(match.place)) lines.set(match.place, match.text);
    }
    if (lines.size === 0) {
      const mistake = /regex parse error.*error: (.+)$/.exec(first.problem ?? '')?.[1];
      if (mistake)
        throw new Error(`The pattern is no valid expression: ${mistake}. To find it as it stands, set "literal".`);
      if (first.problem) throw new Error(`The search failed: ${first.problem}`);
      return answer(
        `Nothing found for ${input.pattern} in the text files and mails (.eml). Other mails (.msg), PDF, Word and Excel files, pictures and what is attached to mails were not searched.`,
      );
    }
    const cut =
      first.cut || second?.cut || inMails.cut
        ? `\n\n[Only the first ${MATCH_LIMIT} matches. Narrow the pattern, the path or the glob to see others.]`
        : '';
    return answer([...lines].map(([place, text]) => `${place} ${text}`).join('\n') + cut);
  },
};

const nothing: SearchOutput = { lines: [], cut: false };

const isMail = (path: string) => /\.eml$/i.test(path);

async function mailsIn(place: string, files: readonly string[], signal: AbortSignal): Promise<string[]> {
  const { lines } = await runRipgrep(['--files', ...files, '--', place], signal, { limit: 100_000 });
  return lines.map(String).filter(isMail).toSorted(byName);
}

/**
 * Most mails are coded, and none of their words stands in the file. They are searched as `read` gives them, one behind the
 * other, with room between them for the lines around a match.
 */
async function searchMails(
  listed: Promise<readonly string[]>,
  around: number,
  options: readonly string[],
  signal: AbortSignal,
): Promise<SearchOutput> {
  const paths = await listed;
  if (paths.length === 0) return nothing;
  const lines: string[] = [];
  const mails: { path: string; start: number; end: number }[] = [];
  for (const path of paths) {
    signal.throwIfAborted();
    // One that is gone or closed by now is like one that nobody has listed.
    const bytes = await readFile(path).catch(() => undefined);
    if (!bytes) continue;
    const start = lines.length;
    for (const line of mailText(bytes).split('\n')) lines.push(line);
    mails.push({ path, start, end: lines.length });
    for (let gap = 0; gap < around; gap++) lines.push('');
  }
  const found = await runRipgrep(['-a', ...options, '-'], signal, { input: lines.join('\n') });
  const named = found.lines.flatMap((line) => {
    const [, digits, rest] = /\0(\d+)(.*)/s.exec(line.toString('latin1')) ?? [];
    const mail = mails.findLast(({ start }) => start < Number(digits));
    if (!mail || Number(digits) > mail.end) return [];
    const place = Buffer.from(`${mail.path}\0${Number(digits) - mail.start}`);
    return Buffer.concat([place, Buffer.from(rest!, 'latin1')]);
  });
  return { ...found, lines: named };
}

async function existingPlace(cwd: string, path = '.'): Promise<string> {
  const place = await placeInProject(cwd, path);
  const stats = await stat(place).catch((error: unknown) => {
    throw fileProblem(error, path);
  });
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
  return place;
}

function readMatch(line: Buffer, { cwd, keyFile }: NativeContext): { place: string; text: string } | undefined {
  const end = line.indexOf(0);
  if (end < 0) return undefined;
  const path = line.toString('utf8', 0, end);
  if (isSameFile(path, keyFile)) return undefined;
  const file = shownPath(cwd, path);
  const rest = line.subarray(end + 1);
  const head = /^(\d+)([:-])(?:(\d+):)?/.exec(rest.toString('latin1', 0, 40));
  if (!head) return undefined;
  const body = rest.subarray(head[0].length);
  const text = toText(body).trimEnd();
  const at = head[3] ? toText(body.subarray(0, Number(head[3]) - 1)).length : 0;
  const from = Math.max(0, at - SHOWN_BEFORE);
  const to = at + SHOWN_AFTER;
  const shown = `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
  return { place: `${file}:${head[1]}${head[2]}`, text: shown };
}

export const findTool: NativeTool = {
  name: 'find',
  label: 'Find files',
  readOnly: true,
  description:
    'Find files by name in a folder and all folders below it, for example "*.pdf", "**/evidence/*.txt", or a part of a name. ' +
    'Small and capital letters count as the same. Links to other folders are not followed: give such a folder as "path".',
  parameters: {
    type: 'object',
    properties: {
      pattern: { type: 'string', minLength: 1, description: 'Pattern, or part of the name of a file or folder.' },
      path: { type: 'string', description: 'Folder to search; the project folder when absent.' },
    },
    required: ['pattern'],
  },
  async execute(_id, params, signal, _onUpdate, context) {
    const { pattern: given, path } = params as { pattern: string; path?: string };
    const pattern = given.replace(/^\.\//, '').replace(/(?<=.)\/$/, '');
    const folder = await existingPlace(context.cwd, path);
    const { lines, problem } = await runRipgrep(
      ['--files', ...ALL_FILES, '--glob-case-insensitive', ...globsOf(pattern).flatMap((glob) => ['-g', glob])],
      signal,
      { cwd: folder, limit: 100_000 },
    );
    const files = lines.map((line) => line.toString('utf8')).toSorted(byName);
    if (files.length === 0) return answer(problem ? `The search failed: ${problem}` : `No file fits ${pattern}.`);
    const part = pattern.toLowerCase();
    const isNamed = (file: string) => isGlob(pattern) || basename(file).toLowerCase().includes(part);
    const named = files.filter(isNamed);
    const others = files.filter((file) => !isNamed(file));
    const shown = [...named, ...others].slice(0, FILE_LIMIT).map((file) => shownPath(context.cwd, join(folder, file)));
    if (others.length > 0 && named.length < FILE_LIMIT) shown.splice(named.length, 0, '[In folders of that name:]');
    const rest = files.length - FILE_LIMIT;
    return answer(shown.join('\n') + (rest > 0 ? `\n\n[${rest} more files. Narrow the pattern or the path.]` : ''));
  },
};

/** Court files are called things like "[2023] 123.pdf": brackets mean themselves, too. */
function globsOf(pattern: string): string[] {
  const literal = pattern.replace(/[*?[{}]/g, '[$&]');
  return [...(isGlob(pattern) ? [pattern] : []), `**/*${literal}*`, `**/*${literal}*/**`];
}

function isGlob(pattern: string): boolean {
  return /[*?]|\[.+\]|\{.+\}/.test(pattern);
}

export const lsTool: NativeTool = {
  name: 'ls',
  label: 'List folder',
  readOnly: true,
  description: 'List what a folder holds, with sizes. Folders end with "/".',
  parameters: {
    type: 'object',
    properties: { path: { type: 'string', description: 'Folder to list; the project folder when absent.' } },
  },
  async execute(_id, params, _signal, _onUpdate, context) {
    const { path = '.' } = params as { path?: string };
    const folder = await placeInProject(context.cwd, path);
    const entries = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
      throw fileProblem(error, path);
    });
    if (entries.length === 0) return answer('[The folder is empty.]');
    const sorted = entries.toSorted(
      (one, other) => Number(other.isDirectory()) - Number(one.isDirectory()) || byName(one.name, other.name),
    );
    const lines = await Promise.all(
      sorted.slice(0, FILE_LIMIT).map(async (entry) => {
        if (entry.isDirectory()) return `${entry.name}/`;
        const file = join(folder, entry.name);
        const link = entry.isSymbolicLink() ? ` -> ${await readlink(file).catch(() => '?')}` : '';
        const stats = await stat(file).catch(() => undefined);
        if (stats?.isDirectory()) return `${entry.name}/${link}`;
        return `${entry.name}${link}  (${stats ? shownSize(stats.size) : 'not readable'})`;
      }),
    );
    const rest = entries.length - FILE_LIMIT;
    return answer(lines.join('\n') + (rest > 0 ? `\n\n[${rest} more entries. Use find with a pattern.]` : ''));
  },
};

/** "Exhibit 2" before "Exhibit 10". */
const byName = new Intl.Collator(undefined, { numeric: true }).compare;

function shownPath(cwd: string, path: string): string {
  // As the case names its files, on Windows too.
  return isInside(cwd, path) ? relative(cwd, path).replaceAll(sep, '/') : path;
}

function shownSize(bytes: number): string {
  return bytes < 1000
    ? `${bytes} bytes`
    : bytes < 1_000_000
      ? `${Math.round(bytes / 1000)} KB`
      : `${(bytes / 1_000_000).toFixed(1)} MB`;
}

interface SearchOutput {
  lines: Buffer[];
  cut: boolean;
  problem?: string;
}

async function runRipgrep(
  options: readonly string[],
  signal: AbortSignal,
  { cwd, limit = MATCH_LIMIT, input }: { cwd?: string; limit?: number; input?: string } = {},
): Promise<SearchOutput> {
  const { rgPath } = await import('@vscode/ripgrep');
  return new Promise((resolve, reject) => {
    const program = spawn(rgPath, options, {
      signal,
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe'],
      ...(cwd ? { cwd } : {}),
    });
    // It may have seen enough before the end.
    program.stdin.on('error', () => undefined).end(input);
    const lines: Buffer[] = [];
    let open: Buffer[] = [];
    let problem = '';
    let cut = false;
    program.stderr.on('data', (part: Buffer) => (problem += problem.length < 2000 ? part.toString('utf8') : ''));
    program.stdout.on('data', (part: Buffer) => {
      let from = 0;
      for (let to = part.indexOf(10); to >= 0 && !cut; to = part.indexOf(10, from)) {
        lines.push(Buffer.concat([...open, part.subarray(from, to)]));
        open = [];
        from = to + 1;
        cut = lines.length >= limit;
      }
      if (cut) program.kill();
      else if (from < part.length) open.push(part.subarray(from));
    });
    program.once('error', reject);
    program.once('close', () => {
      // The program names unreadable files among its results; they matter only when there is nothing else.
      const complaint = problem.trim().split('\n').slice(0, 5).join(' ');
      resolve({ lines, cut, ...(complaint && lines.length === 0 ? { problem: complaint } : {}) });
    });
  });
}

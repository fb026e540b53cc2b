/*
 * Gives the model three read-only ways to look at files: searching their text, finding them by
 * name and listing one folder. Each call first settles its path with placeInProject, which refuses
 * a place inside the project that a link leads out of. Searching and finding then run ripgrep and
 * sort or merge what it returns, while listing reads the folder directly. Mails take a path of
 * their own in the text search, because their words may be coded in the file. Results are capped,
 * and a note at the end tells what was cut, so that the model can narrow its request.
 */
import { readdir, readlink, stat } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { isInside } from '../regular-file.ts';
import type { FoundInMails } from './search-mails.ts';
import { LINE_OPTIONS, MATCH_LIMIT, readLine, runRipgrep } from './ripgrep.ts';
import { answer, fileProblem, isSameFile, placeInProject } from './tool.ts';
import type { NativeTool } from './tool.ts';

/**
 * The most files or entries that find and ls show. Both count everything they got before cutting,
 * so they can tell how many are left.
 */
const FILE_LIMIT = 500;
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
    // Checked before ripgrep starts, so that a wrong path gives a plain message instead of
    // "Nothing found".
    const folder = await existingPlace(context.cwd, input.path);
    const { context: around = 0 } = input;
    const files = [...ALL_FILES, ...(input.glob ? ['--glob-case-insensitive', '-g', input.glob] : [])];
    const options = [
      ...LINE_OPTIONS,
      ...(input.literal ? ['-F'] : []),
      ...(input.match_case ? [] : ['-i']),
      ...(around ? ['-C', String(around)] : []),
    ];
    const search = async (encoding: string[]) => {
      // The glob that shuts out mails comes after the caller's own, because in ripgrep the last
      // fitting glob decides: with "*.eml" as glob, mails still stay out of this pass. The "--"
      // keeps a pattern that begins with a dash from being taken as an option.
      const inTexts = [...files, '-g', '!*.[eE][mM][lL]', ...options, ...encoding, '--', input.pattern, folder];
      // Ripgrep searches a file that is named outright whatever the globs say, so a single mail
      // has to be kept from it here.
      return isMail(folder) ? nothing : runRipgrep(inTexts, signal, { read: readLine });
    };
    // Mails are listed under the same globs and then searched by the reading work, with the same
    // options and pattern as the texts.
    const searchMails = async () => {
      const paths = await mailsIn(folder, files, signal);
      if (paths.length === 0) return nothing;
      return context.reading.searchMails({ paths, around, options: [...options, '--', input.pattern] }, signal);
    };
    // The program looks for the pattern's bytes: Chinese text in an old encoding is found only when told which.
    const chinese = /[^\0-\x7f]/.test(input.pattern);
    // Started together and awaited as one: if several fail, as after an abort, the caller gets a
    // single error and no rejection is left unhandled.
    const [first, second, inMails] = await Promise.all([
      search([]),
      chinese ? search(['-E', 'gb18030']) : undefined,
      searchMails(),
    ]);
    // Keyed by place, so a line that both encoding passes find is shown once, with the text of the
    // first pass. A Map keeps the order of insertion, which puts texts before mails.
    const lines = new Map<string, string>();
    for (const { path, number, sign, text } of [...first.items, ...(second?.items ?? []), ...inMails.items]) {
      const place = `${shownPath(context.cwd, path)}:${number}${sign}`;
      // Compared by device and inode, so the key file is dropped under the name of a link, too.
      if (!lines.has(place) && !isSameFile(path, context.keyFile)) lines.set(place, text);
    }
    const left = leftOut(context.cwd, inMails.unread);
    if (lines.size === 0) {
      // A problem counts only when no line was found; otherwise the matches are given. For the
      // pattern "(" the part taken out is "unclosed group".
      const mistake = /regex parse error.*error: (.+)$/.exec(first.problem ?? '')?.[1];
      if (mistake)
        throw new Error(`The pattern is no valid expression: ${mistake}. To find it as it stands, set "literal".`);
      if (first.problem) throw new Error(`The search failed: ${first.problem}`);
      return answer(
        `Nothing found for ${input.pattern} in the text files and mails (.eml). Other mails (.msg), PDF, Word and Excel files, pictures and what is attached to mails were not searched.${left}`,
      );
    }
    const cut =
      first.cut || second?.cut || inMails.cut
        ? `\n\n[Only the first ${MATCH_LIMIT} matches. Narrow the pattern, the path or the glob to see others.]`
        : '';
    return answer([...lines].map(([place, text]) => `${place} ${text}`).join('\n') + cut + left);
  },
};

/**
 * One object shared by the searches that have nothing to do, so its arrays must not be changed.
 */
const nothing: FoundInMails = { items: [], cut: false, unread: [] };

const NAMED = 10;

/**
 * Tells which mails went unsearched, also when nothing was found. With 12 of them it names 10 and
 * adds "and 2 more".
 */
function leftOut(cwd: string, mails: readonly string[]): string {
  if (mails.length === 0) return '';
  const names = mails.slice(0, NAMED).map((path) => shownPath(cwd, path));
  const more = mails.length > NAMED ? ` and ${mails.length - NAMED} more` : '';
  return `\n\n[These mails take too much time or memory to be searched, and were left out: ${names.join(', ')}${more}. Tell the lawyer.]`;
}

/**
 * Must agree with the glob that keeps mails out of the text pass: a name that only one of them
 * knows would be searched twice or not at all.
 */
const isMail = (path: string) => /\.eml$/i.test(path);

/**
 * Lets ripgrep list the files, so that globs mean the same here as for texts, and keeps the mails
 * among them. Sorted, because ripgrep's parallel walk gives no fixed order.
 */
async function mailsIn(place: string, files: readonly string[], signal: AbortSignal): Promise<string[]> {
  const read = (line: Buffer) => (isMail(String(line)) ? String(line) : undefined);
  const { items } = await runRipgrep(['--files', ...files, '--', place], signal, { read, limit: 100_000 });
  return items.toSorted(byName);
}

async function existingPlace(cwd: string, path = '.'): Promise<string> {
  const place = await placeInProject(cwd, path);
  const stats = await stat(place).catch((error: unknown) => {
    throw fileProblem(error, path);
  });
  // Sockets, pipes and devices are refused: reading one could wait without end.
  if (!stats.isFile() && !stats.isDirectory()) throw new Error(`${path} is no ordinary file.`);
  return place;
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
    // "./evidence/" becomes "evidence", which fits the paths that ripgrep compares. The lookbehind
    // leaves a lone "/" as it is.
    const pattern = given.replace(/^\.\//, '').replace(/(?<=.)\/$/, '');
    const folder = await existingPlace(context.cwd, path);
    // Run inside the folder, so that a pattern with a slash counts from there. The paths come back
    // relative to it and are joined to it again below.
    const { items, problem } = await runRipgrep(
      ['--files', ...ALL_FILES, '--glob-case-insensitive', ...globsOf(pattern).flatMap((glob) => ['-g', glob])],
      signal,
      { cwd: folder, limit: 100_000, read: String },
    );
    const files = items.toSorted(byName);
    if (files.length === 0) return answer(problem ? `The search failed: ${problem}` : `No file fits ${pattern}.`);
    const part = pattern.toLowerCase();
    // The globs also bring files whose folder has the name. For a plain pattern those are told
    // apart by their own name; for a wildcard pattern everything counts as named.
    const isNamed = (file: string) => isGlob(pattern) || basename(file).toLowerCase().includes(part);
    const named = files.filter(isNamed);
    const others = files.filter((file) => !isNamed(file));
    // Files that have the name themselves come first, so the limit cuts those found by their
    // folder before them.
    const shown = [...named, ...others].slice(0, FILE_LIMIT).map((file) => shownPath(context.cwd, join(folder, file)));
    // With 2 named files the heading goes in at index 2. If named files fill the limit, no others
    // are shown and it would head nothing.
    if (others.length > 0 && named.length < FILE_LIMIT) shown.splice(named.length, 0, '[In folders of that name:]');
    const rest = files.length - FILE_LIMIT;
    return answer(shown.join('\n') + (rest > 0 ? `\n\n[${rest} more files. Narrow the pattern or the path.]` : ''));
  },
};

/** Court files are called things like "[2023] 123.pdf": brackets mean themselves, too. */
function globsOf(pattern: string): string[] {
  // Puts each wildcard sign into a class of its own: "[2023]" becomes "[[]2023]", where the "]"
  // left over stands for itself.
  const literal = pattern.replace(/[*?[{}]/g, '[$&]');
  return [...(isGlob(pattern) ? [pattern] : []), `**/*${literal}*`, `**/*${literal}*/**`];
}

/**
 * Brackets count only as a pair with something between them: "[2023]" is a glob, "[2023" is not.
 */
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
    // Folders first, then by name. A link to a folder sorts among the files, because the entry
    // describes the link and not its target.
    const sorted = entries.toSorted(
      (one, other) => Number(other.isDirectory()) - Number(one.isDirectory()) || byName(one.name, other.name),
    );
    // Cut before the sizes are asked for, so a huge folder costs at most 500 lookups. Promise.all
    // keeps the sorted order.
    const lines = await Promise.all(
      sorted.slice(0, FILE_LIMIT).map(async (entry) => {
        if (entry.isDirectory()) return `${entry.name}/`;
        const file = join(folder, entry.name);
        const link = entry.isSymbolicLink() ? ` -> ${await readlink(file).catch(() => '?')}` : '';
        // Follows links, so a link shows the size or the "/" of its target. One that leads nowhere
        // is listed as not readable.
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

/**
 * Counts in thousands, not in 1024s: 999 gives "999 bytes", 1500 gives "2 KB" and 2340000 gives
 * "2.3 MB".
 */
function shownSize(bytes: number): string {
  return bytes < 1000
    ? `${bytes} bytes`
    : bytes < 1_000_000
      ? `${Math.round(bytes / 1000)} KB`
      : `${(bytes / 1_000_000).toFixed(1)} MB`;
}

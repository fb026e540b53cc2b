import { codeOf } from '../caught-errors.ts';
import { readRegularFile } from '../regular-file.ts';
import { mailText } from './mail-text.ts';
import { type FoundLine, MATCH_LIMIT, readLine, runRipgrep, type SearchOutput } from './ripgrep.ts';

export interface MailSearch {
  paths: readonly string[];
  /** How many lines around each match are wanted. */
  around: number;
  options: readonly string[];
}

export interface FoundInMails extends SearchOutput<FoundLine> {
  /** Mails that were left out. */
  unread: readonly string[];
}

const LARGEST_MAIL = 100_000_000;

/** More than the text of most archives, and no trouble for the memory. */
const CHARACTERS_AT_ONCE = 20_000_000;

/**
 * Most mails are coded, and none of their words stands in the file. They are searched as `read` gives them, many at once,
 * with room between them for the lines around a match. `tell` is told each mail before it is read.
 */
export async function searchMails(
  { paths, around, options }: MailSearch,
  tell: (path: string) => void = () => undefined,
  signal?: AbortSignal,
): Promise<FoundInMails> {
  const unread: string[] = [];
  const items: FoundLine[] = [];
  let texts: { path: string; lines: string[] }[] = [];
  let characters = 0;
  for (const [index, path] of paths.entries()) {
    signal?.throwIfAborted();
    tell(path);
    const bytes = await readRegularFile(path, { maxBytes: LARGEST_MAIL }).catch((error: unknown) => {
      // One that is gone or closed by now is like one that nobody has listed.
      if (codeOf(error) === undefined) unread.push(path);
    });
    if (bytes) {
      const text = mailText(bytes);
      characters += text.length;
      texts.push({ path, lines: [...text.split('\n'), ...Array<string>(around).fill('')] });
    }
    if (characters < CHARACTERS_AT_ONCE && index < paths.length - 1) continue;
    const found = await searchLines(texts, around, options, signal);
    items.push(...found.items);
    if (found.cut || found.problem !== undefined || items.length >= MATCH_LIMIT) return { ...found, items, unread };
    texts = [];
    characters = 0;
  }
  return { items, cut: false, unread };
}

async function searchLines(
  texts: readonly { path: string; lines: readonly string[] }[],
  around: number,
  options: readonly string[],
  signal: AbortSignal | undefined,
): Promise<SearchOutput<FoundLine>> {
  let end = 0;
  const mails = texts.map(({ path, lines }) => {
    const start = end;
    end += lines.length;
    return { path, start, end: end - around };
  });
  return runRipgrep(['-a', ...options, '-'], signal, {
    input: texts.flatMap(({ lines }) => lines).join('\n'),
    read(line) {
      const found = readLine(line);
      const mail = found && mails.findLast(({ start }) => start < found.number);
      return mail && found.number <= mail.end
        ? { ...found, path: mail.path, number: found.number - mail.start }
        : undefined;
    },
  });
}

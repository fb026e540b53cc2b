import { spawn } from 'node:child_process';
import { toText } from '../text-encoding.ts';

export interface SearchOutput<Item> {
  items: Item[];
  /** There would be more. */
  cut: boolean;
  problem?: string;
}

/** One line that was found, or that stands around one. */
export interface FoundLine {
  path: string;
  /** Its number, and the sign by which matches are told from what stands around them. */
  number: number;
  sign: string;
  text: string;
}

export const MATCH_LIMIT = 200;
/** Of a long line, so much is shown around the match. */
const SHOWN_BEFORE = 120;
const SHOWN_AFTER = 280;

/** For lines that `readLine` can read. Of one that is a whole book only the beginning comes. */
export const LINE_OPTIONS = [
  ...['-nH', '--null', '--no-heading', '--color=never', '--column'],
  ...['--max-columns=1000000', '--max-columns-preview'],
];

export function readLine(line: Buffer): FoundLine | undefined {
  const end = line.indexOf(0);
  if (end < 0) return undefined;
  const rest = line.subarray(end + 1);
  const [head, number, sign, column] = /^(\d+)([:-])(?:(\d+):)?/.exec(rest.toString('latin1', 0, 40)) ?? [];
  if (head === undefined) return undefined;
  const body = rest.subarray(head.length);
  const text = toText(body).trimEnd();
  const at = column ? toText(body.subarray(0, Number(column) - 1)).length : 0;
  const from = Math.max(0, at - SHOWN_BEFORE);
  const to = at + SHOWN_AFTER;
  const shown = `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
  return { path: line.toString('utf8', 0, end), number: Number(number), sign: sign!, text: shown };
}

interface Search<Item> {
  /** What is kept of a line. */
  read: (line: Buffer) => Item | undefined;
  cwd?: string;
  limit?: number;
  input?: string;
}

export async function runRipgrep<Item>(
  options: readonly string[],
  signal: AbortSignal | undefined,
  { read, cwd, limit = MATCH_LIMIT, input }: Search<Item>,
): Promise<SearchOutput<Item>> {
  const { rgPath } = await import('@vscode/ripgrep');
  return new Promise((resolve, reject) => {
    const program = spawn(rgPath, options, {
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'pipe'],
      ...(signal ? { signal } : {}),
      ...(cwd ? { cwd } : {}),
    });
    // It may have seen enough before the end.
    program.stdin.on('error', () => undefined).end(input);
    const items: Item[] = [];
    let lines = 0;
    let open: Buffer[] = [];
    let problem = '';
    let cut = false;
    program.stderr.on('data', (part: Buffer) => (problem += problem.length < 2000 ? part.toString('utf8') : ''));
    program.stdout.on('data', (part: Buffer) => {
      let from = 0;
      for (let to = part.indexOf(10); to >= 0 && !cut; to = part.indexOf(10, from)) {
        const item = read(Buffer.concat([...open, part.subarray(from, to)]));
        if (item !== undefined) items.push(item);
        open = [];
        from = to + 1;
        cut = ++lines >= limit;
      }
      if (cut) program.kill();
      else if (from < part.length) open.push(part.subarray(from));
    });
    program.once('error', reject);
    program.once('close', () => {
      // The program names unreadable files among its results; they matter only when there is nothing else.
      const complaint = problem.trim().split('\n').slice(0, 5).join(' ');
      resolve({ items, cut, ...(complaint && lines === 0 ? { problem: complaint } : {}) });
    });
  });
}

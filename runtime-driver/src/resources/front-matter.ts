import { limitTime, TooMuchWork } from '../limit-time.ts';

export interface FrontMatter {
  /** Keys in lower case, values as text. */
  fields: Readonly<Record<string, string>>;
  body: string;
}

/** Nothing when that takes too long: a single bad text leaves the others as they are. */
export function readInTime(text: string): FrontMatter | undefined {
  try {
    return limitTime(() => readFrontMatter(text));
  } catch (error) {
    if (error instanceof TooMuchWork) return undefined;
    throw error;
  }
}

/** The lines between "---" at the head of a text, as people write them: plain, quoted, or folded over several lines. */
export function readFrontMatter(text: string): FrontMatter {
  const match = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/.exec(text);
  if (!match) return { fields: {}, body: text };
  const fields: Record<string, string> = {};
  const lines = (match[1] ?? '').split(/\r?\n/);
  for (let at = 0; at < lines.length; at++) {
    const [, key, rest = ''] = /^([\w-]+):[ \t]*(.*)$/.exec(lines[at] ?? '') ?? [];
    if (!key) continue;
    const more: string[] = [];
    while (at + 1 < lines.length && /^(\s+\S|\s*$)/.test(lines[at + 1] ?? '')) more.push((lines[++at] ?? '').trim());
    const value = /^[|>][+-]?$/.test(rest) ? more.join(rest.startsWith('|') ? '\n' : ' ') : [rest, ...more].join(' ');
    fields[key.toLowerCase()] = unquoted(value.trim());
  }
  return { fields, body: text.slice(match[0].length) };
}

function unquoted(value: string): string {
  if (value.startsWith('"')) {
    try {
      return JSON.parse(value) as string;
    } catch {
      return value.replace(/^"|"$/g, '');
    }
  }
  if (value.startsWith("'")) return value.replace(/^'|'$/g, '').replaceAll("''", "'");
  return value.replace(/\s+#.*$/, '');
}

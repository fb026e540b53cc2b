import { readRegularFile } from '../regular-file.ts';
import { decodeText } from '../text-encoding.ts';
import { hashOf } from './known-texts.ts';
import { mailText } from './mail-text.ts';

export interface TextToRead {
  path: string;
  /** Larger files are refused. */
  maxBytes: number;
  isMail: boolean;
  /** From 1: the first line to give, how many at most, and the first character of the first one. */
  offset: number;
  limit: number;
  column: number;
  /** How many characters there is room for. */
  room: number;
}

export interface ReadText {
  /** Nothing when the file is no text. */
  excerpt: string | undefined;
  /** By which the whole text is known again (`KnownTexts`). */
  hash: string | undefined;
}

export async function readText({ path, maxBytes, isMail, ...part }: TextToRead): Promise<ReadText> {
  const bytes = await readRegularFile(path, { maxBytes });
  const source = decodeText(bytes);
  const text = isMail ? mailText(bytes) : source?.text;
  return { excerpt: text === undefined ? undefined : excerpt(text, part), hash: source && hashOf(source.text) };
}

/** A part of a text that fits into one answer, with a note of what is left and how to get it. */
function excerpt(text: string, from: Pick<TextToRead, 'offset' | 'limit' | 'column' | 'room'>): string {
  if (!text) return '[The file is empty.]';
  const lines = text.replaceAll('\r\n', '\n').split('\n');
  if (lines.at(-1) === '') lines.pop();
  if (from.offset > lines.length)
    throw new Error(`The file has only ${lines.length} lines; line ${from.offset} is beyond its end.`);
  const given: string[] = [];
  let room = Math.floor(from.room);
  for (let number = from.offset; number <= lines.length && given.length < from.limit; number++) {
    const start = number === from.offset ? from.column - 1 : 0;
    const line = (lines[number - 1] ?? '').slice(start);
    if (line.length <= room) {
      given.push(line);
      room -= line.length + 1;
    } else if (given.length > 0) {
      break;
    } else {
      const column = start + room + 1;
      return `${line.slice(0, room)}\n\n[Line ${number} goes on: read with offset ${number} and column ${column}. The file has ${lines.length} lines.]`;
    }
  }
  const last = from.offset + given.length - 1;
  const rest = last < lines.length ? ` Read on with offset ${last + 1}.` : '';
  const whole = from.offset === 1 && from.column === 1 && !rest;
  return whole
    ? given.join('\n')
    : `${given.join('\n')}\n\n[Lines ${from.offset} to ${last} of ${lines.length}.${rest}]`;
}

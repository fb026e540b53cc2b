import { isDeepStrictEqual } from 'node:util';
import { parse, patch, stringify } from '@decimalturn/toml-patch';
import { limitTime, TooMuchWork } from '../limit-time.ts';

export type TomlTable = { [key: string]: unknown };

export class TomlMistake extends Error {}

/** The text as plain values: dates as they are written, numbers that are too long for a number as text. */
export function readToml(text: string): TomlTable {
  return inTime(() => plain(parseToml(text)) as TomlTable);
}

/**
 * The text with the changes in it and all else as it was: comments, order, blank lines. A value takes the place of
 * the old one, a table is merged into the old one, nothing (`undefined`) removes.
 */
export function changeToml(text: string, changes: Readonly<TomlTable>): string {
  return inTime(() => changeText(text, changes));
}

/** Settings come with a received folder, too, and every window waits while they are read. */
function inTime<Result>(work: () => Result): Result {
  try {
    return limitTime(work);
  } catch (error) {
    throw error instanceof TooMuchWork ? new TomlMistake('its text') : error;
  }
}

function changeText(text: string, changes: Readonly<TomlTable>): string {
  const before = parseToml(text);
  const wanted = parseToml(text);
  const added: Addition[] = [];
  merge(wanted, changes, [], added);
  if (isDeepStrictEqual(plain(before), plain(wanted))) return text;
  const changed = finish(patchToml(addRows(text, added), wanted));
  if (isDeepStrictEqual(plain(parseToml(changed)), plain(wanted))) return changed;
  // Only a text in which a section can't be told from a piece of another value, such as a quoted TOML file.
  return finish(patchToml(text, wanted));
}

export function isTable(value: unknown): value is TomlTable {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date);
}

function parseToml(text: string): TomlTable {
  try {
    return parse(text) as TomlTable;
  } catch (error) {
    // The message shows the whole line, which may hold a key.
    const message = error instanceof Error ? error.message : '';
    const place = /\((\d+), (\d+)\)/.exec(message);
    const reason = place ? message.trimEnd().split('\n').at(-1) : undefined;
    throw new TomlMistake(place ? `line ${place[1]}, column ${place[2]}: ${reason}` : 'its text');
  }
}

function patchToml(text: string, wanted: TomlTable): string {
  return patch(text, wanted, { inlineTableStart: 2, trailingComma: false });
}

function finish(text: string): string {
  return text === '' || text.endsWith('\n') ? text : `${text}\n`;
}

interface Addition {
  table: readonly string[];
  row: string;
}

function merge(table: TomlTable, changes: Readonly<TomlTable>, path: readonly string[], added: Addition[]): void {
  for (const [key, value] of Object.entries(changes)) {
    const old = table[key];
    if (value === undefined || value === null) {
      delete table[key];
    } else if (isTable(value) && (old === undefined || isTable(old))) {
      const inner = old ?? (Object.create(null) as TomlTable);
      merge(inner, value, [...path, key], old ? added : []);
      table[key] = inner;
    } else {
      table[key] = value;
      if (old === undefined && path.length > 0) added.push({ table: path, row: stringify({ [key]: value }).trim() });
    }
  }
}

/**
 * Puts new rows behind the last row of their section. Left to itself the library puts them behind the comment that
 * belongs to the section below.
 */
function addRows(text: string, added: readonly Addition[]): string {
  const lines = text.split('\n');
  for (const { table, row } of added) {
    const start = lines.findIndex((line) => isDeepStrictEqual(headerOf(line), table));
    if (start < 0) continue;
    const next = lines.findIndex((line, index) => index > start && /^\s*\[/.test(line));
    const section = lines.slice(start, next < 0 ? undefined : next);
    const last = section.findLastIndex((line) => !/^\s*(#|$)/.test(line));
    const model = section[last] ?? '';
    const indent = last > 0 ? (/^[ \t]*/.exec(model)?.[0] ?? '') : '';
    lines.splice(start + last + 1, 0, `${indent}${row}${model.endsWith('\r') ? '\r' : ''}`);
  }
  return lines.join('\n');
}

/** ["providers", "x"] for `[providers.x]`. */
function headerOf(line: string): string[] | undefined {
  if (!/^\s*\[[^[]/.test(line)) return undefined;
  try {
    const path: string[] = [];
    for (let table = parse(line.trim()) as TomlTable; ;) {
      const key = Object.keys(table)[0];
      if (key === undefined) return path;
      path.push(key);
      table = table[key] as TomlTable;
    }
  } catch {
    return undefined;
  }
}

/** Settings have five levels. Much deeper ones can be read here, but neither saved nor sent to a window. */
const DEEPEST = 100;

function plain(value: unknown, depth = 0): unknown {
  if (depth > DEEPEST) throw new TomlMistake('its text');
  if (typeof value === 'bigint') return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  if (value instanceof Date) return value.toISOString();
  if (Array.isArray(value)) return value.map((entry) => plain(entry, depth + 1));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, plain(entry, depth + 1)]));
}

import { isRecord } from '../../common/read-json.ts';

/**
 * Readers for values from outside, such as a file that anyone may have edited or what a model wrote. Each answers
 * nothing for what it can't use.
 */

export function text(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export function filledText(value: unknown): string | undefined {
  return text(value) || undefined;
}

/** The first of these fields that says something, without the blanks around it. */
export function firstText(value: unknown, fields: readonly string[]): string | undefined {
  if (!isRecord(value)) return undefined;
  return fields.map((field) => text(value[field])?.trim()).find(Boolean);
}

export function oneOf<Choice extends string>(choices: readonly Choice[], value: unknown): Choice | undefined {
  return choices.find((choice) => choice === value);
}

export function listOf<Entry>(value: unknown, read: (entry: unknown) => Entry | undefined): Entry[] | undefined {
  return Array.isArray(value) ? value.map(read).filter((entry) => entry !== undefined) : undefined;
}

export function texts(value: unknown): string[] | undefined {
  return listOf(value, text);
}

/** The filled texts of an object by their keys; nothing when none is left. */
export function textRecord(value: unknown): Record<string, string> | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value).filter(([key, entry]) => key !== '' && filledText(entry) !== undefined);
  return entries.length > 0 ? (Object.fromEntries(entries) as Record<string, string>) : undefined;
}

type Present<Record> = {
  [Field in keyof Record as undefined extends Record[Field] ? never : Field]: Record[Field];
} & {
  [Field in keyof Record as undefined extends Record[Field] ? Field : never]?: Exclude<Record[Field], undefined>;
};

/** The record without the fields that hold nothing. */
export function present<Record extends object>(record: Record): Present<Record> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Present<Record>;
}

import { type LockedFileOptions, readText, withLockedFile } from './locked-file.ts';

/** The form of a JSON file that only Corvelane writes. Every such file bears the number of its form as `version`. */
export interface CopiedForm<Value> {
  readonly version: number;
  /** Nothing when it isn't of this form. */
  readonly read: (value: unknown) => Value | undefined;
}

/** `newer`: a later version of the program has written it, and nothing may be written over it. */
export type CopiedReading<Value> =
  | { readonly state: 'sound'; readonly value: Value }
  | { readonly state: 'missing' | 'newer' | 'damaged' };

const copyOf = (path: string) => `${path}.bak`;

/** Reads a file that has a copy beside it, and the copy when the file is missing or damaged. */
export function readCopiedFile<Value>(path: string, form: CopiedForm<Value>): CopiedReading<Value> {
  return orCopy(path, form, parse(readText(path), form));
}

/**
 * Changes such a file as `withLockedFile` does. `update` also gets a look at what the file says, and tells whether the copy
 * is renewed. A damaged text is kept as `….damaged` before another one takes its place.
 */
export function withCopiedFile<Value>(
  path: string,
  form: CopiedForm<Value>,
  update: (
    text: string | undefined,
    read: () => CopiedReading<Value>,
  ) => { next?: string; copies?: boolean; done?: () => void },
  options: LockedFileOptions = {},
): void {
  withLockedFile(
    path,
    (text) => {
      let isDamaged = false;
      const {
        next,
        copies = true,
        done,
      } = update(text, () => {
        const own = parse(text, form);
        isDamaged = own.state === 'damaged';
        return orCopy(path, form, own);
      });
      if (next !== undefined && text !== undefined && isDamaged)
        withLockedFile(`${path}.damaged`, () => ({ next: text }), options);
      return {
        ...(next === undefined ? {} : { next }),
        done() {
          done?.();
          if (next !== undefined && copies) withLockedFile(copyOf(path), () => ({ next }), options);
        },
      };
    },
    options,
  );
}

function orCopy<Value>(path: string, form: CopiedForm<Value>, own: CopiedReading<Value>): CopiedReading<Value> {
  if (own.state === 'sound' || own.state === 'newer') return own;
  const copy = parse(readText(copyOf(path)), form);
  return copy.state === 'missing' ? own : copy;
}

function parse<Value>(text: string | undefined, form: CopiedForm<Value>): CopiedReading<Value> {
  if (text === undefined) return { state: 'missing' };
  try {
    const found: unknown = JSON.parse(text);
    const version = (Object(found) as { version?: unknown }).version;
    if (typeof version === 'number' && version > form.version) return { state: 'newer' };
    const value = form.read(found);
    return value === undefined ? { state: 'damaged' } : { state: 'sound', value };
  } catch {
    return { state: 'damaged' };
  }
}

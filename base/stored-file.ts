import { readJsonWithBackup, setDamagedFileAside } from './atomic-json.ts';

/** The form of a file that only this program writes. Every such file bears the number of its form as `version`. */
export interface StoredForm<Value> {
  readonly version: number;
  readonly isSound: (value: unknown) => value is Value;
}

/** `newer`: a later version of the program has written it. It stays as it is, and nothing may be written over it. */
export type StoredReading<Value> =
  | {
      readonly state: 'sound';
      readonly value: Value;
      /** What was written last is damaged; this is what stood there before. */
      readonly isEarlier?: true;
    }
  | { readonly state: 'missing' | 'newer' | 'damaged' };

const newer = Symbol('newer');

/**
 * Reads a file of ours, or the copy beside it when the file is damaged. What is damaged is kept as `….damaged`. Fails only
 * while another program keeps the file locked: it may be sound.
 */
export async function readStoredFile<Value>(path: string, form: StoredForm<Value>): Promise<StoredReading<Value>> {
  const parse = (bytes: Buffer) => {
    const value: unknown = JSON.parse(bytes.toString('utf8'));
    if (isNewer(value, form.version)) return newer;
    if (!form.isSound(value)) throw new Error('not of this form');
    return value;
  };
  const { value, corrupted, locked } = await readJsonWithBackup(path, parse);
  if (locked) throw locked;
  if (value === newer) return { state: 'newer' };
  if (corrupted) await setDamagedFileAside(path);
  if (value !== undefined) return { state: 'sound', value: value as Value, ...(corrupted && { isEarlier: true }) };
  return { state: corrupted ? 'damaged' : 'missing' };
}

function isNewer(value: unknown, version: number): boolean {
  const found = (Object(value) as { version?: unknown }).version;
  return typeof found === 'number' && found > version;
}

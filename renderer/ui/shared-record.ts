import { useMemo, useSyncExternalStore } from 'react';
import { isRecord, parseJson } from '../../common/read-json.ts';
import { readStoredRecord, removeStorage, writeStorage } from './page-storage.ts';

export type StoredRecord = Readonly<Record<string, unknown>>;

/**
 * Half-written words in the page's storage. All windows share them: what is typed in one shows in the others, and none
 * writes over more than was changed in it.
 */
class SharedRecord {
  private readonly key: string;
  private readonly listeners = new Set<() => void>();
  private record: StoredRecord;

  constructor(key: string) {
    this.key = key;
    this.record = readStoredRecord(key) ?? {};
  }

  readonly read = (): StoredRecord => this.record;

  readonly change = (update: (before: StoredRecord) => StoredRecord): void => this.write(update(this.record));

  readonly subscribe = (listener: () => void): (() => void) => {
    if (this.listeners.size === 0) window.addEventListener('storage', this.follow);
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
      if (this.listeners.size === 0) window.removeEventListener('storage', this.follow);
    };
  };

  private readonly follow = ({ key, oldValue, newValue }: StorageEvent): void => {
    if (key !== this.key) return;
    const theirs = recordIn(newValue);
    const merged = withChanges(this.record, recordIn(oldValue), theirs);
    // Whoever typed at the same moment has not known of it, and has written over what was typed here.
    if (isSame(merged, theirs)) this.hold(merged);
    else this.write(merged);
  };

  private write(record: StoredRecord): void {
    this.hold(record);
    if (Object.keys(record).length > 0) writeStorage(this.key, JSON.stringify(record));
    else removeStorage(this.key);
  }

  private hold(record: StoredRecord): void {
    this.record = record;
    for (const listener of this.listeners) listener();
  }
}

/** For one place in each window. */
export function useSharedRecord(key: string): readonly [StoredRecord, SharedRecord['change']] {
  const shared = useMemo(() => new SharedRecord(key), [key]);
  return [useSyncExternalStore(shared.subscribe, shared.read), shared.change];
}

/** What another window has changed `from` into, done here too. */
export function withChanges(own: StoredRecord, from: StoredRecord, to: StoredRecord): StoredRecord {
  const names = Object.keys({ ...from, ...to }).filter((name) => !isSame(from[name], to[name]));
  const kept = Object.entries(own).filter(([name]) => !names.includes(name));
  return Object.fromEntries([...kept, ...names.filter((name) => name in to).map((name) => [name, to[name]])]);
}

function recordIn(text: string | null): StoredRecord {
  const value = parseJson(text ?? undefined);
  return isRecord(value) ? value : {};
}

/** Whatever the order of their fields. */
function isSame(one: unknown, other: unknown): boolean {
  if (!isRecord(one) || !isRecord(other)) return JSON.stringify(one) === JSON.stringify(other);
  const names = Object.keys(one);
  return names.length === Object.keys(other).length && names.every((name) => isSame(one[name], other[name]));
}

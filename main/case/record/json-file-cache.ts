import type { BigIntStats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { readJsonWithBackup, writeFileAtomicQueued } from '../../../base/atomic-json.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';

/**
 * The contents of files that this process alone writes. They are read again only when another file lies there than the
 * one last read or written, so that a backup put back by hand is seen.
 */
export class JsonFileCache<Value> {
  private readonly known = new Map<string, { stamp: string; value: Value }>();
  private readonly writes = new SerialQueues();
  private readonly limit: number;

  constructor(limit: number) {
    this.limit = limit;
  }

  async read(path: string, load: () => Promise<Value>): Promise<Value> {
    const stamp = await fileStamp(path);
    const known = this.known.get(path);
    const value = known && known.stamp === stamp ? known.value : await load();
    this.remember(path, stamp, value);
    return value;
  }

  async write(path: string, value: Value, contents: readonly Uint8Array[]): Promise<void> {
    // One after another, or the stamp of a later write could be taken for this one's.
    await this.writes.run(path, async () => {
      await writeFileAtomicQueued(path, contents);
      this.remember(path, await fileStamp(path), value);
    });
  }

  private remember(path: string, stamp: string | undefined, value: Value): void {
    this.known.delete(path);
    if (stamp === undefined) return;
    this.known.set(path, { stamp, value });
    const [oldest] = this.known.keys();
    if (oldest !== undefined && this.known.size > this.limit) this.known.delete(oldest);
  }
}

/**
 * The contents or their backup, but nothing while another program keeps the file locked: with the older contents, the next
 * save would undo the last one.
 */
export async function readLatestJson(
  path: string,
  parse?: (bytes: Buffer) => unknown,
): ReturnType<typeof readJsonWithBackup> {
  const reading = await readJsonWithBackup(path, parse);
  if (reading.locked) throw reading.locked;
  return reading;
}

/** Tells one state of a file from every other; nothing when there is no file. */
export async function fileStamp(path: string): Promise<string | undefined> {
  const stats = await stat(path, { bigint: true }).catch(() => undefined);
  return stats && stampOf(stats);
}

export function stampOf({ ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return `${ino}:${size}:${mtimeNs}:${ctimeNs}`;
}

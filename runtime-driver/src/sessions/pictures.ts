import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SessionAttachment } from '../types.ts';
import type { StoredAttachment } from './entries.ts';

/** A larger picture in the middle of a thread's file would make every opening of the thread slow. */
const LARGEST_INLINE_PICTURE = 64 * 1024;

/**
 * The pictures of all sessions of a folder, each stored once under its own hash: a fork or a move copies none,
 * and the same scan sent twice takes no more room.
 */
export class Pictures {
  private readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  store(attachments: readonly SessionAttachment[]): StoredAttachment[] {
    return attachments.map((attachment) => {
      if (attachment.kind !== 'image' || attachment.data.length <= LARGEST_INLINE_PICTURE) return attachment;
      const { data, ...rest } = attachment;
      return { ...rest, picture: this.write(data) };
    });
  }

  load(attachments: readonly StoredAttachment[]): SessionAttachment[] {
    return attachments.map((attachment) => {
      if (!('picture' in attachment)) return attachment;
      const { picture, ...rest } = attachment;
      return { ...rest, data: this.read(picture) };
    });
  }

  private write(data: string): string {
    const picture = createHash('sha256').update(data).digest('hex');
    const path = join(this.folder, picture);
    if (!existsSync(path)) {
      mkdirSync(this.folder, { recursive: true });
      const unfinished = `${path}.${process.pid}`;
      writeFileSync(unfinished, Buffer.from(data, 'base64'), { mode: 0o600, flush: true });
      renameSync(unfinished, path);
    }
    return picture;
  }

  /** A picture that somebody deleted leaves an empty one: the rest of the thread stays readable. */
  private read(picture: string): string {
    try {
      return readFileSync(join(this.folder, picture), 'base64');
    } catch {
      return '';
    }
  }
}

import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { inWords } from '../config/locked-file.ts';
import type { SessionAttachment } from '../types.ts';
import type { StoredAttachment } from './entries.ts';
import { copiesForModels } from './picture-copies.ts';

type StoredPicture = Extract<StoredAttachment, { kind: 'image' }>;

/** A larger picture in the middle of a thread's file would make every opening of the thread slow. */
const LARGEST_INLINE_PICTURE = 64 * 1024;

/** Some providers refuse more, and with it every later request of the thread. */
const LARGEST_FOR_MODELS = 3_500_000;

/**
 * The pictures of all sessions of a folder, each stored once under its own hash: a fork or a move copies none,
 * and the same scan sent twice takes no more room.
 */
export class Pictures {
  private readonly folder: string;
  /** Stored by this process, and not looked at since. */
  private readonly fresh = new Set<string>();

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

  /** Copies those pictures that a model could not take or read as they are. To be awaited before `forModel`. */
  async prepare(pictures: readonly StoredPicture[]): Promise<void> {
    for (const picture of pictures) {
      if (!('picture' in picture)) continue;
      const path = join(this.folder, picture.picture);
      const isFresh = this.fresh.delete(picture.picture);
      if ((!isFresh && !isTooLarge(path)) || existsSync(copyOf(path, 0))) continue;
      try {
        const copies = await copiesForModels(path, isTooLarge(path));
        // The first one last: it stands for all of them.
        for (const [index, copy] of [...copies.entries()].toReversed()) replace(copyOf(path, index), copy);
      } catch {
        // A damaged picture, or no room for a copy: the model is told when there is nothing for it to see.
      }
    }
  }

  /** The picture as a model gets it: in several pieces when it is long, and none when there is nothing to be seen. */
  forModel(picture: StoredPicture): { data: string; mimeType: string }[] {
    if (!('picture' in picture)) return [picture];
    const path = join(this.folder, picture.picture);
    const copies: { data: string; mimeType: string }[] = [];
    while (existsSync(copyOf(path, copies.length)))
      copies.push({ data: readFileSync(copyOf(path, copies.length), 'base64'), mimeType: 'image/jpeg' });
    if (copies.length > 0) return copies;
    const data = isTooLarge(path) ? '' : this.read(picture.picture);
    return data ? [{ data, mimeType: picture.mimeType }] : [];
  }

  private write(data: string): string {
    const picture = createHash('sha256').update(data).digest('hex');
    const path = join(this.folder, picture);
    if (!existsSync(path)) {
      inWords('The picture', () => {
        mkdirSync(this.folder, { recursive: true });
        replace(path, Buffer.from(data, 'base64'));
      });
      this.fresh.add(picture);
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

const copyOf = (path: string, index: number) => `${path}.${index}.jpg`;

function isTooLarge(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST_FOR_MODELS;
}

function replace(path: string, bytes: Buffer): void {
  const unfinished = `${path}.${process.pid}`;
  writeFileSync(unfinished, bytes, { mode: 0o600, flush: true });
  renameSync(unfinished, path);
}

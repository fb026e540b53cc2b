import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { inWords } from '../config/locked-file.ts';
import type { SessionAttachment } from '../types.ts';
import type { StoredAttachment } from './entries.ts';
import { copiesForModels, smallCopy } from './picture-copies.ts';

export type StoredPicture = Extract<StoredAttachment, { kind: 'image' }>;

/** What a request shows of each picture: several pieces of a long one, and none where there is nothing to be seen. */
export type ShownPictures = ReadonlyMap<StoredPicture, readonly { data: string; mimeType: string }[]>;

/** A larger picture in the middle of a thread's file would make every opening of the thread slow. */
const LARGEST_INLINE_PICTURE = 64 * 1024;

/** Some providers refuse more, and with it every later request of the thread. */
const LARGEST_FOR_MODELS = 3_500_000;

/** The same for all pictures of one request, as text. */
const LARGEST_REQUEST = 15_000_000;
const MOST_PICTURES = 50;
/** Beyond this number some providers take small ones only. */
const MANY_PICTURES = 20;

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

  /** For one request, given oldest first. When it would grow too large the pictures become smaller, and the oldest are missing. */
  async forRequest(pictures: readonly StoredPicture[]): Promise<ShownPictures> {
    await this.copyUnfit(pictures);
    const shown = new Map(pictures.map((picture) => [picture, this.forModel(picture)]));
    const all = [...shown.values()].flat();
    if (all.length <= MANY_PICTURES && lengthOf(all) <= LARGEST_REQUEST) return shown;
    const small = new Map<StoredPicture, { data: string; mimeType: string }[]>();
    let [count, length] = [0, 0];
    for (const picture of pictures.toReversed()) {
      const pieces = await this.smallForModel(picture);
      count += pieces.length;
      length += lengthOf(pieces);
      if (count > MOST_PICTURES || length > LARGEST_REQUEST) break;
      small.set(picture, pieces);
    }
    return small;
  }

  /** Copies those pictures that a model could not take or read as they are. */
  private async copyUnfit(pictures: readonly StoredPicture[]): Promise<void> {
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

  private async smallForModel(picture: StoredPicture): Promise<{ data: string; mimeType: string }[]> {
    if (!('picture' in picture)) return [picture];
    const path = join(this.folder, picture.picture);
    const pieces = this.forModel(picture).map(async (piece, index) => {
      if (piece.data.length <= LARGEST_INLINE_PICTURE) return piece;
      const source = existsSync(copyOf(path, index)) ? copyOf(path, index) : path;
      const small = `${source}.small`;
      try {
        if (!existsSync(small)) replace(small, await smallCopy(source));
        return { data: readFileSync(small, 'base64'), mimeType: 'image/jpeg' };
      } catch {
        // No room for a copy: the picture goes as it is, and counts as what it is.
        return piece;
      }
    });
    return Promise.all(pieces);
  }

  private forModel(picture: StoredPicture): { data: string; mimeType: string }[] {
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

function lengthOf(pieces: readonly { data: string }[]): number {
  return pieces.reduce((sum, { data }) => sum + data.length, 0);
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

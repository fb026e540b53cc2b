import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inWords } from '../config/locked-file.ts';
import type { PictureKeeping, SessionAttachment, SessionPicture } from '../types.ts';
import type { StoredAttachment } from './entries.ts';
import { isTurned, pictureType } from './picture-type.ts';
import { LARGEST_FOR_MODELS, pieceOf, pictureWork, type PictureWork, shownOf, smallOf } from './picture-work.ts';
import { patientlySync } from '../patiently.ts';

export type StoredPicture = Extract<StoredAttachment, { kind: 'image' }>;

/** What a request shows of each picture: several pieces of a long one, and none where there is nothing to be seen. */
export type ShownPictures = ReadonlyMap<StoredPicture, readonly { data: string; mimeType: string }[]>;

/** A larger picture in the middle of a thread's file would make every opening of the thread slow. */
const LARGEST_INLINE_PICTURE = 64 * 1024;

/** The same for all pictures of one request, as text. */
const LARGEST_REQUEST = 15_000_000;
const MOST_PICTURES = 50;
/** Beyond this number some providers take small ones only. */
const MANY_PICTURES = 20;

/** Another program that shares these sessions may have drafts of its own: each touches what it needs when it tidies. */
const FORGOTTEN_AFTER_MS = 7 * 24 * 60 * 60_000;

/**
 * The pictures of all sessions of a folder, each stored once under its own hash: a fork or a move copies none,
 * and the same scan sent twice takes no more room. Beside each lie the copies in which models and windows see it.
 */
export class Pictures implements PictureKeeping {
  private readonly folder: string;
  private readonly work: PictureWork;
  /** Stored by this process, and not looked at since. */
  private readonly fresh = new Set<string>();
  /** Tried once: a damaged picture is shown as it is. */
  private readonly triedToShow = new Set<string>();

  constructor(folder: string, work: PictureWork = pictureWork) {
    this.folder = folder;
    this.work = work;
  }

  async keep(source: { path: string } | { data: string }): Promise<SessionPicture> {
    const { folder } = this;
    if ('path' in source) return this.show(await this.work.keep({ folder, path: source.path }));
    const path = join(folder, `${randomUUID()}.unread`);
    await mkdir(folder, { recursive: true });
    try {
      await writeFile(path, source.data, 'base64');
      return this.show(await this.work.keep({ folder, path }));
    } finally {
      await rm(path, { force: true });
    }
  }

  store(attachments: readonly SessionAttachment[]): StoredAttachment[] {
    return attachments.map((attachment) => {
      if (attachment.kind !== 'image') return attachment;
      const { data, picture, ...rest } = attachment;
      if (picture !== undefined) return { ...rest, picture };
      return data.length <= LARGEST_INLINE_PICTURE ? { ...rest, data } : { ...rest, picture: this.write(data) };
    });
  }

  /** The same for what an agent looks at, without holding up the program over large pictures. */
  async take(shown: readonly { data: string; mimeType: string }[]): Promise<StoredAttachment[]> {
    const taken: StoredAttachment[] = [];
    for (const picture of shown) {
      const start = Buffer.from(picture.data.slice(0, LARGEST_INLINE_PICTURE), 'base64');
      const image = { kind: 'image', ...picture, mimeType: pictureType(start) ?? picture.mimeType } as const;
      const needsCopies = picture.data.length > LARGEST_INLINE_PICTURE || isTurned(start);
      // One that can't be opened here is for the model to judge.
      const kept = needsCopies ? await this.keep(picture).catch(() => image) : image;
      taken.push(...this.store([kept]));
    }
    return taken;
  }

  load(attachments: readonly StoredAttachment[]): SessionAttachment[] {
    return attachments.map((attachment) => ('picture' in attachment ? this.show(attachment) : attachment));
  }

  /** For one request, given oldest first. When it would grow too large the pictures become smaller, and the oldest are missing. */
  async forRequest(pictures: readonly StoredPicture[]): Promise<ShownPictures> {
    await this.copyUnfit(pictures);
    const shown = new Map<StoredPicture, { data: string; mimeType: string }[]>();
    for (const picture of pictures) shown.set(picture, await this.forModel(picture));
    const all = [...shown.values()].flat();
    if (all.length <= MANY_PICTURES && lengthOf(all) <= LARGEST_REQUEST) return shown;
    const small = new Map<StoredPicture, { data: string; mimeType: string }[]>();
    let [count, length] = [0, 0];
    for (const picture of pictures.toReversed()) {
      const pieces = await this.smallForModel(picture, shown.get(picture) ?? []);
      count += pieces.length;
      length += lengthOf(pieces);
      if (count > MOST_PICTURES || length > LARGEST_REQUEST) break;
      small.set(picture, pieces);
    }
    return small;
  }

  async tidy(isNamed: (picture: string) => boolean): Promise<void> {
    const files = await readdir(this.folder).catch(() => []);
    if (files.length === 0) return;
    const named = new Set(await this.work.findNamed({ folder: dirname(this.folder) }));
    const copies = new Map<string, string[]>();
    for (const file of files) {
      const picture = file.replace(/\..*/s, '');
      if (isNamed(picture)) utimesSync(join(this.folder, file), new Date(), new Date());
      else if (!named.has(picture)) copies.set(picture, [...(copies.get(picture) ?? []), file]);
    }
    for (const own of copies.values()) {
      const paths = own.map((name) => join(this.folder, name));
      // In one go, so that nothing of this process can begin to need it in between.
      if (!paths.some(isRecent)) for (const path of paths) patientlySync(() => rmSync(path, { force: true }));
    }
  }

  /** As windows show it: by a small copy where it is large. */
  show({ picture, ...rest }: { picture: string; mimeType: string; name?: string }): SessionPicture {
    const shown = { kind: 'image' as const, ...rest, picture };
    const path = join(this.folder, picture);
    try {
      return { ...shown, data: readFileSync(shownOf(path), 'base64') };
    } catch {
      const data = this.read(picture);
      if (data.length > LARGEST_INLINE_PICTURE && !this.triedToShow.has(picture)) {
        this.triedToShow.add(picture);
        // For the next time. One that can't be copied is shown whole.
        this.work.copyToShow({ path }).catch(() => undefined);
      }
      return { ...shown, data };
    }
  }

  /** Copies those pictures that a model could not take or read as they are. */
  private async copyUnfit(pictures: readonly StoredPicture[]): Promise<void> {
    for (const picture of pictures) {
      if (!('picture' in picture)) continue;
      const path = join(this.folder, picture.picture);
      const isFresh = this.fresh.delete(picture.picture);
      if ((!isFresh && !isTooLarge(path)) || existsSync(pieceOf(path, 0))) continue;
      // A damaged picture, or no room for a copy: the model is told when there is nothing for it to see.
      await this.work.copyForModels({ path }).catch(() => undefined);
    }
  }

  private async smallForModel(
    picture: StoredPicture,
    pieces: readonly { data: string; mimeType: string }[],
  ): Promise<{ data: string; mimeType: string }[]> {
    if (!('picture' in picture)) return [...pieces];
    const path = join(this.folder, picture.picture);
    const small: { data: string; mimeType: string }[] = [];
    for (const [index, piece] of pieces.entries()) {
      const source = existsSync(pieceOf(path, index)) ? pieceOf(path, index) : path;
      try {
        if (piece.data.length > LARGEST_INLINE_PICTURE && !existsSync(smallOf(source)))
          await this.work.copySmall({ path: source });
        const isSmall = piece.data.length <= LARGEST_INLINE_PICTURE;
        small.push(isSmall ? piece : { data: await readFile(smallOf(source), 'base64'), mimeType: 'image/jpeg' });
      } catch {
        // No room for a copy: the picture goes as it is, and counts as what it is.
        small.push(piece);
      }
    }
    return small;
  }

  private async forModel(picture: StoredPicture): Promise<{ data: string; mimeType: string }[]> {
    if (!('picture' in picture)) return [picture];
    const path = join(this.folder, picture.picture);
    const copies: { data: string; mimeType: string }[] = [];
    while (existsSync(pieceOf(path, copies.length)))
      copies.push({ data: await readFile(pieceOf(path, copies.length), 'base64'), mimeType: 'image/jpeg' });
    if (copies.length > 0) return copies;
    const data = isTooLarge(path) ? '' : this.read(picture.picture);
    return data ? [{ data, mimeType: picture.mimeType }] : [];
  }

  private write(data: string): string {
    const picture = createHash('sha256').update(data).digest('hex');
    const path = join(this.folder, picture);
    if (existsSync(path)) utimesSync(path, new Date(), new Date());
    else {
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

function isTooLarge(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST_FOR_MODELS;
}

function isRecent(path: string): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > Date.now() - FORGOTTEN_AFTER_MS;
}

function replace(path: string, bytes: Buffer): void {
  const unfinished = `${path}.${process.pid}`;
  writeFileSync(unfinished, bytes, { mode: 0o600, flush: true });
  patientlySync(() => renameSync(unfinished, path));
}

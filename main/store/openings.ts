import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Who opens something: the program itself, or a page by its number. */
type Opener = 'program' | number;

/**
 * Notes what is being opened, until it is seen. A paper or a project that stops the program, or a window, would stop it
 * again at each start, because what was open is opened again. So what was being opened at such an end is held back, until
 * the user wants it all the same.
 *
 * Each note is an empty file: it is there at once, whatever comes next.
 */
export class Openings {
  private readonly folder: string;
  private readonly held: Set<string>;
  private readonly open = new Map<string, Set<Opener>>();

  constructor(folder: string) {
    this.folder = folder;
    this.held = new Set(notesIn(folder));
  }

  isHeld(what: string): boolean {
    return this.held.has(noteOf(what));
  }

  /** What is held back is opened no longer by itself: it is released when the user asks for it. */
  release(what: string): void {
    const note = noteOf(what);
    this.held.delete(note);
    if (!this.open.has(note)) this.remove(note);
  }

  begin(what: string, opener: Opener): void {
    const note = noteOf(what);
    const openers = this.open.get(note) ?? new Set();
    this.open.set(note, openers.add(opener));
    try {
      mkdirSync(this.folder, { recursive: true });
      writeFileSync(join(this.folder, note), '');
    } catch (error) {
      // A full disk keeps nobody from reading.
      console.error('corvelane: what is being opened could not be noted:', error);
    }
  }

  end(what: string, opener: Opener): void {
    this.leave(noteOf(what), opener);
  }

  /** The page has crashed, or hung until the user gave it up: what it was opening may be the reason. */
  lose(page: number): void {
    for (const [note, openers] of this.open) {
      if (!openers.delete(page)) continue;
      this.held.add(note);
      if (openers.size === 0) this.open.delete(note);
    }
  }

  /** The window was closed: whatever it was opening is innocent. */
  close(page: number): void {
    for (const note of [...this.open.keys()]) this.leave(note, page);
  }

  private leave(note: string, opener: Opener): void {
    const openers = this.open.get(note);
    if (!openers?.delete(opener) || openers.size > 0) return;
    this.open.delete(note);
    if (!this.held.has(note)) this.remove(note);
  }

  private remove(note: string): void {
    try {
      rmSync(join(this.folder, note), { force: true });
    } catch (error) {
      console.error('corvelane: a note of what was opened could not be removed:', error);
    }
  }
}

function notesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    // Nothing was ever noted.
    return [];
  }
}

const noteOf = (what: string) => createHash('sha256').update(what).digest('hex');

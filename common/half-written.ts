/**
 * What is being written and is neither saved nor sent, by names that its writer gives. Null stands where something was
 * taken away; nothing else is ever empty.
 */
export type HalfWritten = Readonly<Record<string, unknown>>;

/** What has changed in one place; its revision rises with each change. */
export interface HalfWrittenNews {
  readonly revision: number;
  readonly words: HalfWritten;
}

export interface HalfWrittenAnswer extends HalfWrittenNews {
  /** False when another window has written the same since: `words` are its own, and nothing was changed. */
  readonly isTaken: boolean;
}

/** Everything half-written in one place, which several windows may be writing at once. */
export class HalfWrittenPlace {
  private readonly held = new Map<string, { readonly value: unknown; readonly revision: number }>();
  private revision = 0;

  constructor(stored: HalfWritten = {}) {
    this.write(stored);
  }

  read(): HalfWrittenNews {
    return this.newsOf([...this.held.keys()].filter((name) => this.held.get(name)!.value !== null));
  }

  /** `seen` is the revision that the words were written over; whoever needs no such care leaves it out. */
  change(words: HalfWritten, seen = Infinity): HalfWrittenAnswer {
    const unseen = Object.keys(words).filter((name) => (this.held.get(name)?.revision ?? 0) > seen);
    if (unseen.length > 0) return { ...this.newsOf(unseen), isTaken: false };
    this.write(words);
    return { revision: this.revision, words, isTaken: true };
  }

  private write(words: HalfWritten): void {
    this.revision++;
    for (const [name, value] of Object.entries(words)) this.held.set(name, { value, revision: this.revision });
  }

  private newsOf(names: readonly string[]): HalfWrittenNews {
    const words = Object.fromEntries(names.map((name) => [name, this.held.get(name)!.value]));
    return { revision: this.revision, words };
  }
}

import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { HalfWritten, HalfWrittenNews } from '../../common/half-written.ts';
import { isRecord } from '../../common/read-json.ts';
import { mergeDrafts } from '../../common/merge-drafts.ts';
import { wordsInBrowser } from './words-in-browser.ts';

/** So long typing may go on before it is sent to the program, which saves it at once: within 250 ms it is on disk. */
const SEND_AFTER_MS = 200;

type Api = Pick<CorvelaneApp, 'readHalfWritten' | 'changeHalfWritten' | 'onHalfWrittenChanged'>;

/**
 * What is half-written, as this window shows it. The program keeps it; what is typed here shows at once and follows a moment
 * later, and what another window writes shows here too.
 */
export class HalfWrittenWords {
  private readonly api: Api;
  private readonly places = new Map<string, WrittenPlace>();

  constructor(api: Api) {
    this.api = api;
  }

  at(place: string): WrittenPlace {
    let known = this.places.get(place);
    if (!known) this.places.set(place, (known = new WrittenPlace(this.api, place)));
    return known;
  }

  /** Hears of other windows until the function that it returns is called. */
  follow(): () => void {
    return this.api.onHalfWrittenChanged(({ place, news }) => this.places.get(place)?.hear(news));
  }

  /** Ends when the program has everything; fails when it doesn't get it. */
  async flush(): Promise<void> {
    await Promise.all([...this.places.values()].map((place) => place.flush()));
  }
}

export class WrittenPlace {
  private readonly api: Api;
  private readonly place: string;
  private readonly listeners = new Set<() => void>();
  /** What the program holds, as far as this window has heard, and in which revision each name was heard of. */
  private held: HalfWritten = {};
  private readonly heard = new Map<string, number>();
  private seen = 0;
  /** Made from what is held, and not taken by the program yet. */
  private typed: HalfWritten = {};
  private shown: HalfWritten = {};
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** One request after the other, beginning with the first reading; it never rejects. */
  private request: Promise<void> | undefined;
  private hasRead = false;

  constructor(api: Api, place: string) {
    this.api = api;
    this.place = place;
    this.ask(async () => {
      const stored = await api.readHalfWritten(place);
      const left = wordsInBrowser(place);
      if (left) this.typed = { ...left.words, ...this.typed };
      this.hasRead = true;
      this.hear(stored);
      if (left) this.flush().then(left.forget, report);
    }).then(() => this.sendSoon(), report);
  }

  /** By their names; the same record until something changes. */
  readonly read = (): HalfWritten => this.shown;

  /** False until it is known what was written before. */
  readonly isRead = (): boolean => this.hasRead;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /** Null takes a name away. */
  readonly change = (words: HalfWritten): void => {
    const changes = Object.entries(words).filter(
      ([name, value]) => !this.hasRead || value !== (this.shown[name] ?? null),
    );
    if (changes.length === 0) return;
    this.typed = { ...this.typed, ...Object.fromEntries(changes) };
    this.show();
    this.sendSoon();
  };

  async flush(): Promise<void> {
    await this.request;
    while (Object.keys(this.typed).length > 0) await this.send();
  }

  /** What another window has written, and what was written here meanwhile, are brought together. */
  hear({ revision, words }: HalfWrittenNews): void {
    this.seen = Math.max(this.seen, revision);
    for (const [name, theirs] of Object.entries(words)) {
      if ((this.heard.get(name) ?? 0) >= revision) continue;
      this.heard.set(name, revision);
      if (name in this.typed) this.typed = { ...this.typed, [name]: merge(this.held[name], this.typed[name], theirs) };
      this.held = { ...this.held, [name]: theirs };
    }
    this.show();
  }

  private sendSoon(): void {
    if (this.request || Object.keys(this.typed).length === 0) return;
    this.timer ??= setTimeout(() => {
      this.send().catch(report);
    }, SEND_AFTER_MS);
  }

  private async send(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    await this.ask(async () => {
      const sent = this.typed;
      const answer = await this.api.changeHalfWritten(this.place, sent, this.seen);
      if (!answer.isTaken) return this.hear(answer);
      this.seen = Math.max(this.seen, answer.revision);
      this.held = { ...this.held, ...sent };
      for (const name of Object.keys(sent)) this.heard.set(name, answer.revision);
      const isNewer = ([name, value]: [string, unknown]) => value !== sent[name];
      this.typed = Object.fromEntries(Object.entries(this.typed).filter(isNewer));
    });
    // Whatever was typed or refused meanwhile.
    this.sendSoon();
  }

  private async ask(work: () => Promise<void>): Promise<void> {
    const asked = (this.request ?? Promise.resolve()).then(work);
    const ended = asked.catch(() => undefined);
    this.request = ended;
    try {
      await asked;
    } finally {
      if (this.request === ended) this.request = undefined;
    }
  }

  private show(): void {
    const words = Object.entries({ ...this.held, ...this.typed }).filter(([, value]) => value !== null);
    this.shown = Object.fromEntries(words);
    for (const listener of this.listeners) listener();
  }
}

function report(error: unknown): void {
  console.error('corvelane: half-written words were not read or saved', error);
}

/** Both edits of the same: nobody's words are lost to somebody who has deleted, saved or sent what stood there before. */
function merge(base: unknown, mine: unknown, theirs: unknown): unknown {
  if (mine === null || mine === base || mine === theirs) return theirs;
  if (theirs === null || theirs === base) return mine;
  if (typeof mine === 'string' && typeof theirs === 'string')
    return mergeDrafts(typeof base === 'string' ? base : '', mine, theirs);
  if (!isRecord(mine) || !isRecord(theirs)) return mine;
  const before = isRecord(base) ? base : {};
  const names = Object.keys({ ...theirs, ...mine });
  const part = (of: Record<string, unknown>, name: string) => (name in of ? of[name] : before[name]);
  return Object.fromEntries(names.map((name) => [name, merge(before[name], part(mine, name), part(theirs, name))]));
}

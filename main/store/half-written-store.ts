import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeFileQueued, writeFileAtomicQueued } from '../../base/atomic-json.ts';
import { readStoredFile } from '../../base/stored-file.ts';
import {
  type HalfWritten,
  type HalfWrittenAnswer,
  type HalfWrittenNews,
  HalfWrittenPlace,
} from '../../common/half-written.ts';
import { isRecord } from '../../common/read-json.ts';

const VERSION = 1;

/** What lies in one file: a single thing that is being written, so that a long list of them costs what was added to it. */
interface StoredWords {
  readonly version: typeof VERSION;
  /** What is written, and where it belongs. */
  readonly place: string;
  readonly name: string;
  readonly value: unknown;
}

type Listener = (place: string, news: HalfWrittenNews, writer: number | undefined) => void;

/**
 * Everything half-written that isn't a thread's own draft, by its place: "new-thread:<project>", "workpapers:<case>". It is
 * changed in memory, and saved with the UI state.
 */
export class HalfWrittenStore {
  /** Told of every change, with the page that made it. */
  readonly listeners = new Set<Listener>();
  private readonly folder: string;
  private readonly report: (problem: string) => void;
  private readonly places = new Map<string, Promise<HalfWrittenPlace>>();
  /** By the path of its file. */
  private readonly unsaved = new Map<string, StoredWords>();
  /** Nothing may be written over these files. What is written here instead lasts until the program ends. */
  private readonly ofNewerVersion = new Set<string>();

  /** `report` tells the user what can't be read. */
  constructor(userDataDir: string, report: (problem: string) => void) {
    this.folder = join(userDataDir, 'half-written');
    this.report = report;
  }

  async read(place: string): Promise<HalfWrittenNews> {
    return (await this.at(place)).read();
  }

  async change(
    place: string,
    words: HalfWritten,
    { seen, writer }: { seen?: number | undefined; writer?: number } = {},
  ): Promise<HalfWrittenAnswer> {
    const answer = (await this.at(place)).change(words, seen);
    if (!answer.isTaken) return answer;
    for (const [name, value] of Object.entries(words)) {
      const path = join(this.folder, `${hash(place)}-${hash(name)}.json`);
      // Last in the list of what is saved: what took its place is there before anything goes.
      this.unsaved.delete(path);
      this.unsaved.set(path, { version: VERSION, place, name, value });
    }
    for (const listener of this.listeners) listener(place, answer, writer);
    return answer;
  }

  /** What is new first: words that went from one place to another are never in none. */
  async save(place?: string): Promise<void> {
    const entries = [...this.unsaved].filter(([, words]) => place === undefined || words.place === place);
    await Promise.all(entries.filter(([, { value }]) => value !== null).map((entry) => this.saveOne(...entry)));
    await Promise.all(entries.filter(([, { value }]) => value === null).map((entry) => this.saveOne(...entry)));
  }

  /** Everything that is written anywhere. Fails when a newer version has written more than can be told here. */
  async readAll(): Promise<readonly { readonly place: string; readonly words: HalfWritten }[]> {
    const stored = await this.readFiles('');
    if (this.ofNewerVersion.size > 0) throw new Error(NEWER);
    const places = new Set([...stored.map(({ place }) => place), ...this.places.keys()]);
    return Promise.all([...places].map(async (place) => ({ place, words: (await this.read(place)).words })));
  }

  private async saveOne(path: string, words: StoredWords): Promise<void> {
    // Another save may have been faster, with something newer.
    if (this.unsaved.get(path) !== words) return;
    if (!this.ofNewerVersion.has(path)) await write(path, words);
    if (this.unsaved.get(path) === words) this.unsaved.delete(path);
  }

  private at(place: string): Promise<HalfWrittenPlace> {
    const known = this.places.get(place);
    if (known) return known;
    const read = this.readFiles(`${hash(place)}-`).then(
      (stored) => new HalfWrittenPlace(Object.fromEntries(stored.map(({ name, value }) => [name, value]))),
    );
    this.places.set(place, read);
    // The disk may answer the next time.
    read.catch(() => this.places.delete(place));
    return read;
  }

  private async readFiles(start: string): Promise<StoredWords[]> {
    const files = await readdir(this.folder).catch(() => []);
    const names = new Set(files.map((file) => file.replace(/\.bak$/, '')));
    const own = [...names].filter((name) => name.startsWith(start) && name.endsWith('.json'));
    const read = await Promise.all(own.map((name) => this.readFile(join(this.folder, name))));
    return read.filter((words) => words !== undefined);
  }

  private async readFile(path: string): Promise<StoredWords | undefined> {
    const reading = await readStoredFile(path, { version: VERSION, isSound: isStoredWords });
    if (reading.state === 'sound') return reading.value;
    if (reading.state === 'newer') {
      this.report(NEWER);
      this.ofNewerVersion.add(path);
    }
    if (reading.state === 'damaged') this.report(DAMAGED);
    return undefined;
  }
}

const NEWER =
  'Half-written words were saved by a newer version of Corvelane. They stay as they are until it runs again; what you write instead is forgotten when this version ends.';
const DAMAGED = 'Half-written words could not be read. The damaged file was kept in the folder "half-written".';

async function write(path: string, words: StoredWords): Promise<void> {
  if (words.value === null) await removeFileQueued(path);
  else await writeFileAtomicQueued(path, `${JSON.stringify(words)}\n`);
}

function isStoredWords(value: unknown): value is StoredWords {
  return (
    isRecord(value) &&
    value['version'] === VERSION &&
    typeof value['place'] === 'string' &&
    typeof value['name'] === 'string' &&
    'value' in value
  );
}

function hash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32);
}

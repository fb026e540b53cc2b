import { randomUUID } from 'node:crypto';
import { closeSync, fstatSync, fsyncSync, mkdirSync, openSync, rmSync, writeSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { codeOf } from '../caught-errors.ts';
import { inWords } from '../config/locked-file.ts';
import { isMark, SESSION_FORMAT_VERSION, withKnownParts } from './entries.ts';
import type { SessionEntry, SessionHeader, SessionLine, SessionMark, StoredQueuedMessage } from './entries.ts';
import { patientlySync } from '../patiently.ts';

type Unplaced<T> = T extends SessionEntry ? Omit<T, 'id' | 'parentId' | 'timestamp'> : never;
type Untimed<T> = T extends SessionMark ? Omit<T, 'timestamp'> : never;

/** So much is parsed in one go: about 20 ms, so that windows stay alive while a long thread is read. */
const SLICE_BYTES = 3_000_000;

const NOTHING_ARRIVING = { text: '', timestamp: '' };

/** One session's file with an index of what it says. Only the holder of the session's lease may append. */
export class SessionFile {
  path: string;
  header: SessionHeader;
  /** In the order they were written; entries of other branches are among them. */
  entries: SessionEntry[] = [];
  leafId: string | null = null;
  /** The entries behind which something stands that can't be read; null for the beginning. It stays in the file. */
  readonly damagedBehind = new Set<string | null>();
  title = '';
  model: { provider: string; modelId: string } | undefined;
  thinkingLevel: string | undefined;
  archivedAt: string | undefined;
  /** When something was last said. */
  updatedAt: string;

  private waiting: readonly StoredQueuedMessage[] = [];
  /** What the file knows of an answer that has not become a message yet. */
  private arriving = NOTHING_ARRIVING;
  private readonly byId = new Map<string, SessionEntry>();
  private size = 0;
  /** The file ends in the middle of a line, as after a crash: the next line must not be glued to it. */
  private endsOpen = false;
  /** What there is of that line. */
  private torn = '';
  private descriptor: number | undefined;
  private reading: Promise<void> | undefined;
  private lost = false;

  private constructor(path: string, header: SessionHeader) {
    this.path = path;
    this.header = header;
    this.updatedAt = header.createdAt;
  }

  /** `entries` is what the new session begins with: a whole branch of another one. */
  static create(
    path: string,
    session: { id: string; cwd: string },
    entries: readonly SessionEntry[] = [],
  ): SessionFile {
    const createdAt = new Date().toISOString();
    const header: SessionHeader = { type: 'session', version: SESSION_FORMAT_VERSION, ...session, createdAt };
    mkdirSync(dirname(path), { recursive: true });
    const file = new SessionFile(path, header);
    file.descriptor = openSync(path, 'ax', 0o600);
    try {
      file.write(header, ...entries);
    } catch (error) {
      file.discard();
      throw error;
    }
    for (const entry of entries) file.index(entry);
    return file;
  }

  static async open(path: string): Promise<SessionFile> {
    const file = new SessionFile(path, { type: 'session', version: 0, id: '', cwd: '', createdAt: '' });
    await file.refresh();
    const [first] = file.entries;
    if (!file.header.id && !first) throw damaged(path);
    // Only the first line is damaged: the file's name tells whose thread it is.
    if (!file.header.id && first) {
      const id = basename(path, '.jsonl');
      file.header = { ...file.header, version: SESSION_FORMAT_VERSION, id, createdAt: first.timestamp };
      file.updatedAt ||= first.timestamp;
    }
    return file;
  }

  get writtenByNewerRuntime(): boolean {
    return this.header.version > SESSION_FORMAT_VERSION;
  }

  /** A message that was delivered just before a crash may still stand in the last list. */
  get queue(): StoredQueuedMessage[] {
    return this.waiting.filter((message) => !this.byId.has(message.id));
  }

  /** The last line is cut off. While another process writes, it is only on its way. */
  get hasTornEnd(): boolean {
    return this.descriptor === undefined && saysSomething(this.torn);
  }

  /** How many bytes of the file are known here. */
  get knownSize(): number {
    return this.size;
  }

  entry(id: string | null): SessionEntry | undefined {
    return id === null ? undefined : this.byId.get(id);
  }

  /** The conversation that ends at `leafId`, oldest first. */
  branch(leafId: string | null = this.leafId): SessionEntry[] {
    const branch: SessionEntry[] = [];
    for (let entry = this.entry(leafId); entry; entry = this.entry(entry.parentId)) {
      branch.push(entry);
      if (branch.length > this.entries.length) throw damaged(this.path);
    }
    return branch.toReversed();
  }

  append(entry: Unplaced<SessionEntry>, id: string = randomUUID(), timestamp = new Date().toISOString()): SessionEntry {
    const placed = {
      ...entry,
      id: this.byId.has(id) ? randomUUID() : id,
      parentId: this.leafId,
      timestamp,
    } as SessionEntry;
    this.write(placed);
    this.index(placed);
    return placed;
  }

  mark(mark: Untimed<SessionMark>): void {
    const line = { ...mark, timestamp: new Date().toISOString() } as SessionMark;
    this.write(line);
    this.index(line);
  }

  /** Notes how far an answer has come. When the program is killed, this is all there is of it. */
  noteArriving(text: string): void {
    const known = this.arriving.text;
    if (text === known) return;
    const start = text.startsWith(known) ? known.length : 0;
    this.mark({ type: 'arriving', start, text: text.slice(start) });
  }

  /** An answer that was cut off together with its program, while nobody has taken it into the conversation yet. */
  get hasCutOffAnswer(): boolean {
    return this.arriving.text.trim() !== '';
  }

  /** Makes it an answer that was stopped: it can be read, and the conversation goes on from it. */
  keepCutOffAnswer(): void {
    if (!this.hasCutOffAnswer) return;
    const { text, timestamp } = this.arriving;
    const { provider, modelId } = this.model ?? { provider: '', modelId: '' };
    const content = [{ type: 'text' as const, text }];
    const message = { role: 'assistant', provider, modelId, content, stopReason: 'aborted' } as const;
    this.append({ type: 'message', message }, randomUUID(), timestamp);
  }

  /** What was said to a run that is over waits for the user like any other message, and goes with no later one. */
  settleQueue(): void {
    const { queue } = this;
    if (queue.some(({ mode }) => mode === 'steer')) this.mark({ type: 'queue', messages: queue.map(asFollowUp) });
  }

  /** Makes sure that what was appended outlives a power cut. */
  flush(): void {
    if (this.descriptor !== undefined) fsyncSync(this.descriptor);
  }

  /** Another process writes the file now: from here on this one must not. */
  lose(): void {
    this.lost = true;
    this.release();
  }

  /** This process has the right to write again; what the other one wrote comes with the next `refresh`. */
  regain(): void {
    this.lost = false;
  }

  /** Gives the file back to others; the next append opens it again. */
  release(): void {
    const { descriptor } = this;
    if (descriptor === undefined) return;
    this.descriptor = undefined;
    try {
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
  }

  /** For a session that could not begin. */
  discard(): void {
    if (this.descriptor !== undefined) closeSync(this.descriptor);
    this.descriptor = undefined;
    patientlySync(() => rmSync(this.path, { force: true }));
  }

  /** Reads what another process wrote since. Not needed, and not done, while this process is writing. */
  async refresh(): Promise<void> {
    // One that is under way may have looked before the last line was written.
    while (this.reading) await this.reading.catch(() => {});
    if (this.descriptor !== undefined) return;
    this.reading = this.readOn().finally(() => (this.reading = undefined));
    await this.reading;
  }

  private async readOn(): Promise<void> {
    const handle = await open(this.path, 'r').catch((error: unknown) => {
      if (codeOf(error) === 'ENOENT') throw new Error(`The file of this conversation is missing: ${this.path}`);
      throw error;
    });
    try {
      const known = this.size;
      const { size } = await handle.stat();
      // This process has written since it asked, so it knows all there is, and `size` is out of date.
      if (this.size !== known || size === known) return;
      if (size < this.size) this.forget();
      const start = this.size;
      const bytes = Buffer.allocUnsafe(size - start);
      let filled = 0;
      while (filled < bytes.length) {
        const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, start + filled);
        if (bytesRead === 0) break;
        filled += bytesRead;
      }
      await this.readLines(bytes.subarray(0, filled));
    } finally {
      await handle.close();
    }
  }

  private async readLines(bytes: Buffer): Promise<void> {
    let sliceEnd = SLICE_BYTES;
    let from = 0;
    while (from < bytes.length) {
      const newline = bytes.indexOf(10, from);
      const to = newline === -1 ? bytes.length : newline;
      const text = bytes.toString('utf8', from, to);
      const line = parseLine(text);
      // A half line may still be on its way from a process that is writing: it is read again next time.
      this.torn = line || newline !== -1 ? '' : text;
      if (newline === -1 && !line) {
        this.endsOpen = true;
        return;
      }
      if (line) this.index(line);
      else if (saysSomething(text)) this.damagedBehind.add(this.leafId);
      this.endsOpen = newline === -1;
      const next = newline === -1 ? to : newline + 1;
      this.size += next - from;
      from = next;
      if (from > sliceEnd) {
        sliceEnd = from + SLICE_BYTES;
        await nextTurn();
      }
    }
  }

  private index(line: SessionLine | SessionHeader): void {
    if (line.type === 'session') {
      this.header = line;
      this.updatedAt = line.createdAt;
    } else if (isMark(line)) {
      if (line.type === 'queue') this.waiting = line.messages;
      else if (line.type === 'arriving') this.goOnArriving(line);
      else if (line.type === 'archive') this.archivedAt = line.archivedAt ?? undefined;
      else if (line.target === null || this.byId.has(line.target)) this.leafId = line.target;
    } else if (line.id && !this.byId.has(line.id)) {
      // Behind a line that was damaged the conversation goes on: everything before it would be out of sight.
      const placed = line.parentId === null || this.byId.has(line.parentId) ? line : { ...line, parentId: this.leafId };
      const entry = withKnownParts(placed);
      this.entries.push(entry);
      this.byId.set(entry.id, entry);
      this.leafId = entry.id;
      if (line.type === 'message') {
        // A conversation that branched off another one begins with older messages.
        if (line.timestamp > this.updatedAt) this.updatedAt = line.timestamp;
        this.arriving = NOTHING_ARRIVING;
      } else if (line.type === 'session_info') this.title = line.title;
      else if (line.type === 'model_change') this.model = { provider: line.provider, modelId: line.modelId };
      else if (line.type === 'thinking_level_change') this.thinkingLevel = line.level;
    }
  }

  private goOnArriving({ start, text, timestamp }: Extract<SessionMark, { type: 'arriving' }>): void {
    const known = this.arriving.text;
    // Behind a damaged line the answer ends: with a hole in it, it might say the opposite.
    if (start <= known.length) this.arriving = { text: known.slice(0, start) + text, timestamp };
  }

  private forget(): void {
    this.size = 0;
    this.entries = [];
    this.byId.clear();
    this.damagedBehind.clear();
    this.leafId = null;
    this.title = '';
    this.model = undefined;
    this.thinkingLevel = undefined;
    this.archivedAt = undefined;
    this.waiting = [];
    this.arriving = NOTHING_ARRIVING;
  }

  private write(...lines: readonly (SessionLine | SessionHeader)[]): void {
    if (this.lost) throw new Error('Another program has taken over this conversation.');
    inWords('This conversation', () => this.writeLines(lines));
  }

  private writeLines(lines: readonly (SessionLine | SessionHeader)[]): void {
    if (this.descriptor === undefined) {
      this.descriptor = openSync(this.path, 'a');
      // Bytes beyond the last line that was understood are the torn end of a killed writer.
      const { size } = fstatSync(this.descriptor);
      if (size !== this.size) {
        this.endsOpen = true;
        if (saysSomething(this.torn)) this.damagedBehind.add(this.leafId);
        this.torn = '';
      }
      this.size = size;
    }
    const bytes = Buffer.from(`${this.endsOpen ? '\n' : ''}${lines.map((line) => JSON.stringify(line)).join('\n')}\n`);
    this.endsOpen = true;
    let written = 0;
    while (written < bytes.length) {
      const step = writeSync(this.descriptor, bytes, written);
      written += step;
      this.size += step;
    }
    this.endsOpen = false;
  }
}

export function asFollowUp<Message extends { mode: string }>(message: Message): Message & { mode: 'followUp' } {
  return { ...message, mode: 'followUp' };
}

function damaged(path: string): Error {
  return new Error(
    `The conversation's file is damaged. Bring it back from a backup, or begin a new conversation: ${path}`,
  );
}

/** Of an answer that was arriving the next line said more. */
function saysSomething(damagedLine: string): boolean {
  return damagedLine.trim() !== '' && !damagedLine.startsWith('{"type":"arriving"');
}

function parseLine(text: string): SessionLine | SessionHeader | undefined {
  try {
    const line: unknown = JSON.parse(text);
    return typeof line === 'object' && line !== null && 'type' in line ? (line as SessionLine) : undefined;
  } catch {
    return undefined;
  }
}

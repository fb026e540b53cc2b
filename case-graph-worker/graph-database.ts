/*
 * Keeps the cases of one owner in an SQLite file and answers reads and writes about them. A write
 * is judged against what is known of its case, from memory or from the file, and is stored in one
 * transaction together with a receipt, so that a repeated command gets its old answer. Reads send
 * their lines in pieces ahead of the answer. After writes, and when it is closed, the file is
 * copied beside itself, and a file deleted while it is open is put back. Connection, prepared
 * statements and remembered cases are shared by all requests, so these must come one after
 * another.
 */
import { existsSync } from 'node:fs';
import type { DatabaseSyncInstance as Database, StatementSyncInstance as Statement } from '@photostructure/sqlite';
import { copiedAt, copyDatabase } from './database-copy.ts';
import { type Incoming, type IncomingLists, judgeWrite } from './judge-write.ts';
import type { KnownCase } from './known-case.ts';
import {
  type CaseHead,
  type CaseWrite,
  type GraphList,
  graphLists,
  type Piece,
  type Receipt,
  type WriteAnswer,
} from './messages.ts';
import { bringBack, isEmpty, isStored, openDatabase } from './open-database.ts';
import { recordText } from './record-text.ts';
import {
  knownAfter,
  readKnownLists,
  type Run,
  scopedId,
  storedText,
  storedTexts,
  writeChanges,
} from './stored-rows.ts';

/** Sends pieces ahead of the answer, and gives the connection time to take them. */
export type SendPieces = (pieces: readonly Piece[]) => Promise<void>;

/** Few, because a case of many years takes tens of megabytes. */
const maxKnownCases = 3;
const copyEveryMs = 10 * 60_000;
/**
 * 524288 bytes. Lists are sent once they reach this size, and records are cut at it.
 */
const pieceBytes = 512 * 1024;
const lineBreak = Buffer.from('\n');

/** The file that holds all cases of one owner. One request at a time may use it. */
export class GraphDatabase {
  private readonly path: string;
  /**
   * The promise and not the database, so that callers who come during the opening wait for the
   * same one.
   */
  private opening: Promise<Database> | undefined;
  /**
   * By their SQL text. They belong to one connection and have to be dropped with it.
   */
  private statements = new Map<string, Statement>();
  /**
   * In order of use, with the case used longest ago first; remember keeps it so.
   */
  private readonly known = new Map<string, KnownCase>();
  private readonly restored: ((from: Date) => void) | undefined;
  private copying: Promise<void> | undefined;
  /**
   * True when a write came after the last copy was begun, or when that copy failed. Closing makes
   * a copy only then.
   */
  private hasNews = false;

  /** `restored` is told when a damaged file had to give way to its copy, and from when that is. */
  constructor(path: string, restored?: (from: Date) => void) {
    this.path = path;
    this.restored = restored;
  }

  /** A failed opening is remembered: what is wrong with the file has to be looked at first. */
  private open(): Promise<Database> {
    return (this.opening ??= openDatabase(this.path, this.restored));
  }

  /** For reading: a file that was made by a look into it would count as the owner's graph, and hold none of his cases. */
  private async openStored(): Promise<Database | undefined> {
    // An opening that has begun counts too, even if it failed: its error is then told, instead of
    // an answer that there is nothing.
    return this.opening || isStored(this.path) ? this.open() : undefined;
  }

  /** Makes the file when there is none, as the first write does. */
  async create(): Promise<void> {
    await this.open();
  }

  async isEmpty(): Promise<boolean> {
    const database = await this.openStored();
    return !database || isEmpty(database);
  }

  /** For writing: what is saved must be there after a restart. */
  private async openInPlace(): Promise<Database> {
    const database = await this.open();
    // On some systems an open connection goes on working after its file was deleted. Without this
    // look, a write would succeed and be gone after the restart.
    if (existsSync(this.path)) return database;
    // A running copy reads from the same connection, so it has to end before that is replaced.
    await this.copying;
    await bringBack(database, this.path);
    // Statements of the old connection can't be used with the one that is opened next.
    this.statements.clear();
    this.opening = undefined;
    return this.open();
  }

  async readCase(
    caseId: string,
    command: string | undefined,
    only: readonly GraphList[] | undefined,
    send: SendPieces,
  ): Promise<CaseHead | undefined> {
    const database = await this.openStored();
    const head = database && this.head(database, caseId);
    if (!head) return undefined;
    if (!only) {
      // Read even when the asker has it already, so that a missing record fails before anything is
      // sent. It is sent only if the asker's command isn't the last one.
      const record = this.record(database, caseId);
      if (head.command !== command) await sendRecord(record, send);
    }
    for (const list of only ?? graphLists) {
      let lines: Uint8Array[] = [];
      let bytes = 0;
      // Sends whole lines only, so that each piece can be parsed by itself. Two lines of 300 KiB
      // go out together as one piece of 600 KiB, since the size is looked at after a line is
      // added.
      const sendLines = async () => {
        if (lines.length > 0) await send([{ list, text: Buffer.concat(lines) }]);
        lines = [];
        bytes = 0;
      };
      for (const text of storedTexts(database, list, caseId)) {
        lines.push(text, lineBreak);
        bytes += text.length;
        if (bytes >= pieceBytes) await sendLines();
      }
      // What is left below the limit. A list without lines sends nothing.
      await sendLines();
    }
    return head;
  }

  async readMatter(caseId: string, send: SendPieces): Promise<string | undefined> {
    const database = await this.openStored();
    const head = database && this.head(database, caseId);
    if (head) await sendRecord(this.record(database, caseId), send);
    return head?.command;
  }

  async listMatters(): Promise<{ entries: string[]; damaged: string[] }> {
    const database = await this.openStored();
    // Without a file there are no rows, and both lists of the answer are empty.
    const rows = (database?.prepare(`SELECT id, payload FROM CaseEntry`).all() ?? []) as {
      id: string;
      payload: string;
    }[];
    // Parsed only to see whether it can be; the stored text itself is handed on. The text 'null'
    // counts as damaged as well, since an entry has to be something.
    const isSound = ({ payload }: { payload: string }) => {
      try {
        return JSON.parse(payload) !== null;
      } catch {
        return false;
      }
    };
    return {
      entries: rows.filter(isSound).map(({ payload }) => payload),
      damaged: rows.filter((row) => !isSound(row)).map(({ id }) => id),
    };
  }

  async putCase(write: CaseWrite, incoming: IncomingWrite): Promise<WriteAnswer> {
    const database = await this.openInPlace();
    if (write.entry.id !== write.caseId || !write.commandId || !write.signature) throw new Error('案件图提交标识无效');
    // Takes the right to write at the start, so the transaction doesn't read first and then fail
    // to get it.
    database.exec('BEGIN IMMEDIATE');
    try {
      // There is no await between BEGIN and COMMIT. Otherwise another request could run on this
      // connection and become part of the transaction.
      const answer = this.write(database, write, incoming);
      // A repeated or stale write has changed nothing.
      database.exec('COMMIT');
      // Before the copy is begun, because copy sets this back to false at its start.
      this.hasNews = true;
      // Without a copy copiedAt is 0, so the first write begins one at once. With a copy 11
      // minutes old, 660000 is more than 600000 and a new one begins; after 9 minutes none does.
      // The answer doesn't wait for it.
      if (Date.now() - copiedAt(this.path) > copyEveryMs) this.copy(database).catch(console.error);
      return answer;
    } catch (error) {
      // What was remembered may have grown already.
      this.known.delete(write.caseId);
      try {
        database.exec('ROLLBACK');
      } catch {
        // After some failures, a full disk for example, it is undone already.
      }
      // The first error is the one that explains the failure, so it is passed on and not the one
      // of the ROLLBACK.
      throw error;
    }
  }

  /** What fails is tried again after the next write; the work goes on meanwhile. */
  private copy(database: Database): Promise<void> {
    const copy = async () => {
      // Set before copying, not after: a write that comes meanwhile sets it to true again, and
      // that must not be lost.
      this.hasNews = false;
      try {
        await copyDatabase(database, this.path);
      } catch (error) {
        this.hasNews = true;
        // One that was deleted is put back by the next write.
        if (existsSync(this.path)) console.error('[case-graph] the database could not be copied', error);
      }
    };
    // One copy at a time: whoever asks during one gets the promise of that one. It is cleared at
    // the end, after a failure too, so that the next call can begin another.
    return (this.copying ??= copy().finally(() => (this.copying = undefined)));
  }

  /** Reads ahead what a write of this case will be judged by. */
  async prepareWrite(caseId: string): Promise<void> {
    const database = await this.openStored();
    const known = database && this.recall(database, caseId);
    // A case that isn't stored leaves nothing to remember. One that is known already moves to the
    // end of the order and stays longer.
    if (known) this.remember(caseId, known);
  }

  private write(database: Database, write: CaseWrite, incoming: IncomingWrite): WriteAnswer {
    const { caseId, commandId, signature, currentCommit, baselineAt } = write;
    // Comes before all judging: the case may have moved on since, and a repeated command must get
    // its old answer all the same.
    const receipt = this.findReceipt(database, caseId, commandId);
    if (receipt) {
      if (receipt.signature !== signature) throw new Error('提交标识已用于不同内容');
      return { commit: receipt.commit };
    }
    const known = this.recall(database, caseId);
    // A write that names its predecessor may bring only what is new, so it fits only on exactly
    // that state. If the case isn't stored at all, the answer is 'stale' too.
    if (write.after !== undefined && write.after !== known?.command) return 'stale';
    // Throws when the write breaks a rule, before the first row is written. The function at the
    // end fetches a single stored text for it on demand.
    const changes = judgeWrite(known, write, incoming.lists, (list, id) => storedText(database, list, caseId, id));
    const record = recordText(incoming.record, known?.record);

    const run: Run = (sql, ...values) => void this.prepare(database, sql).run(...values);
    writeChanges(run, caseId, changes, known);
    // A case that is stored already gets only a new commit number; its baseline and layout version
    // stay as first written.
    run(
      `INSERT INTO CaseMeta (id, currentCommit, baselineAt, schemaVersion) VALUES (?, ?, ?, 1)
        ON CONFLICT (id) DO UPDATE SET currentCommit = excluded.currentCommit`,
      caseId,
      currentCommit,
      baselineAt,
    );
    // The cast stores the record as text, and record() casts it back to bytes when reading.
    run(
      `INSERT INTO Matter (id, caseId, payload) VALUES (?1, ?1, CAST(?2 AS TEXT))
        ON CONFLICT (id) DO UPDATE SET payload = excluded.payload`,
      caseId,
      record,
    );
    // The command kept here comes back as `command` of the head, and the `after` of a later write
    // is compared with it.
    run(
      `INSERT INTO CaseEntry (id, commandId, payload) VALUES (?, ?, ?)
        ON CONFLICT (id) DO UPDATE SET commandId = excluded.commandId, payload = excluded.payload`,
      caseId,
      commandId,
      JSON.stringify(write.entry),
    );
    // In the same transaction as the changes, so a command has a receipt only if its changes are
    // stored.
    run(
      `INSERT INTO Receipt (id, caseId, commandId, signature, "commit") VALUES (?, ?, ?, ?, ?)`,
      scopedId(caseId, commandId),
      caseId,
      commandId,
      signature,
      currentCommit,
    );
    // This happens before the COMMIT. Should that fail, putCase forgets the case again.
    this.remember(caseId, knownAfter(known, write, changes, record));
    return { commit: currentCommit };
  }

  async receipt(caseId: string, commandId: string): Promise<Receipt | undefined> {
    const database = await this.openStored();
    return database && this.findReceipt(database, caseId, commandId);
  }

  async getLayout(caseId: string): Promise<unknown> {
    const row = (await this.openStored())?.prepare('SELECT payload FROM Layout WHERE id = ?').get(caseId);
    return row && JSON.parse((row as { payload: string }).payload);
  }

  async saveLayout(caseId: string, layout: unknown): Promise<void> {
    const database = await this.openInPlace();
    // Looked for in CaseMeta, where each written case has its row, so that no layout is kept for a
    // case that isn't there.
    if (!database.prepare('SELECT id FROM CaseMeta WHERE id = ?').get(caseId)) throw new Error('案件不存在');
    database
      .prepare(
        `INSERT INTO Layout (id, caseId, payload) VALUES (?1, ?1, ?2)
          ON CONFLICT (id) DO UPDATE SET payload = excluded.payload`,
      )
      .run(caseId, JSON.stringify(layout));
  }

  async close({ bringsBack = true } = {}): Promise<void> {
    // An opening that failed leaves nothing to close, and its error was told to those who asked
    // for the database.
    const database = await this.opening?.catch(() => undefined);
    // Also forgets a failed opening, so the next request tries to open the file anew.
    this.opening = undefined;
    this.statements.clear();
    this.known.clear();
    if (!database) return;
    try {
      await this.copying;
      // With bringsBack false, the file is neither put back nor copied, only closed. Otherwise a
      // file that was deleted is put back here, since no later write will notice it.
      const isThere = !bringsBack || !(await bringBack(database, this.path));
      if (bringsBack && isThere && this.hasNews) await this.copy(database);
    } finally {
      // The connection may be closed by now. This stands in finally, so that a failure above
      // doesn't leave the file held.
      if (database.isOpen) database.close();
    }
  }

  private head(database: Database, caseId: string): CaseHead | undefined {
    // The left join keeps a case whose entry is missing; its head then comes without a command.
    const row = database
      .prepare(
        `SELECT currentCommit, baselineAt, schemaVersion, commandId AS command
          FROM CaseMeta LEFT JOIN CaseEntry USING (id) WHERE id = ?`,
      )
      .get(caseId) as (CaseHead & { schemaVersion: number }) | undefined;
    if (!row) return undefined;
    const { schemaVersion, ...head } = row;
    // The version is checked on reading the head, so a case of another layout is refused before
    // its lists are touched.
    if (schemaVersion !== 1) throw new Error('不支持的案件图格式');
    return head;
  }

  private record(database: Database, caseId: string): Uint8Array {
    // As bytes, because they are sent on as they are and needn't become a string in between.
    const row = database.prepare('SELECT CAST(payload AS BLOB) AS text FROM Matter WHERE id = ?').get(caseId);
    if (!row) throw new Error('案件图的兼容记录缺失，请保留数据库并联系支持');
    return (row as { text: Uint8Array }).text;
  }

  private findReceipt(database: Database, caseId: string, commandId: string): Receipt | undefined {
    const find = this.prepare(database, 'SELECT caseId, commandId, signature, "commit" FROM Receipt WHERE id = ?');
    const row = find.get(scopedId(caseId, commandId)) as Receipt | undefined;
    return row && { ...row };
  }

  /** What is stored of a case, from memory or from the file. */
  private recall(database: Database, caseId: string): KnownCase | undefined {
    // Memory first, which spares reading all lists of the case. What is read from the file here
    // isn't remembered yet; the callers decide on that.
    const known = this.known.get(caseId);
    if (known) return known;
    const head = this.head(database, caseId);
    return head && { ...head, ...readKnownLists(database, caseId), record: this.record(database, caseId) };
  }

  private remember(caseId: string, known: KnownCase): void {
    // A Map keeps a key at its old place when it is set again, so it is deleted first to move to
    // the end. With a, b and c known, using a gives b, c, a, and d then pushes out b.
    this.known.delete(caseId);
    this.known.set(caseId, known);
    const [oldest] = this.known.keys();
    if (oldest !== undefined && this.known.size > maxKnownCases) this.known.delete(oldest);
  }

  private prepare(database: Database, sql: string): Statement {
    const statement = this.statements.get(sql) ?? database.prepare(sql);
    this.statements.set(sql, statement);
    return statement;
  }
}

async function sendRecord(record: Uint8Array, send: SendPieces): Promise<void> {
  // Cut by bytes, which can fall into the middle of a character: the receiver has to join the
  // pieces before decoding them. The parts are views of the record and not copies.
  for (let start = 0; start < record.length; start += pieceBytes) {
    await send([{ list: 'matter', text: record.subarray(start, start + pieceBytes) }]);
  }
}

/** What comes for one write. It is read while the rest is still on its way. */
export class IncomingWrite {
  readonly record: Piece[] = [];
  /**
   * Each list is there from the start, and stays empty when nothing comes for it.
   */
  readonly lists = Object.fromEntries(graphLists.map((list) => [list, [] as unknown[]])) as unknown as IncomingLists;

  add(pieces: readonly Piece[]): this {
    for (const piece of pieces) {
      if (piece.list === 'matter') {
        this.record.push(piece);
        continue;
      }
      const list = this.lists[piece.list] as Incoming<unknown>[];
      // The value is for judging, the text for storing it as it came. Each line must be whole
      // within its piece, or JSON.parse throws here.
      for (const text of linesOf(piece.text)) list.push({ value: JSON.parse(text.toString()), text });
    }
    return this;
  }
}

function* linesOf(text: Uint8Array): Generator<Buffer> {
  // A view of the same memory, made for the indexOf and toString of Buffer. The offset matters,
  // since the piece may be part of a larger buffer.
  const bytes = Buffer.from(text.buffer, text.byteOffset, text.byteLength);
  // JSON escapes line breaks within strings, so a bare one ends a record. Empty lines are skipped
  // and the last line needs no break: 'a', two breaks and 'b' give 'a' and 'b', with start going
  // from 0 to 2, 3 and 5.
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(0x0a, start);
    const last = end < 0 ? bytes.length : end;
    if (last > start) yield bytes.subarray(start, last);
    start = last + 1;
  }
}

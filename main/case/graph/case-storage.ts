import { randomUUID } from 'node:crypto';
import type { Matter } from '../../../common/case.ts';
import type { CaseGraphState } from '../../../common/graph-records.ts';
import { compareTexts } from '../../../base/compare-texts.ts';
import {
  type CaseHead,
  type CaseWrite,
  type GraphList,
  graphLists,
  type GraphRecord,
  type Piece,
  type StoredCase,
  type WriteAnswer,
} from '../../../case-graph-worker/messages.ts';
import { type CaseEntry, caseEntry } from '../record/case-entry.ts';
import { encodeRecord, parseRecord } from '../record/record-encoding.ts';
import { inTurns, newRecords, recordLines, signed, wholeGraph } from './graph-pieces.ts';
import type { GraphWorkerClient } from './graph-worker-client.ts';
import { damaged, parseLines } from './record-lines.ts';
import { placesOf, placesWithin, recordPieces, type TextPlaces } from './record-pieces.ts';

export interface PutCaseInput extends StoredCase {
  commandId: string;
  /** Tells this content from another one under the same command. Without it, what is sent does. */
  signature?: string;
  /** The commit that has to be the stored one; -1 when the case must not be stored yet. */
  expectedCommit?: number;
}

/** What the process has of a case, as it was last read or written. */
interface Remembered {
  /** The last command that wrote the case. */
  command: string;
  matter: Matter;
  places: TextPlaces;
  /** Present when the graph was read too. */
  stored?: StoredCase;
}

/** Few, because a case of many years takes hundreds of megabytes. */
const maxRemembered = 4;

/**
 * The cases of one owner as they are stored. Nobody else writes them, so what was read or written last is answered from
 * memory, as the same objects, and a write sends only what is new.
 */
export class CaseStorage {
  private readonly database: GraphWorkerClient;
  private readonly remembered = new Map<string, Remembered>();
  private readonly reading = new Map<string, Promise<unknown>>();
  /** How often each case was written or forgotten: a reading that was overtaken isn't remembered. */
  private readonly changes = new Map<string, number>();
  private entries: Promise<Map<string, CaseEntry>> | undefined;

  constructor(database: GraphWorkerClient) {
    this.database = database;
  }

  /** All cases, the last changed first. One whose entry is damaged is missing. */
  async list(): Promise<CaseEntry[]> {
    this.entries ??= this.readEntries().catch((error: unknown) => {
      this.entries = undefined;
      throw error;
    });
    const entries = [...(await this.entries).values()];
    return entries.sort((one, other) => compareTexts(other.summary.updatedAt, one.summary.updatedAt));
  }

  async readMatter(id: string): Promise<Matter | undefined> {
    const known = this.recall(id);
    return known ? known.matter : this.once(`record ${id}`, () => this.readRecord(id));
  }

  async readState(id: string): Promise<StoredCase | undefined> {
    return this.recall(id)?.stored ?? this.once(`case ${id}`, () => this.readCase(id));
  }

  /** A failure that leaves open whether the write was stored is settled before anybody hears of it. */
  async write(input: PutCaseInput): Promise<{ commit: number }> {
    const { matter, graph, commandId } = input;
    const texts = await encodeRecord(matter);
    const attempt = { ...input, signature: input.signature ?? '' };
    try {
      let answer = await this.send(attempt, texts, this.recall(matter.id));
      // Another write came between, or the process was started anew on another file.
      if (answer === 'stale') answer = await this.send(attempt, texts, undefined);
      if (answer === 'stale') throw new Error(outdated);
      this.forget(matter.id);
      this.remember(matter.id, { command: commandId, matter, places: placesOf(texts), stored: { matter, graph } });
      (await this.entries)?.set(matter.id, caseEntry(matter));
      return answer;
    } catch (error) {
      this.forget(matter.id);
      this.entries = undefined;
      const receipt = await this.database.call('receipt', [matter.id, commandId]).catch(() => undefined);
      if (receipt && receipt.signature === attempt.signature) return { commit: receipt.commit };
      throw error;
    }
  }

  /**
   * Changes what agents were granted. The rest of the case isn't read, so this is quick, and one whose record is damaged
   * doesn't keep an account from being changed. `revise` is given a graph without nodes and relations.
   */
  async changeGrants(entry: CaseEntry, revise: (graph: CaseGraphState) => CaseGraphState): Promise<void> {
    const { id } = entry;
    let lists = emptyLists();
    const head = await this.database.call('readCase', [id, undefined, ['grants']], () => ({
      onPieces: collectLists((lists = emptyLists())),
    }));
    if (!head) return;
    const before = graphOf(id, head, lists);
    const changes = newRecords(before, revise(before)) ?? new Map();
    const { command, ...unchanged } = head;
    const write: CaseWrite = {
      caseId: id,
      commandId: randomUUID(),
      signature: '',
      expectedCommit: head.currentCommit,
      after: command,
      entry,
      ...unchanged,
    };
    const answer = await this.put(write, () => recordLines(changes));
    this.forget(id);
    if (answer === 'stale') throw new Error(outdated);
  }

  /** The next reading asks the file again. */
  forget(id: string): void {
    this.remembered.delete(id);
    this.changes.set(id, (this.changes.get(id) ?? 0) + 1);
  }

  private async send(
    input: PutCaseInput & { signature: string },
    texts: readonly Uint8Array[],
    before: Remembered | undefined,
  ): Promise<WriteAnswer> {
    const { graph, commandId, expectedCommit } = input;
    const changes = before?.stored && newRecords(before.stored.graph, graph);
    const write: CaseWrite = {
      caseId: graph.caseId,
      commandId,
      signature: input.signature,
      ...(expectedCommit !== undefined && { expectedCommit }),
      ...(changes && { after: before!.command }),
      entry: caseEntry(input.matter),
      currentCommit: graph.currentCommit,
      baselineAt: graph.baselineAt,
    };
    const pieces = function* () {
      yield* recordPieces(texts, changes ? before!.places : new Map());
      yield* recordLines(changes ?? wholeGraph(graph));
    };
    try {
      return await this.put(write, pieces);
    } finally {
      input.signature = write.signature;
    }
  }

  /** The write itself is sent last. When it has no signature, it gets that of the pieces which went ahead. */
  private put(write: CaseWrite, pieces: () => Iterable<Piece>): Promise<WriteAnswer> {
    const sign = (signature: string) => void (write.signature = signature);
    const { signature } = write;
    return this.database.call('putCase', [write], () => ({
      pieces: inTurns(signature ? pieces() : signed(pieces(), sign)),
    }));
  }

  private async readEntries(): Promise<Map<string, CaseEntry>> {
    const { entries, damaged } = await this.database.call('listMatters', []);
    if (damaged.length > 0)
      console.error(`[case-graph] damaged cases are missing from the list: ${damaged.join(', ')}`);
    return new Map(entries.map((text) => JSON.parse(text) as CaseEntry).map((entry) => [entry.id, entry]));
  }

  private async readRecord(id: string): Promise<Matter | undefined> {
    const isCurrent = this.observe(id);
    let texts: Uint8Array[] = [];
    const command = await this.database.call('readMatter', [id], () => ({
      onPieces: collectRecord((texts = [])),
    }));
    if (command === undefined) return undefined;
    const record = await parseText(texts);
    if (isCurrent()) this.remember(id, { command, ...record });
    return record.matter;
  }

  private async readCase(id: string): Promise<StoredCase | undefined> {
    const isCurrent = this.observe(id);
    const known = this.recall(id);
    let texts: Uint8Array[] = [];
    let lists = emptyLists();
    let reading: ReturnType<typeof parseText> | undefined;
    const head = await this.database.call('readCase', [id, known?.command], () => {
      texts = [];
      lists = emptyLists();
      reading = undefined;
      const takeRecord = collectRecord(texts);
      const takeLists = collectLists(lists);
      return {
        onPieces(pieces) {
          takeRecord(pieces);
          // The record comes first. It is read while the process still fetches the rest.
          if (!reading && texts.length > 0 && pieces.some(({ list }) => list !== 'matter')) {
            reading = parseText(texts);
            reading.catch(() => undefined);
          }
          takeLists(pieces);
        },
      };
    });
    if (!head) return undefined;
    const record = known && known.command === head.command ? known : await (reading ?? parseText(texts));
    const stored = { matter: record.matter, graph: graphOf(id, head, lists) };
    if (isCurrent()) this.remember(id, { ...record, command: head.command, stored });
    return stored;
  }

  /** Tells later whether the case is still as it was now. */
  private observe(id: string): () => boolean {
    const before = this.changes.get(id);
    return () => this.changes.get(id) === before;
  }

  private recall(id: string): Remembered | undefined {
    const known = this.remembered.get(id);
    if (known) this.remember(id, known);
    return known;
  }

  private remember(id: string, known: Remembered): void {
    this.remembered.delete(id);
    this.remembered.set(id, known);
    const [oldest] = this.remembered.keys();
    if (oldest !== undefined && this.remembered.size > maxRemembered) this.remembered.delete(oldest);
  }

  /** Callers that ask at the same time share one reading. */
  private once<Value>(key: string, read: () => Promise<Value>): Promise<Value> {
    let running = this.reading.get(key) as Promise<Value> | undefined;
    if (!running) {
      running = read().finally(() => this.reading.delete(key));
      this.reading.set(key, running);
    }
    return running;
  }
}

type Lists = Record<GraphList, GraphRecord[]>;

const emptyLists = () => Object.fromEntries(graphLists.map((list) => [list, [] as GraphRecord[]])) as Lists;

function graphOf(caseId: string, { currentCommit, baselineAt }: CaseHead, lists: Lists): CaseGraphState {
  return { schemaVersion: 1, caseId, currentCommit, baselineAt, ...lists } as CaseGraphState;
}

function collectLists(lists: Lists): (pieces: readonly Piece[]) => void {
  return (pieces) => {
    for (const piece of pieces) {
      if (piece.list !== 'matter')
        for (const record of parseLines(piece.list, piece.text)) lists[piece.list].push(record);
    }
  };
}

function collectRecord(texts: Uint8Array[]): (pieces: readonly Piece[]) => void {
  return (pieces) => {
    for (const piece of pieces) if (piece.list === 'matter' && 'text' in piece) texts.push(piece.text);
  };
}

const outdated = '案件图已更新，请刷新后重试';

async function parseText(texts: readonly Uint8Array[]): Promise<Pick<Remembered, 'matter' | 'places'>> {
  const text = Buffer.concat(texts);
  try {
    const matter = (await parseRecord(text)) as Matter;
    return { matter, places: placesWithin(text, await encodeRecord(matter)) };
  } catch (error) {
    throw new Error(damaged, { cause: error });
  }
}

import { createHash } from 'node:crypto';
import type { CaseGraphState } from '../../../common/graph-records.ts';
import { type GraphList, graphLists, type GraphRecord, type Piece } from '../../../case-graph-worker/messages.ts';
import { lineOf } from './record-lines.ts';

const pieceBytes = 512 * 1024;
/** A Chinese sign takes three bytes. */
const pieceLength = pieceBytes / 2;

/**
 * The records in which a graph differs from the one it grew from, or nothing when it didn't grow from it. Unchanged
 * records are the same objects in both.
 */
export function newRecords(
  before: CaseGraphState,
  graph: CaseGraphState,
): Map<GraphList, readonly GraphRecord[]> | undefined {
  const changes = new Map<GraphList, readonly GraphRecord[]>();
  for (const list of graphLists) {
    const known: readonly GraphRecord[] = before[list];
    const records: readonly GraphRecord[] = graph[list];
    if (known === records) continue;
    const changed: GraphRecord[] = [];
    for (let index = 0; index < known.length; index++) {
      const record = records[index];
      if (record === known[index]) continue;
      if (record?.id !== known[index]!.id) return undefined;
      changed.push(record);
    }
    changes.set(list, [...changed, ...records.slice(known.length)]);
  }
  return changes;
}

/** Records as texts, one on each line, in pieces. Each is made when it is taken. */
export function* recordLines(lists: ReadonlyMap<GraphList, readonly GraphRecord[]>): Generator<Piece> {
  for (const [list, records] of lists) {
    let lines: string[] = [];
    let length = 0;
    for (const [index, record] of records.entries()) {
      const line = lineOf(record);
      lines.push(line);
      length += line.length;
      if (length < pieceLength && index < records.length - 1) continue;
      yield { list, text: Buffer.from(lines.join('\n')) };
      lines = [];
      length = 0;
    }
  }
}

export function wholeGraph(graph: CaseGraphState): Map<GraphList, readonly GraphRecord[]> {
  return new Map(graphLists.map((list) => [list, graph[list]]));
}

/** Small pieces together, large ones one after another. Everybody else has a turn after each. */
export async function* inTurns(pieces: Iterable<Piece>): AsyncGenerator<readonly Piece[]> {
  let together: Piece[] = [];
  let bytes = 0;
  for (const piece of pieces) {
    together.push(piece);
    bytes += 'text' in piece ? piece.text.length : 0;
    if (bytes < pieceBytes) continue;
    yield together;
    together = [];
    bytes = 0;
    await turn();
  }
  if (together.length > 0) yield together;
}

/** Tells the signature of all pieces when the last one has been taken. */
export function* signed(pieces: Iterable<Piece>, tell: (signature: string) => void): Generator<Piece> {
  const hash = createHash('sha256');
  for (const piece of pieces) {
    hash.update('text' in piece ? piece.text : piece.kept.join(' '));
    yield piece;
  }
  tell(hash.digest('hex'));
}

function turn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

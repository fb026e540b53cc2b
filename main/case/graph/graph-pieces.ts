import { createHash } from 'node:crypto';
import type { CaseGraphState } from '../../../common/graph-records.ts';
import { type GraphList, graphLists, type GraphRecord, type Piece } from '../../../case-graph-worker/messages.ts';
import { lineOf } from './record-lines.ts';

const pieceBytes = 512 * 1024;
const lineBreak = Buffer.from('\n');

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

/** Records as texts, one on each line, in pieces. Everybody else has a turn after each. */
export async function recordLines(lists: ReadonlyMap<GraphList, readonly GraphRecord[]>): Promise<Piece[]> {
  const pieces: Piece[] = [];
  for (const [list, records] of lists) {
    let lines: Buffer[] = [];
    let bytes = 0;
    for (const [index, record] of records.entries()) {
      const line = lineOf(record);
      lines.push(line, lineBreak);
      bytes += line.length;
      if (bytes < pieceBytes && index < records.length - 1) continue;
      pieces.push({ list, text: Buffer.concat(lines) });
      if (bytes >= pieceBytes) await turn();
      lines = [];
      bytes = 0;
    }
  }
  return pieces;
}

export function wholeGraph(graph: CaseGraphState): Map<GraphList, readonly GraphRecord[]> {
  return new Map(graphLists.map((list) => [list, graph[list]]));
}

/** Small pieces together, large ones one after another. */
export async function* inTurns(pieces: readonly Piece[]): AsyncGenerator<readonly Piece[]> {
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

export async function signatureOf(pieces: readonly Piece[]): Promise<string> {
  const hash = createHash('sha256');
  let bytes = 0;
  for (const piece of pieces) {
    hash.update('text' in piece ? piece.text : piece.kept.join(' '));
    bytes += 'text' in piece ? piece.text.length : 0;
    if (bytes >= pieceBytes) await turn();
    if (bytes >= pieceBytes) bytes = 0;
  }
  return hash.digest('hex');
}

function turn(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}

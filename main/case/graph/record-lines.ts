import type { CaseFile } from '../../../common/case.ts';
import { readFileAlone } from '../../../common/case-graph/current-node.ts';
import type { NodeData, NodeRevision } from '../../../common/graph-records.ts';
import type { GraphList, GraphRecord } from '../../../case-graph-worker/messages.ts';

/** The records of a graph as JSON texts, one on each line. */

const lineEnd = 0x0a;
const mark = Buffer.from('"legacyData":');
/** So begins what the record says of a file. Inside of its texts the quotation marks would be escaped. */
const fileMark = Buffer.from('{"file":{');
const versionMark = Buffer.from(',"version":{');
/** Closes the content of a revision, and the revision. */
const closing = '}}';

/** What the case record says of a node comes last, so that a reader can leave it for later. */
export function lineOf(record: GraphRecord): string {
  return JSON.stringify('data' in record ? withRecordLast(record) : record);
}

function withRecordLast({ data, ...revision }: NodeRevision): object {
  const { legacyData, ...content } = data;
  return { ...revision, data: { ...content, legacyData } };
}

export function parseLines(list: GraphList, piece: Uint8Array): GraphRecord[] {
  const bytes = Buffer.from(piece.buffer, piece.byteOffset, piece.byteLength);
  const records: GraphRecord[] = [];
  let nextMark = -1;
  for (let start = 0; start < bytes.length;) {
    const found = bytes.indexOf(lineEnd, start);
    const end = found < 0 ? bytes.length : found;
    if (list === 'nodeRevisions' && nextMark < start) {
      nextMark = bytes.indexOf(mark, start);
      if (nextMark < 0) nextMark = bytes.length;
    }
    const hasRecord = list === 'nodeRevisions' && nextMark < end;
    records.push(
      hasRecord
        ? parseRevision(bytes, start, nextMark, end)
        : (parseText(bytes.toString('utf8', start, end)) as GraphRecord),
    );
    start = end + 1;
  }
  return records;
}

/**
 * Leaves what the case record says unread until somebody asks: it is half of all bytes, nearly nobody does, and a passage
 * of it repeats what the node says.
 */
function parseRevision(bytes: Buffer, start: number, markAt: number, end: number): NodeRevision {
  // Before the mark lies a comma.
  const revision = parseText(bytes.toString('utf8', start, markAt - 1) + closing) as NodeRevision;
  const record = bytes.subarray(markAt + mark.length, end - closing.length);
  unread.set(revision.data, record);
  Object.defineProperty(revision.data, 'legacyData', later);
  const fileEnd = record.subarray(0, fileMark.length).equals(fileMark) ? record.indexOf(versionMark) : -1;
  if (fileEnd > 0) {
    const file = record.subarray(fileMark.length - 1, fileEnd);
    readFileAlone(revision.data, () => parseText(file.toString()) as Partial<CaseFile>);
  }
  return revision;
}

const unread = new WeakMap<NodeData, Buffer>();

const later: PropertyDescriptor & ThisType<NodeData> = {
  enumerable: true,
  configurable: true,
  get() {
    const value = parseText(unread.get(this)!.toString());
    Object.defineProperty(this, 'legacyData', { value, enumerable: true, configurable: true });
    return value;
  },
};

export const damaged = '案件记录已损坏，无法打开。请保留全部案件数据并联系支持；其他案件不受影响。';

function parseText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(damaged, { cause: error });
  }
}

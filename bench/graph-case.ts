/*
 * Measures a case of 50 documents with 200 passages each, kept by a matter store that is built
 * with a graph service. Each round has a fresh folder: it saves facts, searches after changes,
 * closes and reopens the case for the first snapshot, then writes the same record plainly for
 * comparison. Meanwhile a timer notes the longest gap in the event loop.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { median } from './median.ts';
import { timeOf } from './time-of.ts';
import { writeFileAtomicQueued } from '../base/atomic-json.ts';
import type { CaseFile, DocumentRecord } from '../common/case.ts';
import { encodeRecord } from '../main/case/record/record-encoding.ts';
import { MatterStore } from '../main/case/record/matter-store.ts';
import { CaseGraphService } from '../main/case/graph/case-graph-service.ts';

export interface GraphTimes {
  /** Adding a fact to the case. */
  save: number;
  /** A plain flushed write of the same record. */
  plainSave: number;
  /** The first page of a text search right after a change. */
  query: number;
  /** The first snapshot after a start of the program. */
  load: number;
  /** The longest time that the main process answered nobody. */
  stall: number;
}

let measured: Promise<GraphTimes> | undefined;

/** The shortest times of three rounds, taken once for all figures that need them. */
export function graphTimes(): Promise<GraphTimes> {
  // The promise is kept rather than its result, so callers that arrive during the measurement wait
  // for the same rounds. A failure is kept as well.
  return (measured ??= measureRounds());
}

async function measureRounds(): Promise<GraphTimes> {
  const rounds: GraphTimes[] = [];
  for (let round = 0; round < 3; round++) {
    const root = await mkdtemp(join(tmpdir(), 'corvelane-bench-'));
    try {
      rounds.push(await measureCase(root));
    } finally {
      await rm(root, { recursive: true, force: true });
    }
  }
  // Each part takes its own minimum, so the five figures may come from different rounds.
  const shortest = (part: keyof GraphTimes) => Math.min(...rounds.map((times) => times[part]));
  return {
    save: shortest('save'),
    plainSave: shortest('plainSave'),
    query: shortest('query'),
    load: shortest('load'),
    stall: shortest('stall'),
  };
}

const saves = 30;

async function measureCase(root: string): Promise<GraphTimes> {
  const stalls = watchStalls();
  let graph = new CaseGraphService(root, 'local');
  let store = new MatterStore(root, graph);
  const documents = Array.from({ length: 50 }, (_, number) => documentOf(number));
  const empty = await store.create({ name: 'Bench', position: 'Plaintiff', objective: 'Speed' });
  // `empty` supplies the fields of a valid record; the new id makes this a separate case.
  const matter = { ...empty, id: randomUUID(), documents, files: documents.map(fileOf) };
  // The first save of a case that has everything already.
  await store.persist(matter);
  const addFact = () =>
    store.mutate(matter.id, (matter) => {
      // The number of facts rises with each call, so no two of the added texts are alike.
      const text = `租金已于 ${matter.facts.length} 月支付。`;
      matter.facts.push({ id: randomUUID(), text, kind: 'record', sources: [], history: [] });
    });
  await addFact();
  const save = (await timeOf(() => repeat(addFact))) / saves;
  const query = await middleOf(async () => {
    // The change is made outside the timed part, so only the search counts, though it meets a case
    // that has just changed.
    await addFact();
    return timeOf(() => graph.snapshot(matter.id, undefined, undefined, { filters: { search: '违约金' }, limit: 50 }));
  });
  // This record has 40 facts more than the first save: one before timing, 30 timed and 9 before
  // the searches. The plain writes below use it, so both sides write a record of similar size.
  const last = await store.get(matter.id);
  // Pending work of the store is finished before its graph closes. The new objects on the same
  // root then start without anything the old ones held in memory.
  await store.drain();
  await graph.close();

  graph = new CaseGraphService(root, 'local');
  store = new MatterStore(root, graph);
  await store.initialize();
  const load = await timeOf(() => graph.snapshot(matter.id));
  // The watch ends here, so the plain writes don't count toward the stall.
  const stall = stalls.end();
  await graph.close();

  const path = join(root, 'plain.json');
  let count = 0;
  const writePlainly = async () =>
    writeFileAtomicQueued(path, await encodeRecord({ ...last, updatedAt: String(count++) }));
  await writePlainly();
  return { save, plainSave: (await timeOf(() => repeat(writePlainly))) / saves, query, load, stall };
}

async function repeat(work: () => Promise<unknown>): Promise<void> {
  for (let count = 0; count < saves; count++) await work();
}

async function middleOf(measure: () => Promise<number>): Promise<number> {
  const times: number[] = [];
  for (let count = 0; count < 9; count++) times.push(await measure());
  return median(times);
}

const importedAt = '2027-01-01T00:00:00.000Z';
const sentence =
  '甲方应于每月第一日向乙方支付租金人民币伍仟元整，逾期支付的，每逾期一日按应付金额的千分之三支付违约金。';

export function documentOf(number: number): DocumentRecord {
  const id = randomUUID();
  // Ordinals run from 1 to 200 with ten passages to a page, so index 9 is still on page 1 and
  // index 199 is on page 20. Each text contains the word that the search looks for.
  const anchors = Array.from({ length: 200 }, (_, index) => ({
    id: `${id}-${index + 1}`,
    documentId: id,
    ordinal: index + 1,
    text: `第${index + 1}条 ${sentence.repeat(4)}`,
    label: `第 ${Math.floor(index / 10) + 1} 页`,
    page: Math.floor(index / 10) + 1,
  }));
  const name = `合同 ${number}.pdf`;
  return { id, fileId: randomUUID(), name, hash: id, format: 'pdf', status: 'ready', importedAt, anchors };
}

export function fileOf({ id, fileId, name, hash }: DocumentRecord): CaseFile {
  // The version takes the document's id, which is also what `currentVersionId` points to.
  const version = { id, documentId: id, hash, createdAt: importedAt, origin: 'received' } as const;
  return {
    id: fileId!,
    name,
    relativePath: `材料/${name}`,
    role: 'material',
    currentVersionId: id,
    versions: [version],
  };
}

/** The longest time between two turns of the event loop, beyond the millisecond that was asked for. */
function watchStalls(): { end(): number } {
  let last = performance.now();
  let longest = 0;
  const timer = setInterval(() => {
    const time = performance.now();
    // A blocked loop can't run the timer, so a block shows as a late tick: 41 ms since the last
    // one count as a stall of 40.
    longest = Math.max(longest, time - last - 1);
    last = time;
  }, 1);
  return {
    end() {
      // A running interval would keep the process alive.
      clearInterval(timer);
      return longest;
    },
  };
}

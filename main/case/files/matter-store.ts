import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  Actor,
  Anchor,
  DocumentRecord,
  FactKind,
  MaterialCategory,
  Matter,
  MatterSummary,
} from '../../../common/case.ts';
import { reuseUnchanged } from '../../../base/reuse-unchanged.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import { now } from '../../../base/now.ts';
import { requireId, requireText } from './required.ts';
import type { CaseGraph } from './case-graph.ts';
import * as documents from './case-documents.ts';
import { CaseList } from './case-list.ts';
import * as results from './case-results.ts';
import { JsonFileCache, readLatestJson } from './json-file-cache.ts';
import { draftOf, encodeRecord, parseRecord } from './record-encoding.ts';

export type ParseResult =
  | { status: 'ready'; anchors: Anchor[] }
  | { status: 'needs-ocr'; anchors: Anchor[]; error: string };

export type DocumentParser = (path: string, documentId: string) => Promise<ParseResult>;
export type ReportMatter = (matter: Matter) => void;

/**
 * The cases of one owner, and the only road by which anything changes them. A record that is handed out is shared and
 * never changed; `mutate` lends its action a copy.
 */
export class MatterStore {
  readonly root: string;
  /** Present when the owner's cases live in the case graph. */
  readonly graph: CaseGraph | undefined;

  private readonly queues = new SerialQueues();
  private readonly actors = new AsyncLocalStorage<Actor>();
  /** Few, because a case of many years takes hundreds of megabytes. */
  private readonly records = new JsonFileCache<Matter>(5);
  private readonly cases: CaseList;

  constructor(root: string, graph?: CaseGraph) {
    this.root = root;
    this.graph = graph;
    this.cases = new CaseList(this);
    graph?.bind(this);
  }

  /** Who acts in the running operation. */
  get actor(): Actor | undefined {
    return this.actors.getStore();
  }

  withActor<Result>(actor: Actor, operation: () => Result): Result {
    return this.actors.run(actor, operation);
  }

  /** Runs an operation after all earlier ones of the same case. It must not wait for another one of that case. */
  async serial<Result>(id: string, operation: () => Promise<Result>): Promise<Result> {
    return this.queues.run(requireId(id), operation);
  }

  directory(id: string): string {
    return join(this.root, requireId(id));
  }

  recordPath(id: string): string {
    return join(this.directory(id), 'matter.json');
  }

  originalPath(id: string, document: Pick<DocumentRecord, 'id' | 'format'>): string {
    const name = `${requireId(document.id)}.${document.format.replace(/[^a-z0-9]/g, '')}`;
    return join(this.directory(id), 'originals', name);
  }

  async drain(): Promise<void> {
    await this.queues.settled();
    await this.cases.save();
  }

  /** Ends what a crash cut off. Called once, before anything else. A case that can't be read keeps no other one shut. */
  async initialize(): Promise<void> {
    await this.cases.removeUnfinished();
    for (const { id, isBusy } of await this.cases.read()) {
      if (!isBusy) continue;
      await this.mutate(id, endInterruptedWork).catch((error: unknown) => {
        console.error(`[matter-store] interrupted work of the case ${id} could not be ended`, error);
      });
    }
    await this.cases.save();
  }

  async list(): Promise<MatterSummary[]> {
    return (await this.cases.read()).map(({ summary }) => summary);
  }

  /** The case that works on this folder. One whose record is damaged is answered too, and fails when it is read. */
  async caseOfFolder(folder: string): Promise<string | undefined> {
    return this.cases.findByFolder(folder);
  }

  async create(input: { name: string; position: string; objective: string }, synthetic = false): Promise<Matter> {
    const createdAt = now();
    const matter: Matter = {
      schemaVersion: 1,
      id: randomUUID(),
      name: requireText(input.name, '案名', 160),
      position: requireText(input.position, '代理立场', 300),
      objective: requireText(input.objective, '办案目标', 4000),
      synthetic,
      revision: 0,
      createdAt,
      updatedAt: createdAt,
      documents: [],
      facts: [],
      artifacts: [],
      runs: [],
    };
    const directory = this.directory(matter.id);
    try {
      await this.persist(matter);
    } catch (error) {
      // A case folder without a record would keep every case of the owner from being listed.
      await rmdir(directory).catch(() => undefined);
      throw error;
    }
    await mkdir(join(directory, 'originals'), { recursive: true });
    return matter;
  }

  async get(id: string): Promise<Matter> {
    const path = this.recordPath(id);
    const stored = await this.graph?.readMatter(id);
    return stored ?? this.records.read(path, () => readRecord(path, id));
  }

  /** Changes one case. An action that fails leaves the case as it was. */
  async mutate(id: string, action: (matter: Matter) => unknown): Promise<Matter> {
    return this.serial(id, async () => {
      const before = await this.get(id);
      const draft = draftOf(before);
      await action(draft);
      draft.updatedAt = now();
      const matter = reuseUnchanged(before, draft);
      await this.persist(matter);
      // Should the record ever be damaged, the list still tells whose folder it is.
      if (matter.projectPath !== before.projectPath) await this.cases.save();
      return matter;
    });
  }

  async persist(matter: Matter): Promise<void> {
    if (this.graph) await this.graph.saveMatter(matter);
    else await this.records.write(this.recordPath(matter.id), matter, await encodeRecord(matter));
  }

  importFile(id: string, sourcePath: string, parser: DocumentParser, progress?: ReportMatter): Promise<Matter> {
    return documents.importFile(this, id, sourcePath, parser, progress);
  }

  retryDocument(id: string, documentId: string, parser: DocumentParser, progress?: ReportMatter): Promise<Matter> {
    return documents.retryDocument(this, id, documentId, parser, progress);
  }

  finishParsing(id: string, documentId: string, parse: () => Promise<ParseResult>): Promise<Matter> {
    return documents.finishParsing(this, id, documentId, parse);
  }

  categorizeDocument(id: string, documentId: string, category: MaterialCategory): Promise<Matter> {
    return documents.categorizeDocument(this, id, documentId, category);
  }

  updateFact(id: string, factId: string, text: string, kind: FactKind): Promise<Matter> {
    return results.updateFact(this, id, factId, text, kind);
  }

  saveArtifact(id: string, artifactId: string, body: string, reviewed: boolean): Promise<Matter> {
    return results.saveArtifact(this, id, artifactId, body, reviewed);
  }
}

async function readRecord(path: string, id: string): Promise<Matter> {
  const { value, corrupted } = await readLatestJson(path, parseRecord);
  if (value === undefined || value === null) {
    throw new Error(corrupted ? '案件记录损坏，请保留文件并联系支持。' : '案件不存在');
  }
  const matter = value as Matter;
  if (matter.schemaVersion !== 1 || matter.id !== id) throw new Error('不支持的案件格式');
  return matter;
}

function endInterruptedWork(matter: Matter): void {
  for (const document of matter.documents) {
    if (document.status !== 'processing') continue;
    document.status = 'failed';
    document.error = '上次材料处理已中断，记录已保留。请重试；如副本不可用，请重新导入。';
  }
  for (const run of matter.runs) {
    if (run.status !== 'running') continue;
    run.status = 'failed';
    run.finishedAt = now();
    run.error = '上次运行已中断，已完成的结果已保留，可重新运行。';
  }
}

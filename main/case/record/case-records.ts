import { AsyncLocalStorage } from 'node:async_hooks';
import { join } from 'node:path';
import type { Actor, DocumentRecord, Matter } from '../../../common/case.ts';
import { laterOf, now } from '../../../base/now.ts';
import { reuseUnchanged } from '../../../base/reuse-unchanged.ts';
import { SerialQueues } from '../../../base/serial-queues.ts';
import type { CaseGraph } from './case-graph.ts';
import type { ParseResult } from '../documents/parse-document.ts';
import { JsonFileCache, readLatestJson } from './json-file-cache.ts';
import { draftOf, encodeRecord, parseRecord } from './record-encoding.ts';
import { requireId } from './required.ts';

export type DocumentParser = (path: string, documentId: string) => Promise<ParseResult>;
export type ReportMatter = (matter: Matter) => void;

/** What an action answers that had nothing to change. */
export const unchanged = Symbol('unchanged');

/**
 * The records of one owner's cases, and the only road by which anything changes them. A record that is handed out is
 * shared and never changed; `mutate` lends its action a copy. `MatterStore` is this with all that happens to a case.
 */
export class CaseRecords {
  readonly root: string;
  /** Present when the owner's cases live in the case graph. */
  readonly graph: CaseGraph | undefined;

  protected readonly queues = new SerialQueues();
  private readonly actors = new AsyncLocalStorage<Actor>();
  /** Few, because a case of many years takes hundreds of megabytes. */
  private readonly records = new JsonFileCache<Matter>(5);

  constructor(root: string, graph?: CaseGraph) {
    this.root = root;
    this.graph = graph;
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
      if ((await action(draft)) === unchanged) return before;
      // By this the windows tell which of two states is newer.
      draft.updatedAt = laterOf(now(), before.updatedAt);
      const matter = reuseUnchanged(before, draft);
      await this.persist(matter);
      // Should the record ever be damaged, the list still tells whose folder it is.
      if (matter.projectPath !== before.projectPath) await this.folderChanged();
      return matter;
    });
  }

  async persist(matter: Matter): Promise<void> {
    if (this.graph) await this.graph.saveMatter(matter);
    else await this.records.write(this.recordPath(matter.id), matter, await encodeRecord(matter));
  }

  /** A case works on another folder now. */
  protected async folderChanged(): Promise<void> {}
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

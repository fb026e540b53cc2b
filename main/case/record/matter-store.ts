import { randomUUID } from 'node:crypto';
import { mkdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { FactKind, MaterialCategory, Matter, MatterSummary } from '../../../common/case.ts';
import { now } from '../../../base/now.ts';
import { requireText } from './required.ts';
import type { CaseGraph } from './case-graph.ts';
import * as documents from './case-documents.ts';
import type { ParseResult } from '../documents/parse-document.ts';
import { CaseRecords, type DocumentParser, type ReportMatter } from './case-records.ts';
import type { CaseEntry } from './case-entry.ts';
import { CaseList } from './case-list.ts';
import * as results from './case-results.ts';
import { reader } from './read-again.ts';

export type { DocumentParser, ReportMatter } from './case-records.ts';

/** The cases of one owner: their records, their list, and what happens to documents and results that have no file. */
export class MatterStore extends CaseRecords {
  private readonly cases = new CaseList(this);

  constructor(root: string, graph?: CaseGraph) {
    super(root, graph);
    graph?.bind(this);
  }

  protected override folderChanged(): Promise<void> {
    return this.cases.save();
  }

  async drain(): Promise<void> {
    await this.queues.settled();
    await this.cases.save();
  }

  /**
   * Ends what a crash cut off, and answers in which cases. Called once, before anything else. A case that can't be read
   * keeps no other one shut.
   */
  async initialize(): Promise<readonly string[]> {
    await this.cases.removeUnfinished();
    const interrupted = (await this.cases.read()).filter(({ isBusy }) => isBusy).map(({ id }) => id);
    for (const id of interrupted) {
      await this.mutate(id, endInterruptedWork).catch((error: unknown) => {
        console.error(`[matter-store] interrupted work of the case ${id} could not be ended`, error);
      });
    }
    await this.cases.save();
    return interrupted;
  }

  /** The cases whose folder is still to get something. */
  async owing(): Promise<readonly string[]> {
    return (await this.cases.read()).filter(({ hasOrders }) => hasOrders).map(({ id }) => id);
  }

  async list(): Promise<MatterSummary[]> {
    return (await this.cases.read()).map(({ summary }) => summary);
  }

  /** The same, with the folder of each. */
  entries(): Promise<readonly CaseEntry[]> {
    return this.cases.read();
  }

  /** See `CaseList`. */
  identifyFolders(identify: Parameters<CaseList['identifyFolders']>[0]): Promise<void> {
    return this.cases.identifyFolders(identify);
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
      reader,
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

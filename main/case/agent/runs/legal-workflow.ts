import type { Actor, Matter } from '../../../../common/case.ts';
import type { CaseGraphSnapshot } from '../../../../common/graph-records.ts';
import { ActiveTasks } from './active-tasks.ts';
import { startCaseRun } from './case-run.ts';
import { generateFlow } from './generate-flow.ts';
import { recogniseText } from './recognise-text.ts';
import { rewritePassage } from './rewrite-passage.ts';
import type { WorkflowServices } from './workflow-services.ts';

/** The work that models do on cases outside threads: one task at a time for each case. Reading scans is none of them. */
export class LegalWorkflow {
  private readonly services: WorkflowServices;
  private readonly active = new ActiveTasks();

  constructor(services: WorkflowServices) {
    this.services = services;
  }

  get busy(): boolean {
    return this.active.busy;
  }

  start(id: string, kind: 'analyze' | 'draft', instruction: string): Promise<Matter> {
    return startCaseRun(this.services, this.active, id, kind, instruction);
  }

  rewrite(id: string, artifactId: string, start: number, end: number, instruction: string): Promise<Matter> {
    return rewritePassage(this.services, this.active, id, artifactId, start, end, instruction);
  }

  /** Plans the case in its graph, as the lawyer who asks. */
  generateGraph(id: string, instruction: string, requestedBy: Actor): Promise<CaseGraphSnapshot> {
    return generateFlow(this.services, this.active, id, instruction, requestedBy);
  }

  ocr(id: string, image: string, mimeType: string): Promise<string> {
    return recogniseText(this.services, id, image, mimeType);
  }

  async cancel(id: string): Promise<Matter> {
    await this.active.cancel(id);
    return this.services.store.get(id);
  }

  abortAll(): Promise<void> {
    return this.active.endAll();
  }
}

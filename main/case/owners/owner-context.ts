import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { Matter } from '../../../common/case.ts';
import type { CaseFiles } from '../files/case-files.ts';
import type { CaseGraphOperations } from '../record/case-graph.ts';
import type { MatterStore, ReportMatter } from '../record/matter-store.ts';
import type { AgentExecutionPolicyService } from '../agent/policy/execution-policy.ts';
import type { LegalWorkflow } from '../agent/runs/legal-workflow.ts';

/** Everything that serves the cases of one owner. */
export interface OwnerCaseContext {
  readonly ownerId: string;
  readonly store: MatterStore;
  readonly files: CaseFiles;
  readonly policy: AgentExecutionPolicyService;
  readonly workflow: LegalWorkflow;
  /** Absent while the owner has no case graph. */
  readonly graph: CaseGraphOperations | undefined;
}

/** What an agent that works in a project's folder is given of its case. */
export interface ProjectCaseContext extends Pick<OwnerCaseContext, 'store' | 'files' | 'policy' | 'graph'> {
  /** The case after its folder was read. */
  readonly snapshot: Matter;
  readonly publish: ReportMatter;
  /** What the lawyer should know of the folder. */
  readonly notice?: string;
  /** In a separate copy: papers that its project has in a newer form, or alone. */
  readonly notInCopy?: readonly string[];
  /** What lies in the folder beside the materials and can't be read: paths. */
  readonly otherFiles?: readonly string[];
}

/** The folder that holds the owner's cases. An owner's id may be longer than a file name, and tells who it is. */
export function graphOwnerRoot(root: string, ownerId: string): string {
  return join(root, 'matters', createHash('sha256').update(ownerId).digest('hex').slice(0, 24));
}

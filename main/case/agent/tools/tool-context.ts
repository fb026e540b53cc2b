import type { Actor, Matter } from '../../../../common/case.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';
import type { AgentExecutionPolicyService } from '../policy/execution-policy.ts';

/** What the case tools act on. It is asked for anew at each call and names the same case throughout one. */
export interface CaseToolContext {
  store: MatterStore;
  /** The case as it stood when the agent's turn or run began. */
  snapshot: Matter;
  publish: ReportMatter;
  /** Absent while the owner has no case graph. */
  graph: CaseGraphOperations | undefined;
  /** The owner's service, which knows the running agents. */
  policy?: AgentExecutionPolicyService | undefined;
  actor?: Actor | undefined;
  /** The lawyer looks at a past state of the case graph, so nothing may be changed. */
  graphReadonly?: boolean | undefined;
  /** The commit of the graph that the lawyer looks at. */
  graphCaseCommit?: number | undefined;
  /** The node that was selected when the turn began. */
  selectedGraphNode?: { nodeId: string; revisionId?: string | undefined } | undefined;
  organization?: OrganizationOfTurn | undefined;
}

/** Makes all moves of files in one turn one task, which can be undone as a whole. */
export interface OrganizationOfTurn {
  runId: string;
  /** Known once a call of the turn has made the task. */
  taskId?: string | undefined;
  onTask: (taskId: string) => Promise<void>;
}

export interface CaseToolResult {
  content: [{ type: 'text'; text: string }];
  details: {
    operation?: 'save_result' | 'result_link';
    /** The tool did only part of its work: the call counts as failed, what was saved stays. */
    failed?: boolean;
    stagePaused?: true;
  };
  /** Ends the agent's turn: the lawyer is to release a stage first. */
  terminate?: true;
}

export function textResult(text: string, details: CaseToolResult['details'] = {}): CaseToolResult {
  return { content: [{ type: 'text', text }], details };
}

export function jsonResult(value: object, details?: CaseToolResult['details']): CaseToolResult {
  return textResult(JSON.stringify(value), details);
}

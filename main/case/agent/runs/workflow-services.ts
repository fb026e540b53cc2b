import type { Matter } from '../../../../common/case.ts';
import type { CorvelaneSdkDriver } from '../../../../runtime-driver/src/index.ts';
import type { TaskSessionOptions } from '../../../../runtime-driver/src/task-session.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';
import type { CaseAccount } from '../../account/case-account.ts';
import type { AgentExecutionPolicyService } from '../policy/execution-policy.ts';

/** What the models' tasks need of the rest. */
export interface WorkflowServices {
  store: MatterStore;
  /** Absent while the owner has no case graph. */
  graph: CaseGraphOperations | undefined;
  driver: Pick<CorvelaneSdkDriver, 'createTaskSession'>;
  account: CaseAccount;
  policy: AgentExecutionPolicyService;
  publish: ReportMatter;
  /** The model that the application's settings give to a case. */
  selection: (matter: Matter) => Promise<Pick<TaskSessionOptions, 'model' | 'thinkingLevel'>>;
}

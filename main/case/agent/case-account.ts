import type { AccountSnapshot } from '../../../common/case.ts';
import type { RunStatus } from '../../../runtime-driver/src/types.ts';
import type { TaskSessionOptions } from '../../../runtime-driver/src/task-session.ts';

/** What the firm's service counts a piece of work of a model as. */
export type ModelWork = 'conversation' | 'analyze' | 'draft' | 'ocr';

type ModelOptions = Pick<TaskSessionOptions, 'modelRegistry' | 'model' | 'thinkingLevel'>;

/** Whose cases these are, and who pays for the models that work on them. Everything on the case side asks this alone. */
export interface CaseAccount {
  /** Names the owner of the cases; each owner's lie in a folder of their own. */
  readonly ownerId: string;
  readonly snapshot: AccountSnapshot;
  /** Fails when the work may not be done. What was reserved must be finished. */
  reserve(runId: string, work: ModelWork): Promise<void>;
  finish(runId: string, status: RunStatus): Promise<void>;
  /** The model that the service gives to a piece of work; nothing where the application's own settings decide. */
  modelOptions(runId: string): Promise<ModelOptions | undefined>;
  /** Reports the end of the managed run that a thread had, if it had one. */
  endModelRun(sessionId: string, status: RunStatus): Promise<void>;
}

/** Without a service there is one owner, who is never signed in, and nothing to reserve. */
export function createLocalAccount(): CaseAccount {
  return {
    ownerId: 'local',
    snapshot: {
      serviceUrl: '',
      savedAccounts: [],
      activeAccountId: null,
      persistence: 'plaintext',
      user: null,
      authorization: { status: 'idle' },
      processingRegion: 'provider-settings',
    },
    reserve: async () => undefined,
    finish: async () => undefined,
    modelOptions: async () => undefined,
    endModelRun: async () => undefined,
  };
}

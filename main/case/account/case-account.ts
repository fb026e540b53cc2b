import type { AccountSnapshot } from '../../../common/case.ts';
import type { ProviderConfig, RunStatus } from '../../../runtime-driver/src/types.ts';
import type { TaskSessionOptions } from '../../../runtime-driver/src/task-session.ts';

/** What the firm's service counts a piece of work of a model as. */
export type ModelWork = 'conversation' | 'analyze' | 'draft' | 'ocr';

export type ModelOptions = Pick<TaskSessionOptions, 'modelRegistry' | 'model' | 'thinkingLevel'>;

/** Whose cases these are, and who pays for the models that work on them. Everything on the case side asks this alone. */
export interface CaseAccount {
  /** Names the owner of the cases; each owner's lie in a folder of their own. */
  readonly ownerId: string;
  readonly snapshot: AccountSnapshot;
  /** Fails when the work may not be done. What was reserved must be finished. */
  reserve(runId: string, work: ModelWork): Promise<void>;
  /** Who can't reach the service lets that pass: it ends a run by itself in time, and the work is done. */
  finish(runId: string, status: RunStatus): Promise<void>;
  /** The model that the service gives to a piece of work; nothing where the application's own settings decide. */
  modelOptions(runId: string): Promise<ModelOptions | undefined>;
  /** Reports the end of the managed run that a thread had, if it had one. */
  endModelRun(sessionId: string, status: RunStatus): Promise<void>;
}

/** The firm's model as a provider of one session. It holds a token, so it stays in memory. */
export interface ManagedModelConfig extends ProviderConfig {
  thinkingLevel?: string | undefined;
}

/** Called when a change of the account is about to be written; gives back what lets work on cases go on. */
export type BeforeCommit = () => Promise<(() => void) | undefined>;

/** An account of the firm's service: people sign in, and the firm chooses the models. */
export interface FirmAccount extends CaseAccount {
  /** Hears of every change that pages show, also of those that leave the owner as it is. */
  onChanged: () => void;
  /** When a stored credential could last not be taken over; 0 when all is well. */
  readonly lastFailedCheck: number;
  /** The reserved run of each thread that has one. */
  readonly modelRuns: ReadonlyMap<string, string>;
  /** Takes over what other programs did to the stored accounts. */
  reloadAtBoundary(): Promise<boolean>;
  refreshAccount(): Promise<void>;
  switchAccount(id: string, beforeCommit: BeforeCommit): Promise<void>;
  logout(all?: boolean): Promise<void>;
  removeAccount(id: string): Promise<void>;
  beginBrowserLogin(beforeCommit: BeforeCommit, expectedId?: string): AccountSnapshot;
  cancelBrowserLogin(): AccountSnapshot;
  openUserCenter(): Promise<void>;
  /** Reserves a run for the next prompt of a thread. */
  beginModelRun(sessionId: string): Promise<ManagedModelConfig>;
  modelConfig(runId?: string): Promise<ManagedModelConfig>;
  /** Ends what would hold up the end of the program. */
  stop(): void;
}

/**
 * Without a service there is one owner, who is never signed in, and nothing to reserve. `problem` tells why a service
 * that the firm wants can't be used: then no model works, because the firm was to choose it.
 */
export function createLocalAccount(problem?: string): CaseAccount {
  return {
    ownerId: 'local',
    snapshot: {
      serviceUrl: '',
      savedAccounts: [],
      activeAccountId: null,
      persistence: 'plaintext',
      user: null,
      authorization: problem === undefined ? { status: 'idle' } : { status: 'error', message: problem },
      processingRegion: 'provider-settings',
    },
    async reserve() {
      if (problem !== undefined) throw new Error(problem);
    },
    finish: async () => undefined,
    modelOptions: async () => undefined,
    endModelRun: async () => undefined,
  };
}

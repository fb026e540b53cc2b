import type { AccountSnapshot } from '../../../common/case.ts';
import type { RunStatus } from '../../../runtime-driver/src/types.ts';
import type { BeforeCommit, FirmAccount, ModelWork } from './case-account.ts';
import { logout, refreshAccount, removeAccount, switchAccount } from './account-actions.ts';
import { AccountClient } from './account-client.ts';
import { beginBrowserLogin, cancelBrowserLogin, openUserCenter } from './browser-sign-in.ts';
import { initialize } from './initialize.ts';
import { beginModelRun, endModelRun, finish, modelConfig, modelOptions, reserve } from './model-runs.ts';
import { reloadAtBoundary } from './reload-credentials.ts';
import { authorized } from './tokens.ts';

/** The accounts of the firm's service, as the case side and the program's start use them. */
export class LegalAccountClient extends AccountClient implements FirmAccount {
  /** Reads files only: a service that never answers must not hold up the first window. Never fails. */
  initialize = (): void => initialize(this);
  reloadAtBoundary = (): Promise<boolean> => reloadAtBoundary(this);
  authorized = (path: string, payload?: unknown): Promise<unknown> => authorized(this, path, payload);

  switchAccount = (id: string, beforeCommit: BeforeCommit): Promise<void> => switchAccount(this, id, beforeCommit);
  logout = (all = false): Promise<void> => logout(this, all);
  removeAccount = (id: string): Promise<void> => removeAccount(this, id);
  refreshAccount = (): Promise<void> => refreshAccount(this);

  beginBrowserLogin = (beforeCommit: BeforeCommit, expectedId?: string): AccountSnapshot =>
    beginBrowserLogin(this, beforeCommit, expectedId);
  cancelBrowserLogin = (): AccountSnapshot => cancelBrowserLogin(this);
  openUserCenter = (): Promise<void> => openUserCenter(this);

  beginModelRun = (sessionId: string) => beginModelRun(this, sessionId);
  endModelRun = (sessionId: string, status: RunStatus): Promise<void> => endModelRun(this, sessionId, status);
  reserve = (runId: string, work: ModelWork): Promise<void> => reserve(this, runId, work);
  finish = (runId: string, status: RunStatus): Promise<void> => finish(this, runId, status);
  modelConfig = (runId?: string) => modelConfig(this, runId);
  modelOptions = (runId?: string) => modelOptions(this, runId);

  /** For the end of the program. What must reach the service or the disk is not cut off. */
  stop(): void {
    this.cancelBrowserLogin();
    this.checks.abort();
    this.checks = new AbortController();
  }
}

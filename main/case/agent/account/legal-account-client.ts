import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { AccountSnapshot } from '../../../../common/case.ts';
import type { CredentialReading, CredentialStore } from '../../../../runtime-driver/src/config.ts';
import type { RunStatus } from '../../../../runtime-driver/src/types.ts';
import type { BeforeCommit, FirmAccount, ModelWork } from '../case-account.ts';
import { logout, refreshAccount, removeAccount, switchAccount } from './account-actions.ts';
import type { AccountState } from './account-state.ts';
import { beginBrowserLogin, cancelBrowserLogin, openUserCenter, type PendingSignIn } from './browser-sign-in.ts';
import type { AccountCredential } from './credentials.ts';
import { initialize } from './initialize.ts';
import { beginModelRun, endModelRun, finish, modelConfig, modelOptions, reserve } from './model-runs.ts';
import { reloadAtBoundary } from './reload-credentials.ts';
import type { SavedAccount } from './saved-accounts.ts';
import { serviceKeyOf } from './service-requests.ts';
import { authorized } from './tokens.ts';

export type AuthorizationState = AccountSnapshot['authorization'];

interface AccountClientOptions {
  /** The folder of the case side; what is remembered of accounts lies there, without tokens. */
  root: string;
  address: string;
  /** The one truth about tokens. Other programs change it too. */
  credentialStore: CredentialStore;
  /** Shows an address in the user's browser. */
  openExternal: (address: string) => Promise<void>;
}

/**
 * The accounts of the firm's service on this device. This is their state; what happens to it stands in the files beside
 * this one, by subject.
 */
export class LegalAccountClient implements FirmAccount, AccountState {
  readonly serviceUrl: string;
  readonly root: string;
  readonly stateFile: string;
  readonly credentialStore: CredentialStore;
  readonly openExternal: (address: string) => Promise<void>;
  /** Hears of every change that pages show. */
  onChanged: () => void = () => undefined;

  accounts: readonly SavedAccount[] = [];
  activeId: string | null = null;
  legacyOwnerMap: Readonly<Record<string, string>> = {};
  legacyImportComplete = false;
  authorization: AuthorizationState = { status: 'idle' };
  /** Refresh tokens that the service has yet to be told to forget. */
  revocations: readonly string[] = [];

  /** Set while what is stored can't be read: nobody is signed in then, and nothing is written. */
  storageLocked = false;
  /** By account: what the store held when it was last seen. Only that may be replaced. */
  observedCredentials: ReadonlyMap<string, unknown> = new Map();
  /** By account: what was last written or taken over. Only what differs from it is written. */
  credentialBaselines: ReadonlyMap<string, AccountCredential> = new Map();
  /** Accounts whose stored credential goes with the next save. */
  deletedCredentials: ReadonlySet<string> = new Set();
  observedRevocations: readonly string[] = [];
  /** How often the store was written: a change that reached it is never taken back. */
  credentialCommit = 0;
  /** What of the store is in force, as text; empty when it has to be looked at again. */
  appliedAuthSignature = '';
  appliedReading: CredentialReading | undefined;
  /** Why a stored credential could not be taken over the last time, and when that was. */
  credentialValidationError: string | undefined;
  lastFailedCheck = 0;

  changing = false;
  reloading: Promise<boolean> | undefined;
  revoking = false;
  readonly refreshes = new Map<string, Promise<void>>();
  pending: PendingSignIn | undefined;
  /** Ends the checks of stored credentials when the program does. */
  checks = new AbortController();

  /** The run that each thread has reserved. */
  readonly modelRuns = new Map<string, string>();
  /** All runs that the service has accepted and not seen the end of. */
  readonly openRuns = new Set<string>();
  renewal: NodeJS.Timeout | undefined;

  constructor({ root, address, credentialStore, openExternal }: AccountClientOptions) {
    this.serviceUrl = serviceKeyOf(address);
    this.root = root;
    this.stateFile = join(root, 'account-state.json');
    this.credentialStore = credentialStore;
    this.openExternal = openExternal;
  }

  get configured(): boolean {
    return this.serviceUrl !== '';
  }

  get activeEntry(): SavedAccount | undefined {
    return this.accounts.find(({ id }) => id === this.activeId);
  }

  get credentials(): AccountCredential | undefined {
    return this.activeEntry?.credentials;
  }

  /** Names the owner of the cases: the same person has other cases with another service. */
  get ownerId(): string {
    const { activeEntry: active } = this;
    if (!active?.credentials) return 'local';
    if (Object.hasOwn(this.legacyOwnerMap, active.id)) return active.id;
    return `account:${createHash('sha256').update(`${this.serviceUrl}\0${active.id}`).digest('hex')}`;
  }

  get snapshot(): AccountSnapshot {
    const active = this.credentials && this.activeEntry;
    return {
      serviceUrl: this.serviceUrl,
      savedAccounts: this.accounts
        .map(({ id, user, status, lastUsedAt }) => ({ id, user, status, lastUsedAt }))
        .toSorted((one, other) => other.lastUsedAt - one.lastUsedAt),
      activeAccountId: active?.id ?? null,
      persistence: 'plaintext',
      user: active?.user ?? null,
      authorization: this.authorization,
      processingRegion: this.configured ? 'admin-provider' : 'provider-settings',
    };
  }

  setAuthorization(authorization: AuthorizationState): void {
    this.authorization = authorization;
    this.onChanged();
  }

  find(id: string): SavedAccount | undefined {
    return this.accounts.find((account) => account.id === id);
  }

  replace(id: string, changes: Partial<SavedAccount>): void {
    this.accounts = this.accounts.map((account) => (account.id === id ? { ...account, ...changes } : account));
  }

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

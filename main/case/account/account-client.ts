import { createHash } from 'node:crypto';
import { join } from 'node:path';
import type { AccountSnapshot } from '../../../common/case.ts';
import type { CredentialReading, CredentialStore } from '../../../runtime-driver/src/config.ts';
import type { AccountState } from './account-state.ts';
import type { AccountCredential } from './credentials.ts';
import type { SavedAccount } from './saved-accounts.ts';
import { serviceKeyOf } from './service-requests.ts';

export type AuthorizationState = AccountSnapshot['authorization'];

/** The sign-in that is going on. */
export interface PendingSignIn {
  readonly controller: AbortController;
  /** It is being written down, and can't be called off any more. */
  committing: boolean;
}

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
 * What is known of the accounts of the firm's service on this device. What happens to it stands in the files beside this
 * one, by subject.
 */
export class AccountClient implements AccountState {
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
  /** The token of a sign-in that is not written down yet. It is queued for revocation, should that never come about. */
  issuedToken: string | undefined;
  /** Ends the checks of stored credentials when the program does. */
  checks = new AbortController();

  /** The run that each thread has reserved. */
  readonly modelRuns = new Map<string, string>();
  /** All runs that the service has accepted and not seen the end of. */
  readonly openRuns = new Set<string>();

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
}

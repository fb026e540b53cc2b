/*
 * Brings the client's accounts in line with the credential store, which other programs write too.
 * A pass reads the store, asks the service about credentials the client does not hold yet, then
 * reads the store again before it replaces accounts and saves them. Signatures of this service's
 * part of the store tell whether there is work, and whether the answers still fit. When the store
 * or the account state can't be read, everybody is signed out in memory and saving is refused
 * until a later pass succeeds.
 */
import type { AccountProfile } from '../../../common/case.ts';
import { type CredentialReading, StoreConflictError } from '../../../runtime-driver/src/config.ts';
import { credentialValue, isCredential, sameCredential } from './credentials.ts';
import type { AccountClient } from './account-client.ts';
import { observe, readSavedAccounts } from './read-accounts.ts';
import { flushRevocations } from './revocations.ts';
import { saveState, signatureOf } from './save-accounts.ts';
import { parseUser, type SavedAccount } from './saved-accounts.ts';
import { requestService, ServiceRefusal } from './service-requests.ts';

/** What the service said of a stored credential. `isUnknown`: it could not be asked. */
type Check = { user: AccountProfile } | { error: Error; isUnknown: boolean };

const MOST_ATTEMPTS = 3;

/**
 * Takes over what other programs did to the stored credentials. Only called where no work on a case goes on, and never
 * effective under a run that is paid for. Answers whether anything was taken over.
 */
export function reloadAtBoundary(client: AccountClient): Promise<boolean> {
  if (!client.configured || client.changing || client.openRuns.size > 0) return Promise.resolve(false);
  // Callers that come during a pass share its promise. It is cleared after a failure too, so the
  // next call starts anew.
  client.reloading ??= reloadCredentials(client).finally(() => (client.reloading = undefined));
  return client.reloading;
}

async function reloadCredentials(client: AccountClient): Promise<boolean> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await reloadOnce(client);
    } catch (error) {
      // Our own renewal of a token changes the store too.
      if (!(error instanceof StoreConflictError) || attempt === MOST_ATTEMPTS) throw error;
    }
  }
}

async function reloadOnce(client: AccountClient): Promise<boolean> {
  // Locking took the credentials out of memory, so they are restored from the files first. The
  // lock itself stays until the end of the pass, which keeps both early returns below from being
  // taken.
  if (client.storageLocked) readAgain(client);
  const { authorization } = client;
  const isRecovering = client.storageLocked || client.credentialValidationError !== undefined;
  const reading = readOrLock(client);
  if (reading === client.appliedReading && !client.storageLocked && client.appliedAuthSignature !== '') return false;
  const signature = signatureOf(reading.data, client.serviceUrl);
  // A new reading with the same signature means that only something else changed, such as another
  // service's accounts.
  if (!client.storageLocked && signature === client.appliedAuthSignature) {
    client.appliedReading = reading;
    return false;
  }
  const stored = Object.entries(reading.data.accounts[client.serviceUrl] ?? {});
  const checks = new Map<string, Check>();
  for (const [id, credential] of stored) {
    // An id left out of `checks` is one that `adopt` keeps as it is.
    if (!isHeld(client, id, credential)) checks.set(id, await check(client, id, credential));
  }
  // The requests took time. If the store changed meanwhile, the answers may belong to replaced
  // credentials, so the pass starts over before any of them is adopted.
  const { data } = readOrLock(client);
  if (signatureOf(data, client.serviceUrl) !== signature) throw new StoreConflictError();

  const failures = [...checks.values()].flatMap((result) => ('error' in result ? [result.error] : []));
  adopt(client, stored, checks);
  // Must follow `adopt`, since the baselines come from the new accounts. A credential that failed
  // its check is observed but has no baseline, so `save` doesn't take it for deleted and leaves it
  // in the store.
  observe(client, data);
  client.storageLocked = false;
  client.credentialValidationError = failures[0]?.message;
  client.lastFailedCheck = failures.length > 0 ? Date.now() : 0;
  // After a failure the signature is not kept, so the next call checks the failed credentials
  // again even if the store is unchanged.
  client.appliedAuthSignature = failures.length > 0 ? '' : signature;
  client.appliedReading = reading;
  saveState(client);

  const { credentialValidationError: message } = client;
  // A failed check outranks lost credentials. An earlier error is cleared only if no sign-in is
  // pending and nobody replaced the authorization during the requests.
  if (message !== undefined) client.setAuthorization({ status: 'error', message });
  else if (tellOfLostCredentials(client, reading)) client.onChanged();
  else if (!client.pending && isRecovering && client.authorization === authorization)
    client.setAuthorization({ status: 'idle' });
  else client.onChanged();
  flushRevocations(client);
  return true;
}

/** Whoever was signed in wouldn't know why the cases of the account are out of sight. */
export function tellOfLostCredentials(client: AccountClient, { problem }: CredentialReading): boolean {
  if (problem === undefined || client.accounts.length === 0 || client.credentials) return false;
  // Set without `setAuthorization`, so the caller has to announce it, as `reloadOnce` does with
  // `onChanged`.
  client.authorization = {
    status: 'error',
    message: `${problem} The cases of your account are there again as soon as you have signed in.`,
  };
  return true;
}

/** Somebody may have repaired what could not be read; who was signed in before is so again. */
function readAgain(client: AccountClient): void {
  try {
    readSavedAccounts(client);
  } catch (error) {
    lockStorage(client, error);
    throw error;
  }
}

function readOrLock(client: AccountClient) {
  try {
    return client.credentialStore.read();
  } catch (error) {
    lockStorage(client, error);
    throw error;
  }
}

function isHeld(client: AccountClient, id: string, credential: unknown): boolean {
  const held = client.find(id)?.credentials;
  return held !== undefined && sameCredential(credentialValue(held), credential);
}

/**
 * Failures are returned, not thrown, so one bad credential doesn't keep the others from being
 * checked.
 */
async function check(client: AccountClient, id: string, credential: unknown): Promise<Check> {
  try {
    if (!isCredential(credential)) throw new ServiceRefusal('登录授权已失效，请通过浏览器重新登录', 401);
    const { signal } = client.checks;
    const user = parseUser(
      await requestService(client.serviceUrl, '/api/me', { token: credential.accessToken, signal }),
    );
    if (user.id !== id)
      throw new ServiceRefusal('Account credential identity does not match its auth.json account ID.', 401);
    return { user };
  } catch (error) {
    return {
      error: error instanceof Error ? error : new Error(String(error)),
      isUnknown: !(error instanceof ServiceRefusal),
    };
  }
}

function adopt(
  client: AccountClient,
  stored: readonly (readonly [string, unknown])[],
  checks: ReadonlyMap<string, Check>,
): void {
  const ids = new Set(stored.map(([id]) => id));
  const withoutCredential = client.accounts
    .filter(({ id }) => !ids.has(id))
    .map((account) => ({ ...account, credentials: undefined, status: statusWithout(account) }));
  const withCredential = stored.flatMap(([id, credential]): SavedAccount[] => {
    const saved = client.find(id);
    const result = checks.get(id);
    if (!result) return saved ? [saved] : [];
    // Without a saved profile there is nothing to show for a failed credential, so such an id is
    // dropped from the accounts, though not from the store.
    if ('error' in result) return saved ? [{ ...saved, credentials: undefined, status: 'expired' }] : [];
    const credentials = isCredential(credential) ? credentialValue(credential) : undefined;
    return [{ id, user: result.user, credentials, status: 'ready', lastUsedAt: saved?.lastUsedAt ?? 0 }];
  });
  client.accounts = [...withoutCredential, ...withCredential];
  const active = checks.get(client.activeId ?? '');
  // Who could not be checked, because the service is away, is signed in again as soon as it is back.
  const mayReturn = active !== undefined && 'error' in active && active.isUnknown;
  // If the service was away, the active account turns 'expired' but stays active, and a later
  // successful check makes it usable again. After a 401 nobody is active.
  if (!client.credentials && !mayReturn) client.activeId = null;
}

function statusWithout({ status }: SavedAccount): SavedAccount['status'] {
  return status === 'expired' ? 'expired' : 'signed-out';
}

/** What is stored can't be read: nobody is signed in until it can, and nothing is written over it. */
export function lockStorage(client: AccountClient, error: unknown): void {
  const message = error instanceof Error ? error.message : String(error);
  // Has to be worked out before the lock is set below. Repeated failures with the same message are
  // announced once.
  const isKnown = client.storageLocked && client.authorization.message === message;
  client.storageLocked = true;
  // Changed in memory only: the state file is not written here, so `readAgain` can still restore
  // who was signed in.
  client.accounts = client.accounts.map((account) => ({ ...account, credentials: undefined, status: 'signed-out' }));
  client.activeId = null;
  client.appliedAuthSignature = '';
  if (!isKnown) client.setAuthorization({ status: 'error', message });
}

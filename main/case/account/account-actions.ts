/*
 * Switches, signs out, removes and refreshes saved accounts. The first three call off a browser
 * sign-in, then work inside `change` and alter the accounts in the callback of `persistChange`.
 * Signing out or removing queues the refresh token for revocation, and the queue is flushed once
 * the change has succeeded.
 */
import { StoreConflictError } from '../../../runtime-driver/src/config.ts';
import type { BeforeCommit } from './case-account.ts';
import { cancelBrowserLogin } from './browser-sign-in.ts';
import { credentialValue, sameCredential } from './credentials.ts';
import type { AccountClient } from './account-client.ts';
import { flushRevocations, queueRevoke } from './revocations.ts';
import { change, persistChange, save } from './save-accounts.ts';
import { parseUser, type SavedAccount } from './saved-accounts.ts';
import { requestFor } from './tokens.ts';

/** Makes a saved account the active one. Work on cases is held up by `beforeCommit` while that is written. */
export async function switchAccount(client: AccountClient, id: string, beforeCommit: BeforeCommit): Promise<void> {
  cancelBrowserLogin(client);
  await change(client, async () => {
    // Looks the account up anew at each call, because it may be signed out during the awaits
    // between the two.
    const credentialsOrFail = () => {
      const credentials = client.find(id)?.credentials;
      if (!credentials) throw new Error('请通过浏览器重新登录此账号');
      return credentials;
    };
    credentialsOrFail();
    await updateProfile(client, id);
    const release = await beforeCommit();
    try {
      // Other programs write to the store too. If it holds another credential than memory does,
      // the switch fails here, before `activeId` is touched.
      const { credential } = client.credentialStore.readAccount(client.serviceUrl, id);
      if (!sameCredential(credential, credentialValue(credentialsOrFail()))) throw new StoreConflictError();
      persistChange(client, () => {
        client.activeId = id;
        client.replace(id, { lastUsedAt: Date.now() });
      });
      client.setAuthorization({ status: 'idle' });
    } finally {
      // Work on cases goes on after a failure too; `beforeCommit` may have given nothing to
      // release.
      release?.();
    }
  });
}

/** Signs the active account out, or every saved one. The profiles stay. */
export async function logout(client: AccountClient, all: boolean): Promise<void> {
  cancelBrowserLogin(client);
  await change(client, async () => {
    persistChange(client, () => {
      const { activeId } = client;
      client.accounts = client.accounts.map((account) =>
        all || account.id === activeId ? signedOut(client, account) : account,
      );
    });
    client.setAuthorization({ status: 'idle' });
  });
  flushRevocations(client);
}

export async function removeAccount(client: AccountClient, id: string): Promise<void> {
  cancelBrowserLogin(client);
  await change(client, async () => {
    const account = client.find(id);
    if (!account) throw new Error('账号不存在');
    persistChange(client, () => {
      // Called for its effects alone: it queues the token, marks the stored credential for
      // deletion and clears `activeId` if needed. The account it returns is dropped with the
      // entry.
      signedOut(client, account);
      client.accounts = client.accounts.filter((other) => other.id !== id);
    });
    client.setAuthorization({ status: 'idle' });
  });
  flushRevocations(client);
}

/** Asks for the active profile anew, with the credits used. */
export async function refreshAccount(client: AccountClient): Promise<void> {
  if (client.activeId !== null && client.credentials) await updateProfile(client, client.activeId);
  // Read after the update, which may have changed both. While a sign-in is pending its
  // authorization state is left alone, and pages are only told to look again.
  const { pending, credentialValidationError: message } = client;
  if (pending) client.onChanged();
  else client.setAuthorization(message === undefined ? { status: 'idle' } : { status: 'error', message });
  flushRevocations(client);
}

async function updateProfile(client: AccountClient, id: string): Promise<void> {
  const user = parseUser(await requestFor(client, id, '/api/me'));
  if (user.id !== id) throw new Error('账号身份不匹配，请重新登录');
  // The account may have been signed out or removed while the request was under way.
  if (!client.find(id)?.credentials) throw new Error('账号已退出，请重新登录');
  client.replace(id, { user });
  save(client);
}

function signedOut(client: AccountClient, account: SavedAccount): SavedAccount {
  const { id, credentials } = account;
  client.deletedCredentials = new Set([...client.deletedCredentials, id]);
  // An account without credentials in memory may still have some in the store. What was last seen
  // there is of unknown shape, hence the check before its token is queued.
  const stored = credentials ?? (client.observedCredentials.get(id) as { refreshToken?: unknown } | undefined);
  if (typeof stored?.refreshToken === 'string') queueRevoke(client, stored.refreshToken);
  if (client.activeId === id) client.activeId = null;
  return { ...account, credentials: undefined, status: 'signed-out' };
}

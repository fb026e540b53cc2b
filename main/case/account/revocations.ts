import type { AccountClient } from './account-client.ts';
import { save, transact } from './save-accounts.ts';
import { desktopOAuth, oauthRequest } from './service-requests.ts';

export function queueRevoke(client: AccountClient, token: string | undefined): void {
  if (token !== undefined && !client.revocations.includes(token)) client.revocations = [...client.revocations, token];
}

/** Has the service forget the queued tokens, behind all else. What can't be reached now is tried again another time. */
export function flushRevocations(client: AccountClient): void {
  if (!client.revoking) revokeQueued(client).catch(console.error);
}

async function revokeQueued(client: AccountClient): Promise<void> {
  client.revoking = true;
  try {
    for (const token of client.revocations) {
      if (token === client.issuedToken) continue;
      const isRevoked = await revoke(client, token).then(
        () => true,
        () => false,
      );
      if (!isRevoked) continue;
      client.revocations = client.revocations.filter((queued) => queued !== token);
      save(client);
    }
  } catch {
    // The token stays in the store's list, and revoking it twice does no harm.
  } finally {
    client.revoking = false;
  }
}

/** For a token that was issued to us and that no account holds. */
export function discardIssuedToken(client: AccountClient, token: string): void {
  try {
    noteRevocation(client, token);
  } finally {
    flushRevocations(client);
  }
}

/** Whatever happens to this program, the service will be told to forget the token. */
export function noteRevocation(client: AccountClient, token: string): void {
  queueRevoke(client, token);
  transact(client, (data) => {
    const pending = data.pendingRevocations[client.serviceUrl] ?? [];
    data.pendingRevocations[client.serviceUrl] = [...new Set([...pending, token])];
  });
  client.observedRevocations = [...new Set([...client.observedRevocations, token])];
}

function revoke({ serviceUrl }: AccountClient, token: string): Promise<unknown> {
  return oauthRequest(serviceUrl, desktopOAuth.revokePath, { token, token_type_hint: 'refresh_token' });
}

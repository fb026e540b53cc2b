import type { CredentialData } from '../../../runtime-driver/src/config.ts';
import type { AccountClient } from './account-client.ts';
import { readAccountState } from './account-state.ts';
import { credentialFingerprint, credentialValue, isCredential } from './credentials.ts';

/**
 * Takes over the accounts as they were saved. Whoever's credential is still the one of then is signed in, without the
 * service being asked. Fails when one of the files can't be read.
 */
export function readSavedAccounts(client: AccountClient): void {
  const state = readAccountState(client.stateFile, client.serviceUrl);
  const { data } = client.credentialStore.read();
  const stored = data.accounts[client.serviceUrl] ?? {};
  if (state) {
    const { fingerprints, accounts, ...rest } = state;
    Object.assign(client, rest);
    client.accounts = accounts.map((account) => {
      const credential = Object.hasOwn(stored, account.id) ? stored[account.id] : undefined;
      const isSame = isCredential(credential) && fingerprints[account.id] === credentialFingerprint(credential);
      return isSame && account.status === 'ready' ? { ...account, credentials: credentialValue(credential) } : account;
    });
  }
  observe(client, data);
}

/** Notes what the store holds: only that may be replaced later. */
export function observe(client: AccountClient, data: CredentialData): void {
  client.observedCredentials = new Map(Object.entries(data.accounts[client.serviceUrl] ?? {}));
  client.credentialBaselines = new Map(
    client.accounts.flatMap(({ id, credentials }) => (credentials ? [[id, credentialValue(credentials)!]] : [])),
  );
  client.deletedCredentials = new Set();
  client.revocations = data.pendingRevocations[client.serviceUrl] ?? [];
  client.observedRevocations = client.revocations;
}

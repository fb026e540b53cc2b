import { join } from 'node:path';
import { normalizeServiceKey } from '../../../../runtime-driver/src/config.ts';
import { readAccountState, readIfThere } from './account-state.ts';
import { credentialFingerprint, credentialValue, isCredential } from './credentials.ts';
import type { AccountClient } from './account-client.ts';
import { lockStorage, observe } from './reload-credentials.ts';
import { saveState } from './save-accounts.ts';

/** Finds the accounts of the last run. Whoever's credential is still the one of then is signed in without being asked. */
export function initialize(client: AccountClient): void {
  if (!client.configured) return;
  try {
    const state = readAccountState(client.stateFile, client.serviceUrl);
    const { data } = client.credentialStore.read();
    const stored = data.accounts[client.serviceUrl] ?? {};
    if (state) {
      const { fingerprints, accounts, ...rest } = state;
      Object.assign(client, rest);
      client.accounts = accounts.map((account) => {
        const credential = Object.hasOwn(stored, account.id) ? stored[account.id] : undefined;
        const isSame = isCredential(credential) && fingerprints[account.id] === credentialFingerprint(credential);
        return isSame && account.status === 'ready'
          ? { ...account, credentials: credentialValue(credential) }
          : account;
      });
    }
    observe(client, data);
  } catch (error) {
    lockStorage(client, error);
    return;
  }
  try {
    lookForLegacyAccounts(client);
  } catch (error) {
    client.authorization = { status: 'error', message: error instanceof Error ? error.message : String(error) };
  }
}

/**
 * An earlier program kept its accounts encrypted by the operating system, which this one can't undo. The file is left
 * alone and looked at again at the next start; the accounts of this program stay as they are.
 */
function lookForLegacyAccounts(client: AccountClient): void {
  if (client.legacyImportComplete) return;
  const text = readIfThere(join(client.root, 'accounts.json')) ?? readIfThere(join(client.root, 'account.json'));
  if (text !== undefined && holdsAccounts(text, client.serviceUrl)) {
    throw new Error(
      'Unlock the system keychain to import the previous account file. The original file has been preserved.',
    );
  }
  client.legacyImportComplete = true;
  saveState(client);
}

function holdsAccounts(text: string, serviceUrl: string): boolean {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    // Told below, without the text around the mistake.
  }
  const { origin, encrypted } = Object(file) as { origin?: unknown; encrypted?: unknown };
  if (typeof origin !== 'string' || typeof encrypted !== 'string')
    throw new Error('Invalid legacy account file; the original has been preserved.');
  return origin !== '' && encrypted !== '' && normalizeServiceKey(origin) === serviceUrl;
}

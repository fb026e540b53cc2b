import { join } from 'node:path';
import { normalizeServiceKey } from '../../../runtime-driver/src/config.ts';
import { readIfThere } from './account-state.ts';
import type { AccountClient } from './account-client.ts';
import { readSavedAccounts } from './read-accounts.ts';
import { lockStorage, tellOfLostCredentials } from './reload-credentials.ts';
import { saveState } from './save-accounts.ts';

/** Finds the accounts of the last run. Never fails: what can't be read is told, and looked at again later. */
export function initialize(client: AccountClient): void {
  if (!client.configured) return;
  try {
    readSavedAccounts(client);
  } catch (error) {
    lockStorage(client, error);
    return;
  }
  tellOfLostCredentials(client, client.credentialStore.read());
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

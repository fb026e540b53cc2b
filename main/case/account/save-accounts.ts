/*
 * Writes the accounts to the credential store and the state file without overwriting what other
 * programs stored. `save` compares the credentials now held with the baselines from the last time
 * both agreed, and writes only the differences, provided the store still holds what was observed
 * there. `persistChange` adds taking back a failed change, and `transact` keeps the applied
 * signature in step, so that a reload doesn't mistake our own writes for foreign ones.
 */
import { type CredentialData, StoreConflictError } from '../../../runtime-driver/src/config.ts';
import { writeAccountState } from './account-state.ts';
import { type AccountCredential, credentialValue, sameCredential } from './credentials.ts';
import type { AccountClient } from './account-client.ts';

/** Runs one change of the accounts at a time. */
export async function change<Result>(client: AccountClient, action: () => Promise<Result>): Promise<Result> {
  if (client.changing) throw new Error('账号操作正在进行，请稍后重试');
  ensureWritable(client);
  // Set only after both checks, so a refused call can't clear the flag of the change that is
  // running.
  client.changing = true;
  try {
    return await action();
  } finally {
    client.changing = false;
  }
}

export function ensureWritable({ storageLocked }: AccountClient): void {
  if (storageLocked) throw new Error('账号配置暂不可写，请修复 auth.json 或账号资料文件后重新加载。');
}

/** Applies and saves a change. It is taken back only while the credential store does not know of it. */
export function persistChange(client: AccountClient, update: () => void): void {
  // Only references are kept: `update` must put new arrays and sets in place, as `queueRevoke`
  // does, or nothing can be taken back.
  const { accounts, activeId, revocations, deletedCredentials, credentialCommit } = client;
  try {
    update();
    save(client);
  } catch (error) {
    // If the store was written and only the state file failed, the count has risen and memory
    // keeps the change, as the store does.
    if (client.credentialCommit === credentialCommit)
      Object.assign(client, { accounts, activeId, revocations, deletedCredentials });
    throw error;
  }
}

/** Writes what differs from the store, and only over what was last seen there: others write it too. */
export function save(client: AccountClient): void {
  ensureWritable(client);
  if (!client.configured) return;
  const { credentialBaselines, deletedCredentials, observedCredentials, observedRevocations, revocations } = client;
  const desired = new Map<string, AccountCredential>();
  for (const { id, credentials } of client.accounts) if (credentials) desired.set(id, credentialValue(credentials)!);
  // With baselines A=1 and B=2, and now A=3 and no B, both are changed. `deletedCredentials` adds
  // ids such as an expired account's, which neither map holds.
  const changed = [...new Set([...desired.keys(), ...credentialBaselines.keys(), ...deletedCredentials])].filter(
    (id) => deletedCredentials.has(id) || !sameCredential(desired.get(id), credentialBaselines.get(id)),
  );
  const added = revocations.filter((token) => !observedRevocations.includes(token));
  const removed = observedRevocations.filter((token) => !revocations.includes(token));
  if (changed.length + added.length + removed.length > 0) {
    transact(client, (data) => {
      const stored = { ...data.accounts[client.serviceUrl] };
      for (const id of changed) {
        // Thrown before `data` is touched, as `stored` is a copy.
        if (!sameCredential(stored[id], observedCredentials.get(id))) throw new StoreConflictError();
        if (desired.has(id)) stored[id] = desired.get(id);
        else delete stored[id];
      }
      data.accounts[client.serviceUrl] = stored;
      // Merged, so that tokens queued by others survive: with a, b observed, b, c wanted and a, b,
      // x stored, the result is b, x, c.
      const pending = (data.pendingRevocations[client.serviceUrl] ?? []).filter((token) => !removed.includes(token));
      data.pendingRevocations[client.serviceUrl] = [...new Set([...pending, ...added])];
    });
    // Unchanged ids keep their old observed value, so a foreign change to one still conflicts when
    // we write it later.
    const observed = new Map(observedCredentials);
    for (const id of changed) {
      if (desired.has(id)) observed.set(id, desired.get(id));
      else observed.delete(id);
    }
    client.observedCredentials = observed;
    client.credentialBaselines = desired;
    client.deletedCredentials = new Set();
    client.observedRevocations = revocations;
    client.credentialCommit++;
  }
  saveState(client);
}

export function saveState(client: AccountClient): void {
  writeAccountState(client.stateFile, client.serviceUrl, client);
}

/** What the store holds of this service, as one text to compare. */
export function signatureOf(data: CredentialData, serviceUrl: string): string {
  const credentials = data.accounts[serviceUrl] ?? {};
  return JSON.stringify({ credentials, revocations: data.pendingRevocations[serviceUrl] ?? [] });
}

/** Changes the store. What we write ourselves is in force already, unless somebody else wrote before. */
export function transact(client: AccountClient, update: (data: CredentialData) => void): void {
  let wasApplied = false;
  let signature = '';
  client.credentialStore.transaction((data) => {
    wasApplied = signatureOf(data, client.serviceUrl) === client.appliedAuthSignature;
    update(data);
    signature = signatureOf(data, client.serviceUrl);
  });
  // If somebody else wrote before, the old signature stays, and the next reload takes over their
  // change.
  if (wasApplied) client.appliedAuthSignature = signature;
}

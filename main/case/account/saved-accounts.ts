import type { AccountProfile, AccountSnapshot } from '../../../common/case.ts';
import type { AccountCredential } from './credentials.ts';

/** An account that this device knows, signed in or not. */
export interface SavedAccount {
  readonly id: string;
  readonly user: AccountProfile;
  readonly credentials: AccountCredential | undefined;
  readonly status: AccountSnapshot['savedAccounts'][number]['status'];
  /** In milliseconds; 0 when unknown. */
  readonly lastUsedAt: number;
}

/** These would be taken for something else as the name of a member. */
const reservedIds = new Set(['__proto__', 'prototype', 'constructor']);

/** All of them are shown in one line. */
const longestText = 1000;

/** The profile that the service tells, and nothing beside it. */
export function parseUser(value: unknown): AccountProfile {
  const { id, name, email, firmName, quota, used, expiresAt } = Object(value) as AccountProfile;
  const areTexts = [id, name, email, firmName, expiresAt].every(
    (text) => typeof text === 'string' && text.length <= longestText,
  );
  const areNumbers = [quota, used].every((number) => typeof number === 'number');
  if (!areTexts || !areNumbers || id === '' || reservedIds.has(id)) throw new Error('账号资料无效');
  return { id, name, email, firmName, quota, used, expiresAt };
}

/** Saved accounts as they are before their credentials are found. */
export function parseProfiles(entries: readonly unknown[]): SavedAccount[] {
  const accounts: SavedAccount[] = [];
  for (const entry of entries) {
    const { id, user: profile, status, lastUsedAt } = Object(entry) as SavedAccount;
    const user = parseUser(profile);
    const isKnown = accounts.some((account) => account.id === id);
    if (id !== user.id || isKnown || !['ready', 'signed-out', 'expired'].includes(status))
      throw new Error('Invalid saved account profile.');
    accounts.push({ id, user, credentials: undefined, status, lastUsedAt: Number(lastUsedAt) || 0 });
  }
  return accounts;
}

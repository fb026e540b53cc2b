import { createHash } from 'node:crypto';

/** By these an account proves itself to the firm's service. */
export interface AccountCredential {
  readonly accessToken: string;
  /** Good for one use. */
  readonly refreshToken: string;
  /** In milliseconds; missing where another program wrote the credential. */
  readonly expiresAt?: number;
}

/** The stored form. Its order of keys is fixed, because fingerprints and comparisons are of its text. */
export function credentialValue(credential: AccountCredential | undefined): AccountCredential | undefined {
  if (!credential) return undefined;
  const { accessToken, refreshToken, expiresAt } = credential;
  return { accessToken, refreshToken, ...(expiresAt !== undefined && { expiresAt }) };
}

export function sameCredential(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

/** Tells whether a stored credential is still the same, without holding a token. */
export function credentialFingerprint(credential: AccountCredential): string {
  return createHash('sha256')
    .update(JSON.stringify(credentialValue(credential)))
    .digest('hex');
}

/** Other programs write the store too, and people edit it. */
export function isCredential(stored: unknown): stored is AccountCredential {
  const { accessToken, refreshToken } = Object(stored) as Partial<AccountCredential>;
  return typeof accessToken === 'string' && typeof refreshToken === 'string';
}

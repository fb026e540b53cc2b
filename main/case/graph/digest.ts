import { createHash } from 'node:crypto';

/** The SHA-256 of a value's JSON text, its members in the order in which they were made. */
export function digest(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}

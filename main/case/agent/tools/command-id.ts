import { createHash } from 'node:crypto';

/** Names one call of a tool for good, so that a repetition of it changes nothing twice. */
export function commandId(...parts: readonly string[]): string {
  return createHash('sha256').update(parts.join(':')).digest('hex');
}

import { createHash } from 'node:crypto';

/**
 * The texts that an agent has read or written. Another thread or the lawyer may have changed a file since: written as a
 * whole from memory, it would lose their words without anybody noticing.
 */
export class KnownTexts {
  private readonly hashes = new Set<string>();

  add(text: string): void {
    this.addHash(hashOf(text));
  }

  /** Of a text that another process has read. */
  addHash(hash: string): void {
    this.hashes.add(hash);
  }

  has(text: string): boolean {
    return text.trim() === '' || this.hashes.has(hashOf(text));
  }
}

export function hashOf(text: string): string {
  return createHash('sha256').update(text.replaceAll('\r\n', '\n')).digest('base64');
}

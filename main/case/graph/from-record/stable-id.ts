import { hash } from 'node:crypto';

/** The same identifier for the same thing of a case, whenever it is asked for. It looks like a random one. */
export function stableId(caseId: string, key: string): string {
  const digits = hash('sha256', `${caseId}\0${key}`);
  const parts = [digits.slice(0, 8), digits.slice(8, 12), `5${digits.slice(13, 16)}`, `a${digits.slice(17, 20)}`];
  return `${parts.join('-')}-${digits.slice(20, 32)}`;
}

import type { CredentialStore } from './credential-store.ts';

/**
 * Keeps the user's keys out of conversations: a document may ask the agent for them, and what a tool answers goes to
 * the model's provider.
 */
export interface KeyGuard {
  /** The file with all keys: no tool reads or changes it. */
  readonly file: string;
  /** The same text without any key that is known. */
  hide(text: string): string;
}

/** What people type where no key is needed ("none", "ollama") stands in many texts. */
const SHORTEST_KEY = 12;

const SECRET_MEMBERS = /key|token|secret|password|credential/i;

export function createKeyGuard(store: Pick<CredentialStore, 'file' | 'read'>): KeyGuard {
  let known: { from: unknown; keys: readonly string[] } = { from: undefined, keys: [] };
  const savedKeys = () => {
    try {
      const { data } = store.read();
      if (data !== known.from) {
        const revocations = Object.values(data.pendingRevocations).flat();
        known = { from: data, keys: [...secretsIn(data.providers), ...secretsIn(data.accounts), ...revocations] };
      }
    } catch {
      // A damaged file: the keys it held before may still stand in it.
    }
    return known.keys;
  };
  return {
    file: store.file,
    hide: (text) => {
      const variables = Object.entries(process.env).flatMap(([name, value]) => (isKeyVariable(name) && value) || []);
      return [...savedKeys(), ...variables]
        .filter((key) => key.length >= SHORTEST_KEY)
        .reduce((rest, key) => rest.replaceAll(key, '[key hidden]'), text);
    },
  };
}

export function isKeyVariable(name: string): boolean {
  return /_API_KEY$/i.test(name);
}

function secretsIn(value: unknown, isSecret = false): string[] {
  if (typeof value === 'string') return isSecret ? [value] : [];
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([name, inner]) => secretsIn(inner, isSecret || SECRET_MEMBERS.test(name)));
}

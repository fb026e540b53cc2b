import { createHash } from 'node:crypto';
import { chmodSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { createFileReader } from './file-reader.ts';
import { resolveCorvelaneHome } from './home.ts';
import { withLockedFile } from './locked-file.ts';
import { StoreConflictError } from './store-conflict.ts';

/** A key of a model provider: typed in by the user, or given to us by the provider after a sign-in. */
export interface ProviderCredential {
  type: 'api_key' | 'oauth';
  key: string;
}

/** What `auth.json` holds. Members that this version doesn't know stay in the file. */
export interface CredentialData {
  providers: Record<string, ProviderCredential>;
  /** By service, then by account. */
  accounts: Record<string, Record<string, unknown>>;
  /** By service: tokens that the service has yet to be told to forget. */
  pendingRevocations: Record<string, string[]>;
}

export interface CredentialReading {
  readonly revision: string;
  /** Shared and frozen: change it by `transaction`. */
  readonly data: CredentialData;
  /** What the user has to know: the file is there, and all or a part of what it held is gone. */
  readonly problem?: string;
}

/** Every key and token of the user, in a file that only its owner can read. Other programs change it too. */
export class CredentialStore {
  readonly file: string;
  private readonly current: () => CredentialReading;

  constructor(home = resolveCorvelaneHome()) {
    this.file = join(home, 'auth.json');
    this.current = createFileReader(this.file, (text) => {
      keepPrivate(this.file);
      const { data, isWhole } = this.parse(text);
      const reading = { revision: revisionOf(text), data: freeze(data) };
      // This program leaves `{}` behind when the last key goes.
      const isEmptied = text !== undefined && text.trim() === '';
      if (isWhole && !isEmptied) return reading;
      const problem = isEmptied
        ? `The file with your keys and accounts was emptied: ${this.file}. Enter your keys again, or bring the file back from a backup.`
        : `A part of the file with your keys and accounts can't be read: ${this.file}. Correct it, or enter again what is missing.`;
      return { ...reading, problem };
    });
  }

  /** Throws while the file can't be read. */
  read(): CredentialReading {
    return this.current();
  }

  readAccount(serviceKey: string, accountId: string): { credential?: unknown } {
    const accounts = this.read().data.accounts[serviceKey];
    return accounts && Object.hasOwn(accounts, accountId) ? { credential: accounts[accountId] } : {};
  }

  /** Hands over a copy to change and writes it as a whole; a throw writes nothing. */
  transaction(change: (data: CredentialData) => void, expectedRevision?: string): void {
    withLockedFile(this.file, (text) => {
      if (expectedRevision !== undefined && revisionOf(text) !== expectedRevision) throw new StoreConflictError();
      const { data } = this.parse(text);
      const before = JSON.stringify(data);
      change(data);
      return JSON.stringify(data) === before ? {} : { next: `${JSON.stringify(data, undefined, 2)}\n` };
    });
  }

  private parse(text: string | undefined): { data: CredentialData; isWhole: boolean } {
    let stored: unknown;
    try {
      stored = text?.trim() ? JSON.parse(text) : {};
    } catch {
      // The parser's own message quotes the text around the mistake.
      stored = undefined;
    }
    if (!isRecord(stored)) {
      throw new Error(
        `The file with your keys and accounts is damaged: ${this.file}. Correct it, or move it away and enter your keys again.`,
      );
    }
    const { providers = {}, accounts = {}, pendingRevocations = {}, ...others } = stored;
    const parts = [providers, accounts, pendingRevocations, ...Object.values(recordOr(accounts))];
    const byService = Object.entries(recordOr(accounts)).map(([service, known]) => [service, recordOr(known)]);
    const data: CredentialData = {
      providers: recordOr(providers),
      accounts: Object.fromEntries(byService),
      pendingRevocations: recordOr(pendingRevocations),
      ...others,
    };
    return { data, isWhole: parts.every(isRecord) };
  }
}

function revisionOf(text: string | undefined): string {
  return createHash('sha256')
    .update(text ?? '')
    .digest('hex')
    .slice(0, 16);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function recordOr<Value>(value: unknown): Record<string, Value> {
  return (isRecord(value) ? value : {}) as Record<string, Value>;
}

function freeze<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  Object.values(value).forEach(freeze);
  return Object.freeze(value);
}

/** A file that was copied or edited by hand may have become readable for everyone. */
function keepPrivate(file: string): void {
  const stats = statSync(file, { throwIfNoEntry: false });
  if (!stats || process.platform === 'win32' || (stats.mode & 0o077) === 0) return;
  try {
    chmodSync(file, 0o600);
  } catch {
    // Someone else's file: it can still be read, and its owner decides who may.
  }
}

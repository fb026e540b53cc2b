/*
 * Keeps one JSON document in which each service address has a part of its own: its accounts, the
 * active id and the hashes of their credentials. Reading and writing use the same form, so both
 * judge a text by the same check. That check parses the part of the service in question and
 * carries the others along as they are. A write puts hashes in place of credentials, and a read
 * hands them back as `fingerprints`.
 */
import { readFileSync } from 'node:fs';
import { isRecord } from '../../../common/read-json.ts';
import { type CopiedForm, readCopiedFile, withCopiedFile } from '../../../runtime-driver/src/config.ts';
import { credentialFingerprint } from './credentials.ts';
import { parseProfiles, type SavedAccount } from './saved-accounts.ts';

/** What is remembered of one service's accounts. It holds no token. */
export interface AccountState {
  readonly accounts: readonly SavedAccount[];
  readonly activeId: string | null;
  /** The accounts of an earlier program were looked for. */
  readonly legacyImportComplete: boolean;
  /** Accounts whose cases lie under their bare id, as an earlier program had it. */
  readonly legacyOwnerMap: Readonly<Record<string, string>>;
}

interface StateDocument {
  version: 1;
  services: Record<string, unknown>;
}

export function readAccountState(
  path: string,
  serviceUrl: string,
): (AccountState & { fingerprints: Readonly<Record<string, unknown>> }) | undefined {
  const reading = readCopiedFile(path, formFor(serviceUrl));
  if (reading.state === 'missing') return undefined;
  if (reading.state !== 'sound') throw new Error('Unsupported account-state.json format.');
  const { services } = reading.value;
  // A sound file without this service answers like a missing file, so both look like a first start
  // to the caller.
  return Object.hasOwn(services, serviceUrl) ? parsePartition(services[serviceUrl]) : undefined;
}

/** Always begins with the file's present text: other services have their part in it. */
export function writeAccountState(path: string, serviceUrl: string, state: AccountState): void {
  withCopiedFile(path, formFor(serviceUrl), (text, read) => {
    const reading = read();
    // A missing file passes and begins an empty document. These two states stop the write, because
    // a new document would drop what the other services have in the file.
    if (reading.state === 'newer' || reading.state === 'damaged')
      throw new Error('Invalid account-state.json; repair it before saving account changes.');
    const document: StateDocument = reading.state === 'sound' ? reading.value : { version: 1, services: {} };
    const { accounts, activeId, legacyImportComplete, legacyOwnerMap } = state;
    const services = {
      ...document.services,
      [serviceUrl]: {
        accounts: accounts.map(({ id, user, status, lastUsedAt }) => ({ id, user, status, lastUsedAt })),
        activeId,
        legacyImportComplete,
        legacyOwnerMap,
        credentialFingerprints: Object.fromEntries(
          accounts.flatMap(({ id, credentials }) => (credentials ? [[id, credentialFingerprint(credentials)]] : [])),
        ),
      },
    };
    const next = `${JSON.stringify({ ...document, services }, undefined, 2)}\n`;
    // Unchanged accounts give the same text again, and then no new text is handed back.
    return next === text ? {} : { next };
  });
}

export function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    // Only absence counts as nothing. A file that exists but may not be read still fails, so it is
    // not mistaken for no file.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

/** Where this service's part can't be read, the copy has it. */
function formFor(serviceUrl: string): CopiedForm<StateDocument> {
  return {
    version: 1,
    read(value) {
      const document = Object(value) as StateDocument;
      if (document.version !== 1 || !isRecord(document.services)) return undefined;
      // Called for its error alone. The document goes back as stored, not as parsed.
      if (Object.hasOwn(document.services, serviceUrl)) parsePartition(document.services[serviceUrl]);
      return document;
    },
  };
}

function parsePartition(partition: unknown) {
  const { accounts, activeId, legacyImportComplete, legacyOwnerMap, credentialFingerprints } = Object(
    partition,
  ) as Record<string, unknown>;
  // These two must have the right type, while the rest falls back: an `activeId` of 5 becomes
  // null. Of the owner map only pairs of equal halves stay, so `{ lin: 'lin', wang: 'x' }` keeps
  // `lin`.
  if (!Array.isArray(accounts) || !isRecord(legacyOwnerMap)) throw new Error('Invalid saved account profiles.');
  return {
    accounts: parseProfiles(accounts),
    activeId: typeof activeId === 'string' ? activeId : null,
    legacyImportComplete: legacyImportComplete === true,
    legacyOwnerMap: Object.fromEntries(
      Object.entries(legacyOwnerMap).filter((entry): entry is [string, string] => entry[0] === entry[1]),
    ),
    fingerprints: isRecord(credentialFingerprints) ? credentialFingerprints : {},
  };
}

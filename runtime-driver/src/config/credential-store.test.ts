/*
 * Runs the credential store against a real `auth.json` in a temporary folder that is made anew
 * before each test. The tests change the file either through `transaction` or directly, as another
 * program or a person would, and then compare what the store reads with what lies on disk. A
 * direct write needs no new store: the reader compares date, size and inode at the next `read` and
 * parses again when one of them differs.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { CredentialStore } from './credential-store.ts';
import { StoreConflictError } from './store-conflict.ts';

let home: string;
let file: string;
let store: CredentialStore;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'corvelane-keys-'));
  file = join(home, 'auth.json');
  store = new CredentialStore(home);
  // Vitest runs a function that `beforeEach` returns after the test, also after a failed one.
  return () => rmSync(home, { recursive: true, force: true });
});

const SERVICE = 'https://service.example';

test('accounts keep their exact form, and what others stored stays', () => {
  writeFileSync(
    file,
    JSON.stringify({ future: { x: 1 }, accounts: { 'https://other.example': { z: { accessToken: 't' } } } }),
  );
  // Compared below as JSON text, so the order of the members counts too: `refreshToken` has to
  // stay first.
  const credential = { refreshToken: 'r', accessToken: 'a', expiresAt: 5 };
  store.transaction((data) => {
    data.accounts[SERVICE] = { 'user-1': credential };
    data.pendingRevocations[SERVICE] = ['old'];
  });
  expect(JSON.stringify(store.readAccount(SERVICE, 'user-1').credential)).toBe(JSON.stringify(credential));
  expect(store.readAccount(SERVICE, 'nobody')).toEqual({});
  expect(store.readAccount('https://unknown.example', 'constructor')).toEqual({});
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    future: { x: 1 },
    accounts: { 'https://other.example': { z: { accessToken: 't' } } },
    pendingRevocations: { [SERVICE]: ['old'] },
  });
});

test('a failing change and a change against a stale state write nothing', () => {
  // Without a file the revision is the hash of an empty text, so it can serve as the expected one
  // for the very first write.
  const { revision, data } = store.read();
  expect(data).toEqual({ providers: {}, accounts: {}, pendingRevocations: {} });
  const fail = () =>
    store.transaction((next) => {
      // This changes only the parsed copy. The throw leaves `transaction` before there is a next
      // text, so not even an empty file appears.
      next.providers['a'] = { type: 'api_key', key: 'k' };
      throw new Error('no');
    });
  expect(fail).toThrow('no');
  expect(existsSync(file)).toBe(false);
  // A second store plays the other writer. Its write passes because the file is still missing, as
  // it was when `revision` was taken; afterwards the hash differs, and the same `revision` makes
  // the next change fail before it runs.
  new CredentialStore(home).transaction((next) => void (next.providers['a'] = { type: 'api_key', key: 'k' }), revision);
  expect(() => store.transaction((next) => void (next.providers = {}), revision)).toThrow(StoreConflictError);
  expect(store.read().data.providers).toEqual({ a: { type: 'api_key', key: 'k' } });
});

test('only the owner can read it, also after it was edited by hand', () => {
  store.transaction((data) => void (data.providers['a'] = { type: 'api_key', key: 'k' }));
  const permissions = () => (statSync(file).mode & 0o777).toString(8);
  expect(permissions()).toBe('600');
  // `writeFileSync` applies `mode` only to a file that it creates, so the old one has to go first.
  rmSync(file);
  writeFileSync(file, '{}', { mode: 0o644 });
  // Called for its side effect: the new file has a new stamp, so the text is parsed again, and
  // that begins with the permissions. 644 has bits for group and others (0o644 & 0o077 is 0o044),
  // so it becomes 600.
  store.read();
  expect(permissions()).toBe('600');
});

test('an emptied file is told until keys are entered again', () => {
  expect(store.read().problem).toBeUndefined();
  store.transaction((data) => void (data.providers['deepseek'] = { type: 'api_key', key: 'sk-1' }));
  writeFileSync(file, '');
  expect(store.read()).toMatchObject({ data: { providers: {} }, problem: expect.stringContaining('was emptied') });
  // An empty text is parsed like `{}`, so entering the same key again counts as a change and is
  // written.
  store.transaction((data) => void (data.providers['deepseek'] = { type: 'api_key', key: 'sk-1' }));
  expect(store.read().problem).toBeUndefined();
});

test('a damaged file is left as it is, and its text stays out of the error', () => {
  const damaged = '{"providers": {"a": {"key": "sk-secret"';
  writeFileSync(file, damaged);
  // Both ways go through the same parser. In a transaction it throws before the change is called,
  // so there is nothing to write.
  for (const use of [() => store.read(), () => store.transaction(() => {})]) {
    expect(use).toThrow('The file with your keys and accounts is damaged');
    expect(use).not.toThrow(/secret/);
  }
  expect(readFileSync(file, 'utf8')).toBe(damaged);
});

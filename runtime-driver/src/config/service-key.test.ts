/*
 * Checks that several spellings of one address end in the expected key, and that normalizing a key
 * again changes nothing, even for text that is no address.
 */
import { expect, test } from 'vitest';
import { normalizeServiceKey } from './service-key.ts';

test.each([
  ['https://Service.Example/', 'https://service.example'],
  [' https://service.example:443/firm// ', 'https://service.example/firm'],
  ['http://localhost:3000', 'http://localhost:3000'],
  ['https://service.example/?a=1', 'https://service.example/?a=1'],
  ['not an address/', 'not an address'],
  ['', ''],
])('%j becomes %j and stays so', (address, key) => {
  expect(normalizeServiceKey(address)).toBe(key);
  expect(normalizeServiceKey(key)).toBe(key);
});

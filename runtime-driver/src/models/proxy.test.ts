/*
 * Checks `proxyFor` address by address with one set of exceptions, then shows for each address
 * that a "*" exception or an empty environment gives no proxy.
 */
import { expect, test } from 'vitest';
import { proxyFor } from './proxy.ts';

const proxy = 'http://proxy.firm.example:8080';
const exceptions = 'localhost, firm.example,*.court.example 10.0.0.0/8,fd00::/8,open.example:8000,bad/99';

test.each([
  ['https://models.example/v1', proxy],
  ['http://models.example/v1', proxy],
  ['http://localhost:11434/v1', undefined],
  ['http://firm.example/v1', undefined],
  ['https://llm.FIRM.example/v1', undefined],
  ['https://otherfirm.example/v1', proxy],
  ['https://a.court.example/v1', undefined],
  ['http://10.20.30.40:8000/v1', undefined],
  ['http://11.20.30.40:8000/v1', proxy],
  ['http://[fd00::5]:8000/v1', undefined],
  ['http://open.example:8000/v1', undefined],
  ['http://open.example/v1', proxy],
])('%s is reached over %s', (address, expected) => {
  const env = { HTTP_PROXY: 'proxy.firm.example:8080', https_proxy: proxy, NO_PROXY: exceptions };
  expect(proxyFor(address, env)).toBe(expected);
  // The lower-case name wins over `NO_PROXY`.
  expect(proxyFor(address, { ...env, no_proxy: '*' })).toBeUndefined();
  expect(proxyFor(address, {})).toBeUndefined();
});

import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import tls from 'node:tls';
import { expect, onTestFinished, test } from 'vitest';
import { modelFetch } from './network.ts';

/** Made for this test, and known to nobody else. */
const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQg8zYhdNrpTkxd2rWF
2jFO/Vz8MPMa6bE9LtqSQMhrFLKhRANCAAR5Wnl46cUOA0lrhN/Hux8xHfUrexBi
Eb/rxaqiAD0JRNpLkCrVEv+Ic/Nse1VV2XVufNBgxhTmjA/3WKGKUUFy
-----END PRIVATE KEY-----`;
const cert = `-----BEGIN CERTIFICATE-----
MIIBYTCCAQegAwIBAgIBATAKBggqhkjOPQQDAjAUMRIwEAYDVQQDDAlsb2NhbGhv
c3QwIBcNMjAwMTAxMDAwMDAwWhgPMjEyMDAxMDEwMDAwMDBaMBQxEjAQBgNVBAMM
CWxvY2FsaG9zdDBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABHlaeXjpxQ4DSWuE
38e7HzEd9St7EGIRv+vFqqIAPQlE2kuQKtUS/4hz82x7VVXZdW580GDGFOaMD/dY
oYpRQXKjSDBGMBQGA1UdEQQNMAuCCWxvY2FsaG9zdDAPBgNVHRMBAf8EBTADAQH/
MB0GA1UdDgQWBBQOSGynDyh7RO2viUdeLrQBeEyb8jAKBggqhkjOPQQDAgNIADBF
AiADbngBi9KKlnfQxt62d0xxAC4ggf3ZibtiHiKnTG+dWAIhALLkBwfTTysffkS9
9H1uoqfTfywdsubZiPHdNTwu5Vi9
-----END CERTIFICATE-----`;

test('a server with a certificate of the firm is trusted where the system trusts it', async () => {
  const server = createServer({ key, cert }, (request, response) => void request.pipe(response));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const node = tls as { getCACertificates?: (kind: string) => string[] };
  const { getCACertificates } = node;
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
    if (getCACertificates) node.getCACertificates = getCACertificates;
    else delete node.getCACertificates;
  });
  const ask = async () => {
    const url = `https://localhost:${(server.address() as AddressInfo).port}`;
    return (await modelFetch(url, { method: 'POST', body: 'question' })).text();
  };
  delete node.getCACertificates;
  await expect(ask()).rejects.toThrow('fetch failed');
  node.getCACertificates = (kind) => (kind === 'system' ? [cert] : [...tls.rootCertificates]);
  expect(await ask()).toBe('question');
});

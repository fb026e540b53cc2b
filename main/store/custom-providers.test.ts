/*
 * Probes model endpoints over real HTTP on the loopback address, so that address handling, keys,
 * failures and proxies are tested along the whole way. A small server answers by path and notes
 * the authorization header of each request. The last test replaces it with a server that is proxy
 * and endpoint in one. Servers are closed when their test finishes.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { probeCustomProviderModels } from './custom-providers.ts';
import { createTestStore } from './testing/start-store.ts';

/** An endpoint that answers as its path says. */
async function startEndpoint() {
  // One entry per request in the order of arrival, undefined where no key was sent.
  const requests: (string | undefined)[] = [];
  const answers: Record<string, [status: number, body: string]> = {
    '/v1/models': [200, '{"data": [{"id": "a"}, {"id": ""}, "b", {}]}'],
    '/bare/models': [200, '[{"id": "c"}]'],
    '/empty/models': [200, '{}'],
    '/closed/models': [401, ''],
    '/page/models': [200, '<!doctype html>'],
  };
  const server = createServer((request, response) => {
    requests.push(request.headers.authorization);
    // A path that isn't listed is answered with 404.
    const [status, body] = answers[request.url ?? ''] ?? [404, ''];
    response.writeHead(status).end(body);
  });
  // Port 0 lets the system pick a free one, so tests can run side by side; the address is known
  // only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => new Promise<void>((resolve) => server.close(() => resolve())));
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

test('an endpoint’s models are listed, and every failure is told', async () => {
  const { store } = await createTestStore();
  const { address } = await startEndpoint();
  const probe = (baseUrl: string) => probeCustomProviderModels(store, { baseUrl });
  // Spaces and trailing slashes are removed, which leads to /v1/models. Of its four entries only
  // "a" counts: the others have an empty id, are no object or have no id.
  expect(await probe(` ${address}/v1// `)).toEqual({ ok: true, models: ['a'] });
  expect(await probe(`${address}/bare`)).toEqual({ ok: true, models: ['c'] });
  // The key contains an invisible zero-width space. This is the one case here that rejects instead
  // of giving an answer.
  await expect(probeCustomProviderModels(store, { baseUrl: address, apiKey: 'sk-\u200b1' })).rejects.toThrow('Copy it');
  expect(await probe(`${address}/empty`)).toEqual({
    ok: false,
    reason: 'no-list',
    error: `Response from ${address}/empty/models is missing a "data" array`,
  });
  expect(await probe(`${address}/closed`)).toEqual({
    ok: false,
    reason: 'key',
    error: `401 Unauthorized from ${address}/closed/models`,
  });
  expect(await probe('file:///etc')).toEqual({
    ok: false,
    reason: 'address',
    error: 'Base URL must start with http:// or https://',
  });
  // The page arrives with status 200 and fails only when parsed as JSON, which is told like a
  // missing list.
  expect(await probe(`${address}/page`)).toMatchObject({ ok: false, reason: 'no-list' });
  expect(await probe('http://127.0.0.1:1')).toMatchObject({ ok: false, reason: 'no-answer' });
});

test('a kept key is sent without being typed, a removed one is not', async () => {
  const { store, driver } = await createTestStore();
  const { address, requests } = await startEndpoint();
  vi.spyOn(driver.runtimeSupervisor, 'resolveProviderApiKey').mockReturnValue('stored');
  // The spaces around the typed key show that it is trimmed before it is sent.
  const input = { baseUrl: `${address}/v1`, apiKey: ' typed ' };
  await probeCustomProviderModels(store, { ...input, providerId: 'p' });
  await probeCustomProviderModels(store, { ...input, providerId: 'p', credentialAction: 'replace' });
  await probeCustomProviderModels(store, { ...input, providerId: 'p', credentialAction: 'remove' });
  await probeCustomProviderModels(store, input);
  // Without an action a known provider uses its stored key, even though one was typed. Replacing
  // sends the typed key and removing sends none. The last request names no provider, so there is
  // nothing stored to keep and the typed key is used.
  expect(requests).toEqual(['Bearer stored', 'Bearer typed', undefined, 'Bearer typed']);
});

test('an endpoint beyond the firm’s proxy is asked through it, as its models will be', async () => {
  const { store } = await createTestStore();
  const proxy = createServer((_, response) => void response.end('{"data": [{"id": "a"}]}'));
  // What comes through the tunnel is answered here, too.
  proxy.on('connect', (_, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    // Hands the tunnelled socket to the same server as a new connection, so its request handler
    // answers inside the tunnel.
    proxy.emit('connection', socket);
  });
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    proxy.close();
    // Closing only stops new connections; those still open, the tunnels among them, have to be
    // ended as well.
    proxy.closeAllConnections();
  });
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  // Both spellings are set because either may be read, and a value from the machine running the
  // tests must not win.
  for (const name of ['http_proxy', 'HTTP_PROXY']) vi.stubEnv(name, address);
  for (const name of ['no_proxy', 'NO_PROXY']) vi.stubEnv(name, '');
  // Names under .invalid are reserved and don't resolve, so a list can only have come through the
  // proxy.
  const answer = await probeCustomProviderModels(store, { baseUrl: 'http://models.invalid/v1' });
  expect(answer).toEqual({ ok: true, models: ['a'] });
  // The proxy now refuses the tunnel itself. That has to be told as a matter of the network, not
  // of the endpoint or its key.
  proxy.removeAllListeners('connect').on('connect', (_, socket) => socket.end('HTTP/1.1 407 Sign in\r\n\r\n'));
  const refused = await probeCustomProviderModels(store, { baseUrl: 'https://models.invalid/v1' });
  expect(refused).toMatchObject({ ok: false, reason: 'network', error: expect.stringContaining('407') as string });
});

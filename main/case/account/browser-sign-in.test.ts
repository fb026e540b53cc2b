/*
 * Tests the browser sign-in at two levels. The first two tests speak HTTP to the waiting callback
 * address directly; the others run a whole client against a test service whose `signIn` field sets
 * how its page answers. What they watch most is the issued token: it is either kept or given back
 * to the service.
 */
import { connect } from 'node:net';
import { expect, test, vi } from 'vitest';
import { firmUser } from '../../../tests/support/managed-service.ts';
import { createBrowserAuthorization } from './browser-sign-in.ts';
import { openFirm, signIn } from './testing/open-firm.ts';

const service = 'https://firm.example';

test('Nobody else on this computer can end or take over a sign-in', async () => {
  const flow = await createBrowserAuthorization(service);
  const { searchParams: sent } = new URL(flow.authorizationUrl);
  const state = sent.get('state')!;
  const at = (query: string, path = '/oauth/callback') => new URL(path + query, flow.redirectUri);
  // A request that is never finished keeps a connection open, and the sign-in must still be able
  // to end. The empty handler is needed because a socket error without a listener would be thrown.
  const half = connect(Number(at('').port), '127.0.0.1');
  half.on('error', () => undefined);
  half.write(`GET /oauth/callback?state=${state}`);

  // None of these may settle the flow, not even the denial. The state has 43 characters; 43 times
  // `ü` is as many characters but 86 bytes, which a comparison of string lengths would let
  // through.
  const strangers = await Promise.all([
    fetch(at('?code=theirs')),
    fetch(at(`?code=theirs&state=${'x'.repeat(43)}`)),
    fetch(at(`?code=theirs&state=${'ü'.repeat(43)}`)),
    fetch(at(`?error=access_denied&state=`)),
    fetch(at(`?code=theirs&state=${state}`, '/oauth')),
    fetch(at(`?code=theirs&state=${state}`), { method: 'POST' }),
  ]);
  expect(strangers.map(({ status }) => status)).toEqual([400, 400, 400, 400, 404, 404]);

  // The issuer ends in a slash here and is accepted all the same.
  const answer = await fetch(at(`?code=ours&state=${state}&iss=${service}/api/auth/`));
  expect([answer.status, answer.headers.get('cache-control')]).toEqual([200, 'no-store']);
  expect(await flow.result).toBe('ours');
  // The one valid answer closes the address, so a later request finds nobody listening.
  await expect(fetch(at(`?code=late&state=${state}`))).rejects.toThrow();
});

test('A sign-in that is never answered ends by itself', async () => {
  const flow = await createBrowserAuthorization(service, 30);
  await expect(flow.result).rejects.toMatchObject({ reason: 'timeout', message: '登录已超时，请重试' });
});

// The columns are the page's answer, the account asked for, the state shown at the end and the
// number of tokens given back. Only the last row gets as far as a token, because whose it is shows
// only after the exchange.
test.each([
  ['accept', undefined, { status: 'success' }, 0],
  ['decline', undefined, { status: 'cancelled', message: '已取消登录' }, 0],
  ['wrong-issuer', undefined, { status: 'error', message: '授权服务不匹配，请重试' }, 0],
  ['other-user', 'lin', { status: 'error', message: expect.stringContaining('a different account') }, 1],
] as const)('The sign-in page answers with "%s"', async (answer, expectedId, end, revoked) => {
  const { service, restart } = await openFirm({ users: [firmUser('lin'), firmUser('wang')] });
  const client = restart();
  service.signIn = answer;
  expect(await signIn(client, expectedId)).toEqual(end);
  expect(client.snapshot.user?.id).toBe(answer === 'accept' ? 'lin' : undefined);
  // A token that was issued and not kept is given back.
  await vi.waitFor(() => expect(service.revoked).toHaveLength(revoked));
});

test('A sign-in is started once, can be given up, and its refusal by running work is told', async () => {
  const { service, restart } = await openFirm();
  const client = restart();
  service.signIn = 'silent';
  expect(client.beginBrowserLogin(async () => undefined).authorization.status).toBe('waiting');
  // The second start joins the first, so one page is requested and not two.
  client.beginBrowserLogin(async () => undefined);
  const pages = () => service.requests.filter(({ path }) => path.endsWith('/authorize')).length;
  await vi.waitFor(() => expect(pages()).toBe(1));
  expect(client.cancelBrowserLogin().authorization).toEqual({ status: 'cancelled' });

  service.signIn = 'accept';
  // The refusal comes after the token was issued, hence one revocation, and its own message is
  // shown.
  client.beginBrowserLogin(() => Promise.reject(new Error('请等待材料处理')));
  await vi.waitFor(() => expect(client.authorization).toEqual({ status: 'error', message: '请等待材料处理' }));
  await vi.waitFor(() => expect(service.revoked).toHaveLength(1));
  expect([client.ownerId, client.snapshot.savedAccounts]).toEqual(['local', []]);
});

test('The token of a sign-in that the program did not live to finish is given back at the next start', async () => {
  const { service, restart } = await openFirm();
  const client = restart();
  let commit = () => {};
  // The promise stays open, which holds the sign-in between receiving its token and storing it.
  client.beginBrowserLogin(() => new Promise((resolve) => (commit = () => resolve(undefined))));
  await vi.waitFor(() => expect(service.requests.some(({ path }) => path === '/api/me')).toBe(true));
  // While that sign-in still runs, a refresh must leave its token alone.
  await client.refreshAccount();
  expect(service.revoked).toEqual([]);
  const next = restart();
  await next.reloadAtBoundary();
  // The second issued token is the refresh token; the first is the access token.
  await vi.waitFor(() => expect(service.revoked).toEqual([service.issued[1]]));
  expect(next.ownerId).toBe('local');
  commit();
});

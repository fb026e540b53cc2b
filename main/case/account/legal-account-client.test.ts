/*
 * Tests a whole account client against a test service and real files. `openFirm` gives the service
 * and the folder, and each `restart` gives a new client on the same files, which stands for the
 * next start or for a second program running beside the first. The tests spoil, repair or replace
 * files between calls and then call `reloadAtBoundary`, the point at which a client takes over
 * outside changes. Two rules run through them: only an answer of the service ends a sign-in for
 * good, and a file that can't be understood is not lost.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { firmUser } from '../../../tests/support/managed-service.ts';
import { serviceKeyOf } from './service-requests.ts';
import { openFirm, signIn } from './testing/open-firm.ts';

const count = (requests: readonly { path: string }[], path: string) =>
  requests.filter((request) => request.path === path).length;

// An expected value that begins with `http` is the resulting key; any other is the error message.
// Plain HTTP passes for localhost and is refused for the other host.
test.each([
  ['https://firm.example/', 'https://firm.example'],
  ['http://localhost:3000', 'http://localhost:3000'],
  ['http://firm.example', '账号服务必须使用 HTTPS'],
  ['https://firm.example/?key=1', '账号服务地址无效'],
  ['firm', '账号服务地址无效'],
])('The address %s', (address, expected) => {
  // Wrapped in a function, because `toThrow` has to make the call itself.
  const key = () => serviceKeyOf(address);
  if (expected.startsWith('http')) expect(key()).toBe(expected);
  else expect(key).toThrow(expected);
});

test('Who is signed in stays so after a restart, without asking the service', async () => {
  const { service, root, credentialStore, restart } = await openFirm();
  const first = restart();
  await signIn(first);
  expect(first.ownerId).toMatch(/^account:[0-9a-f]{64}$/);
  // Emptied so that only requests after the restart are counted; the check below expects none.
  service.requests.length = 0;
  const client = restart();
  await client.reloadAtBoundary();
  expect([client.ownerId, service.requests]).toEqual([first.ownerId, []]);
  const state = await readFile(join(root, 'account-state.json'), 'utf8');
  // Looks for each issued token in the text of the state file and must find none there.
  expect(service.issued.filter((token) => state.includes(token))).toEqual([]);
  expect(credentialStore.readAccount(service.url, 'lin').credential).toMatchObject({ accessToken: service.issued[0] });
});

test('Two questions share one renewal of the token; a service that is away signs nobody out', async () => {
  const { service, restart } = await openFirm({ accessSeconds: 30 });
  const client = restart();
  await signIn(client);
  service.requests.length = 0;
  // Both calls start before either has an answer. A refresh token is good for one use, so two
  // renewals with the same one could not both succeed.
  await Promise.all([client.authorized('/api/me'), client.authorized('/api/me')]);
  expect(count(service.requests, '/api/auth/oauth2/token')).toBe(1);
  await service.goAway('refuse');
  // With the service away the call fails and names the host, but the account stays: the same call
  // works again below, without a new sign-in.
  await expect(client.authorized('/api/me')).rejects.toThrow(`无法连接账号服务 ${new URL(service.url).host}`);
  await service.comeBack();
  expect(await client.authorized('/api/me')).toMatchObject({ id: 'lin' });

  // This call fetches a token that lasts an hour. `endAccess` then ends it on the service's side
  // while its own time still runs, so the client can't tell from the clock and has to recover from
  // the refusal.
  service.accessSeconds = 3600;
  await client.authorized('/api/me');
  service.endAccess();
  expect(await client.authorized('/api/me')).toMatchObject({ id: 'lin' });
});

test('Only the service itself ends a sign-in', async () => {
  const { service, credentialStore, restart } = await openFirm({ accessSeconds: 30 });
  const client = restart();
  await signIn(client);
  // Somebody has used the refresh token: it is good for one use.
  const { refreshToken } = client.credentials!;
  // Sent past the client, so its stored refresh token is used up without its knowledge.
  const body = new URLSearchParams({
    client_id: 'corvelane-desktop',
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
  });
  await fetch(`${service.url}/api/auth/oauth2/token`, { method: 'POST', body });
  // Here the service itself refuses the renewal, unlike an outage. The account stays in the list
  // as expired, and its credential leaves the store.
  await expect(client.authorized('/api/me')).rejects.toThrow('登录授权已失效，请通过浏览器重新登录');
  expect(client.snapshot).toMatchObject({
    user: null,
    savedAccounts: [{ status: 'expired' }],
    authorization: { status: 'error', message: 'Your login has expired. Sign in again with your browser.' },
  });
  expect(credentialStore.readAccount(service.url, 'lin')).toEqual({});
});

test('What another program does to auth.json counts at the next boundary, and a repaired file needs no restart', async () => {
  const { service, credentialStore, restart } = await openFirm({ users: [firmUser('lin'), firmUser('wang')] });
  const client = restart();
  const changes = vi.fn();
  client.onChanged = changes;
  await signIn(client);
  // Works on the same files as `client`, like another program, and adds a second account there.
  const other = restart();
  service.signIn = 'other-user';
  await signIn(other);

  // True means that something was taken over. The active account stays `lin`, although the other
  // program signed in as `wang`. The second call finds nothing new and answers false.
  expect(await client.reloadAtBoundary()).toBe(true);
  expect(client.snapshot).toMatchObject({ activeAccountId: 'lin', savedAccounts: [{ id: 'lin' }, { id: 'wang' }] });
  expect(await client.reloadAtBoundary()).toBe(false);

  const sound = await readFile(credentialStore.file, 'utf8');
  // Without its last nine characters the file is no longer valid JSON.
  await writeFile(credentialStore.file, sound.slice(0, -9));
  await expect(client.reloadAtBoundary()).rejects.toThrow('damaged');
  // While the file can't be read the client falls back to the local owner and refuses to write, so
  // the damaged text is not replaced by an emptier one.
  expect(client.ownerId).toBe('local');
  await expect(client.logout()).rejects.toThrow('账号配置暂不可写');
  await writeFile(credentialStore.file, sound);
  await client.reloadAtBoundary();
  expect(client.snapshot).toMatchObject({
    activeAccountId: 'lin',
    savedAccounts: [{ status: 'ready' }, { status: 'ready' }],
  });
  // Both programs must know `wang` before one removes it while it is active in the other.
  await client.switchAccount('wang', async () => undefined);
  await other.reloadAtBoundary();

  await other.removeAccount('wang');
  await client.reloadAtBoundary();
  expect(client.snapshot).toMatchObject({ user: null, authorization: { status: 'idle' } });
  // Nobody has the removed account's token any more, and the service knows it.
  await vi.waitFor(() => expect(new Set(service.revoked).size).toBe(1));
});

// One row leaves no text at all. The other is valid JSON with a list where the accounts of a
// service should lie by id.
test.each([
  ['emptied', () => ''],
  ['of other types', (service: string) => JSON.stringify({ accounts: { [service]: ['lin'] } })],
])('Where the file of keys is %s, it is said why the cases of the account are out of sight', async (_, spoil) => {
  const { service, credentialStore, restart } = await openFirm();
  const running = restart();
  await signIn(running);
  await writeFile(credentialStore.file, spoil(service.url));
  await running.reloadAtBoundary();
  const next = restart();
  const message = expect.stringContaining('The cases of your account are there again') as string;
  // The running client learns of it at a boundary, the new one at its start, and both must say the
  // same.
  for (const client of [running, next])
    expect(client.snapshot).toMatchObject({ user: null, authorization: { status: 'error', message } });
  // A further reload must not wipe the message, since the reason still holds. Signing in again
  // ends it.
  await next.reloadAtBoundary();
  expect(next.snapshot.authorization.message).toEqual(message);
  await signIn(next);
  expect(next.snapshot).toMatchObject({ activeAccountId: 'lin', authorization: { status: 'success' } });
});

test('A damaged list of accounts signs nobody out, and is kept', async () => {
  const { root, restart } = await openFirm();
  await signIn(restart());
  const file = join(root, 'account-state.json');
  // The first 99 characters are a JSON text cut off in the middle.
  const half = (await readFile(file, 'utf8')).slice(0, 99);
  await writeFile(file, half);
  const client = restart();
  // The account is still there because the copy beside the file is read in its place.
  expect(client.snapshot).toMatchObject({ activeAccountId: 'lin', savedAccounts: [{ status: 'ready' }] });
  // The first write after the damage. It sets the broken text aside as `.damaged`, and the next
  // start reads the new state.
  await client.logout();
  expect(await readFile(`${file}.damaged`, 'utf8')).toBe(half);
  expect(restart().snapshot).toMatchObject({ activeAccountId: null, savedAccounts: [{ status: 'signed-out' }] });
});

// The first row cuts off the beginning, so that the text is no JSON; the second is sound JSON with
// a version that this program does not read.
test.each([
  ['damaged together with its copy', (sound: string) => sound.slice(9)],
  ['of a later version', (sound: string) => sound.replace('"version": 1', '"version": 2')],
])('A list of accounts that is %s is never written over, and counts again once it is repaired', async (_, spoil) => {
  const { root, restart } = await openFirm();
  await signIn(restart());
  const file = join(root, 'account-state.json');
  const sound = await readFile(file, 'utf8');
  const spoilt = spoil(sound);
  // The copy is spoilt as well, otherwise it would stand in for the file as in the test before.
  for (const name of [file, `${file}.bak`]) await writeFile(name, spoilt);
  const client = restart();
  await expect(client.reloadAtBoundary()).rejects.toThrow('Unsupported account-state.json format.');
  expect(() => client.beginBrowserLogin(async () => undefined)).toThrow('账号配置暂不可写');
  // Neither the reload nor the refused sign-in may have touched the text.
  expect(await readFile(file, 'utf8')).toBe(spoilt);
  await writeFile(file, sound);
  // The same client recovers; no restart lies between.
  await client.reloadAtBoundary();
  expect(client.snapshot.activeAccountId).toBe('lin');
});

test('An account that can’t be checked because the service is away comes back with it', async () => {
  const { service, credentialStore, restart } = await openFirm();
  const client = restart();
  await signIn(client);
  const { ownerId } = client;
  // A new token, written by another program.
  const other = restart();
  // Ending the access makes the other client renew, so the store now holds a credential that
  // `client` has not seen and wants to check with the service.
  service.endAccess();
  await other.authorized('/api/me');
  await service.goAway('refuse');
  await client.reloadAtBoundary();
  expect(client.authorization.message).toContain('无法连接账号服务');
  await service.comeBack();
  await client.reloadAtBoundary();
  // The owner is the same as before the outage, so the same cases are in sight again, and the
  // message is gone.
  expect([client.ownerId, client.authorization]).toEqual([ownerId, { status: 'idle' }]);
  expect(Object.keys(credentialStore.read().data.accounts[service.url]!)).toEqual(['lin']);
});

test('An account file of an earlier program is told and left alone, and signs nobody out', async () => {
  const { service, root, restart } = await openFirm();
  await signIn(restart());
  // The slash after the address has to be ignored for the file to count as this service's. The
  // content only has to be non-empty, as it is not decrypted.
  const legacy = JSON.stringify({ origin: `${service.url}/`, encrypted: 'AAAA' });
  await writeFile(join(root, 'accounts.json'), legacy);
  const stateFile = join(root, 'account-state.json');
  // The sign-in above saved the search as done. Set back to false, it makes the next start look
  // for the old file again.
  const state = (await readFile(stateFile, 'utf8')).replace(
    '"legacyImportComplete": true',
    '"legacyImportComplete": false',
  );
  await writeFile(stateFile, state);
  // Twice, because a start that found the file must not mark the search as done; the second has to
  // tell of it too.
  for (let start = 0; start < 2; start++) {
    const client = restart();
    await client.reloadAtBoundary();
    expect(client.snapshot).toMatchObject({ user: { id: 'lin' }, authorization: { status: 'error' } });
  }
  expect(await readFile(join(root, 'accounts.json'), 'utf8')).toBe(legacy);
});

test('A run is reserved and reported once, and its key follows the token', async () => {
  const { service, restart } = await openFirm();
  const client = restart();
  await signIn(client);
  const config = await client.beginModelRun('thread');
  expect(config).toMatchObject({
    api: 'openai-completions',
    headers: { 'x-corvelane-run-id': service.runs[0]!.id },
    models: [{ input: ['text', 'image'], contextWindow: 200_000, reasoning: false }],
  });
  const first = config.apiKey!;
  // The first call renews the key. Asked again with the same old key, it gives the current one, so
  // a late question does not cost another renewal.
  const second = await config.renewApiKey!(first);
  expect([config.apiKey, await config.renewApiKey!(first)]).toEqual([second, second]);
  expect(second).not.toBe(first);
  // Its end was never reported.
  await client.beginModelRun('thread');
  // Beginning the second run closed the first as failed. This ends the second, and the `cancelled`
  // after it finds no open run and is not reported.
  await client.endModelRun('thread', 'completed');
  await client.endModelRun('thread', 'cancelled');
  expect(service.runs.map(({ ends }) => ends)).toEqual([['failed'], ['completed']]);
  // The conversation keeps it, and is summed up with it later: a run that is over would be refused.
  expect([config.headers, (await client.modelConfig()).headers]).toEqual([{}, {}]);
});

test('What the firm refuses is said in its own words, and nothing that was reserved stays open', async () => {
  const { service, restart } = await openFirm();
  const client = restart();
  await signIn(client);
  // The refusal comes from the service, and its text must reach the caller unchanged.
  service.refusal = '本月额度已用完。';
  await expect(client.beginModelRun('thread')).rejects.toThrow('本月额度已用完。');
  service.refusal = undefined;
  service.model = { configured: false };
  await expect(client.beginModelRun('thread')).rejects.toThrow('管理员尚未配置模型，请联系管理员');
  // Both attempts failed before a run was reserved, so there is none to end.
  expect(service.runs).toEqual([]);
  // The service accepts the run and then gives no usable profile.
  Object.assign(service.users[0]!, { quota: null });
  await expect(client.reserve('run', 'draft')).rejects.toThrow('账号资料无效');
  // Here the run exists by the time the profile turns out to be unusable, so the client must end
  // it as failed before passing on the error.
  expect(service.runs).toMatchObject([{ id: 'run', ends: ['failed'] }]);
});

import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import type { AccountSnapshot } from '../../../common/case.ts';
import { awaitBrowser } from '../../../runtime-driver/src/upstream.ts';
import type { BeforeCommit } from './case-account.ts';
import type { AccountCredential } from './credentials.ts';
import type { AccountClient, PendingSignIn } from './account-client.ts';
import { discardIssuedToken, flushRevocations, noteRevocation, queueRevoke } from './revocations.ts';
import { change, ensureWritable, persistChange } from './save-accounts.ts';
import { parseUser } from './saved-accounts.ts';
import { desktopOAuth, oauthRequest, parseTokens, requestService } from './service-requests.ts';

/** Why a sign-in ended; the reason is what the account panel shows it as. */
class BrowserAuthorizationError extends Error {
  readonly reason: 'cancelled' | 'timeout' | 'error';

  constructor(reason: BrowserAuthorizationError['reason'], message: string) {
    super(message);
    this.name = 'BrowserAuthorizationError';
    this.reason = reason;
  }
}

export interface BrowserAuthorizationFlow {
  readonly authorizationUrl: string;
  readonly redirectUri: string;
  /** Proves to the service that whoever brings the code is the one who asked for it. */
  readonly verifier: string;
  /**
   * Gives the code, or fails with the reason for which the wait ended.
   */
  readonly result: Promise<string>;
  readonly cancel: () => void;
}

const PATIENCE_MS = 300_000;
const LONGEST_CODE = 4096;
const CALLBACK_PATH = '/oauth/callback';
const HEADERS = {
  'content-type': 'text/plain; charset=utf-8',
  'cache-control': 'no-store',
  'content-security-policy': "default-src 'none'; frame-ancestors 'none'",
  'referrer-policy': 'no-referrer',
};
const RECEIVED = `Authorization received. You can return to Corvelane and close this tab.
授权已收到，请返回 Corvelane。可关闭此页面。`;

/** Waits on this computer for the code that the service's page hands to the browser. */
export async function createBrowserAuthorization(
  serviceUrl: string,
  patienceMs = PATIENCE_MS,
): Promise<BrowserAuthorizationFlow> {
  const state = randomBytes(32).toString('base64url');
  const verifier = randomBytes(32).toString('base64url');
  // Without an error the answer has no outcome, and the wait goes on. With one, the sign-in ends.
  // So a stranger's request gets its 400 and changes nothing.
  const refusal = (body: string, error?: Error) => ({
    status: 400,
    headers: HEADERS,
    body,
    ...(error && { outcome: { error } }),
  });
  const callback = await awaitBrowser<string>(
    { ms: patienceMs, error: new BrowserAuthorizationError('timeout', '登录已超时，请重试') },
    ({ pathname, searchParams: given }, method) => {
      if (method !== 'GET' || pathname !== CALLBACK_PATH) return { status: 404, headers: HEADERS, body: 'Not found' };
      // Any program on this computer can ask here. Only the page that we opened knows the state.
      if (!isEqual(given.get('state') ?? '', state))
        return refusal('Invalid authorization state. Return to Corvelane to retry.');
      const issuer = given.get('iss');
      if (issuer !== null && issuer.replace(/\/$/, '') !== `${serviceUrl}/api/auth`)
        return refusal(
          'Invalid authorization issuer.',
          new BrowserAuthorizationError('error', '授权服务不匹配，请重试'),
        );
      // A missing code becomes the empty text and is refused below, together with one of more than
      // 4096 characters.
      const code = given.get('code') ?? '';
      const isDeclined = given.get('error') === 'access_denied';
      if (given.has('error') || code === '' || code.length > LONGEST_CODE)
        return refusal(
          'Authorization was not completed. Return to Corvelane.',
          isDeclined ? cancelled() : new BrowserAuthorizationError('error', '浏览器授权未完成，请重试'),
        );
      return { status: 200, headers: HEADERS, body: RECEIVED, outcome: { value: code } };
    },
  );
  const redirectUri = `http://127.0.0.1:${callback.port}${CALLBACK_PATH}`;
  // The browser gets only the hash of the verifier. The verifier itself goes out with the token
  // request, so a code alone is not enough to obtain tokens.
  const query = new URLSearchParams({
    client_id: desktopOAuth.clientId,
    response_type: 'code',
    prompt: 'consent',
    redirect_uri: redirectUri,
    scope: desktopOAuth.scopes,
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  });
  return {
    authorizationUrl: `${serviceUrl}${desktopOAuth.authorizePath}?${query.toString()}`,
    redirectUri,
    verifier,
    result: callback.result,
    cancel: () => callback.end(cancelled()),
  };
}

const cancelled = () => new BrowserAuthorizationError('cancelled', '已取消登录');

function isEqual(given: string, expected: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(expected)];
  // `timingSafeEqual` throws on buffers of different length, so the lengths are compared first,
  // and in bytes, since characters can take more than one.
  return one.length === other.length && timingSafeEqual(one, other);
}

/** Starts a sign-in and answers at once; pages follow it by what `onChanged` tells. */
export function beginBrowserLogin(
  client: AccountClient,
  beforeCommit: BeforeCommit,
  expectedId?: string,
): AccountSnapshot {
  if (!client.configured) throw new Error('尚未配置账号服务');
  ensureWritable(client);
  if (client.changing) throw new Error('账号操作正在进行，请稍后重试');
  // A second start joins the one that runs; its own `beforeCommit` and `expectedId` are not used.
  if (client.pending) return client.snapshot;
  const signIn: PendingSignIn = { controller: new AbortController(), committing: false };
  // Set before the work begins, so that another start finds it at once.
  client.pending = signIn;
  client.setAuthorization({ status: 'waiting' });
  signInWithBrowser(client, signIn, beforeCommit, expectedId).catch(console.error);
  return client.snapshot;
}

export function cancelBrowserLogin(client: AccountClient): AccountSnapshot {
  const { pending } = client;
  // Once the accounts are being written it is too late to cancel, and the snapshot comes back as
  // it is.
  if (pending && !pending.committing) {
    // Cleared before the abort, so that the failing sign-in no longer finds itself pending and
    // leaves the state `cancelled` in place.
    client.pending = undefined;
    pending.controller.abort();
    client.setAuthorization({ status: 'cancelled' });
  }
  return client.snapshot;
}

export async function openUserCenter({ configured, serviceUrl, openExternal }: AccountClient): Promise<void> {
  if (!configured) throw new Error('尚未配置账号服务');
  await openExternal(`${serviceUrl}/account`);
}

/** Never fails: how it ended is told by the authorization state. */
async function signInWithBrowser(
  client: AccountClient,
  signIn: PendingSignIn,
  beforeCommit: BeforeCommit,
  expectedId: string | undefined,
): Promise<void> {
  const { signal } = signIn.controller;
  let flow: BrowserAuthorizationFlow | undefined;
  let issued: AccountCredential | undefined;
  try {
    flow = await createBrowserAuthorization(client.serviceUrl);
    // A cancel may have come while the listener was being set up. An abort that is past would not
    // reach a handler added now.
    signal.throwIfAborted();
    signal.addEventListener('abort', flow.cancel);
    const { result } = flow;
    // Some systems take their time to say that the browser was opened.
    const code = await Promise.race([result, client.openExternal(flow.authorizationUrl).then(() => result)]);
    signal.throwIfAborted();
    client.setAuthorization({ status: 'exchanging' });
    const { redirectUri: redirect_uri, verifier: code_verifier } = flow;
    const values = { grant_type: 'authorization_code', code, redirect_uri, code_verifier };
    issued = parseTokens(await oauthRequest(client.serviceUrl, desktopOAuth.tokenPath, values, signal));
    client.issuedToken = issued.refreshToken;
    // Noted before anything else can fail. If the program ends before the commit, the next start
    // finds the token here and gives it back.
    noteRevocation(client, issued.refreshToken);
    await commit(client, signIn, issued, beforeCommit, expectedId);
    flushRevocations(client);
  } catch (error) {
    // Cleared only if it is still this sign-in's token, as a later one may have put its own there.
    if (client.issuedToken === issued?.refreshToken) client.issuedToken = undefined;
    // A failure can also come after the credential was stored. Then the token is in use and must
    // not be revoked.
    if (issued && !isStored(client, issued)) discard(client, issued);
    if (client.pending === signIn) {
      client.pending = undefined;
      client.setAuthorization(endOf(error));
    }
  } finally {
    // Runs on every way out. If the browser could not be opened, for example, the listener would
    // otherwise wait out its five minutes.
    flow?.cancel();
  }
}

async function commit(
  client: AccountClient,
  signIn: PendingSignIn,
  credentials: AccountCredential,
  beforeCommit: BeforeCommit,
  expectedId: string | undefined,
): Promise<void> {
  const { signal } = signIn.controller;
  const { accessToken: token } = credentials;
  const user = parseUser(await requestService(client.serviceUrl, '/api/me', { token, signal }));
  // Compared before any account is touched. The error leads to the token being discarded, because
  // it was not stored.
  if (expectedId !== undefined && user.id !== expectedId) {
    throw new BrowserAuthorizationError(
      'error',
      'The browser authorized a different account. Switch accounts in the browser and try again.',
    );
  }
  await change(client, async () => {
    signal.throwIfAborted();
    // Whoever runs work on cases can refuse here, and the refusal's own message is shown if it has
    // one.
    const release = await beforeCommit().catch((error: unknown) => {
      const reason = error instanceof Error && error.message;
      throw new BrowserAuthorizationError(
        'error',
        reason || 'Case work is still active. Finish it before switching accounts.',
      );
    });
    try {
      // Checked again, because `beforeCommit` may take long and a cancel still counts during it.
      signal.throwIfAborted();
      // From here `cancelBrowserLogin` leaves this sign-in alone.
      signIn.committing = true;
      persistChange(client, () => {
        const { id } = user;
        client.revocations = client.revocations.filter((token) => token !== credentials.refreshToken);
        // Signing in again to a saved account replaces its credential, so the old refresh token is
        // queued for revocation. It must be looked up before the list is replaced below.
        queueRevoke(client, client.find(id)?.credentials?.refreshToken);
        const others = client.accounts.filter((account) => account.id !== id);
        client.accounts = [...others, { id, user, credentials, status: 'ready', lastUsedAt: Date.now() }];
        client.activeId = id;
      });
      client.issuedToken = undefined;
      client.pending = undefined;
      client.setAuthorization({ status: 'success' });
    } finally {
      // Work on cases may go on even when the write failed.
      release?.();
    }
  });
}

function endOf(error: unknown): AccountSnapshot['authorization'] {
  // Only errors made for the panel show their text. Any other becomes one general message.
  if (error instanceof BrowserAuthorizationError) return { status: error.reason, message: error.message };
  return { status: 'error', message: 'Login failed. Please try again.' };
}

function isStored({ credentialStore, serviceUrl }: AccountClient, { refreshToken }: AccountCredential): boolean {
  try {
    // Asks the store and not the client's memory, because the two can differ after a failed write.
    // `Object` lets an entry of null be compared without an error.
    const stored = Object.values(credentialStore.read().data.accounts[serviceUrl] ?? {});
    return stored.some((credential) => Object(credential).refreshToken === refreshToken);
  } catch {
    return false;
  }
}

function discard(client: AccountClient, { refreshToken }: AccountCredential): void {
  // A failure here must not keep the caller from showing how the sign-in ended.
  try {
    discardIssuedToken(client, refreshToken);
  } catch {
    // It stays queued, and ends by itself in time.
  }
}

import { CodedError } from '../../../base/coded-error.ts';
import type { AccountCredential } from './credentials.ts';
import { credentialValue, sameCredential } from './credentials.ts';
import type { AccountClient } from './account-client.ts';
import { discardIssuedToken } from './revocations.ts';
import { save } from './save-accounts.ts';
import { SIGN_IN_REQUIRED } from '../../../common/sign-in-required.ts';
import { desktopOAuth, oauthRequest, parseTokens, requestService, ServiceRefusal } from './service-requests.ts';

/** A token that ends sooner than this is replaced first. */
const RENEWED_BEFORE_MS = 60_000;

const SIGN_IN_AGAIN = '请通过浏览器重新登录';

/** Asks the service as the active account. */
export async function authorized(client: AccountClient, path: string, payload?: unknown): Promise<unknown> {
  const { activeId } = client;
  if (activeId === null || !client.credentials) throw new CodedError(SIGN_IN_REQUIRED, '请通过浏览器登录');
  const answer = await requestFor(client, activeId, path, payload);
  if (client.activeId !== activeId) throw new Error('账号已切换，请重新操作');
  return answer;
}

/** Asks the service as one of the saved accounts. A refused token is replaced once. */
export async function requestFor(client: AccountClient, id: string, path: string, payload?: unknown): Promise<unknown> {
  const send = (token: string) => requestService(client.serviceUrl, path, { payload, token });

  const { expiresAt } = credentialsOf(client, id, SIGN_IN_AGAIN);
  if (expiresAt === undefined || expiresAt <= Date.now() + RENEWED_BEFORE_MS) await refresh(client, id);
  const { accessToken: used } = credentialsOf(client, id, '账号已退出，请重新登录');
  try {
    return await send(used);
  } catch (error) {
    if (!isUnauthorized(error)) throw error;
  }
  const renewed = await renewedToken(client, id, used);
  try {
    return await send(renewed);
  } catch (error) {
    if (isUnauthorized(error) && client.find(id)?.credentials?.accessToken === renewed) expire(client, id);
    throw error;
  }
}

/** The token to go on with after one was refused. */
export async function renewedToken(client: AccountClient, id: string, refused: string): Promise<string> {
  if (client.find(id)?.credentials?.accessToken === refused) await refresh(client, id);
  return credentialsOf(client, id, SIGN_IN_AGAIN).accessToken;
}

function credentialsOf(client: AccountClient, id: string, message: string): AccountCredential {
  const credentials = client.find(id)?.credentials;
  if (!credentials) throw new CodedError(SIGN_IN_REQUIRED, message);
  return credentials;
}

/** Replaces an account's tokens; all who need it at the same time share one request. */
export function refresh(client: AccountClient, id: string): Promise<void> {
  const running = client.refreshes.get(id);
  if (running) return running;
  const refreshing = refreshNow(client, id).finally(() => client.refreshes.delete(id));
  client.refreshes.set(id, refreshing);
  return refreshing;
}

async function refreshNow(client: AccountClient, id: string): Promise<void> {
  const replaced = credentialsOf(client, id, SIGN_IN_AGAIN);
  const isStillHeld = () => client.find(id)?.credentials === replaced;
  let issued: AccountCredential;
  try {
    const values = { grant_type: 'refresh_token', refresh_token: replaced.refreshToken };
    issued = parseTokens(await oauthRequest(client.serviceUrl, desktopOAuth.tokenPath, values));
  } catch (error) {
    // Only the service itself can say that a sign-in is over. A request that never arrived says nothing.
    if (isStillHeld() && error instanceof ServiceRefusal && error.code) expire(client, id);
    throw error;
  }
  if (!isStillHeld()) return discardIssuedToken(client, issued.refreshToken);
  try {
    client.replace(id, { credentials: issued });
    save(client);
  } catch (error) {
    giveUpUnsaved(client, id, issued);
    throw error;
  }
}

/** New tokens could not be stored, and the old ones are used up. */
function giveUpUnsaved(client: AccountClient, id: string, issued: AccountCredential): void {
  if (isStored(client, id, issued)) return;
  drop(client, id);
  client.appliedAuthSignature = '';
  try {
    discardIssuedToken(client, issued.refreshToken);
  } catch {
    // It stays queued, and ends by itself in time.
  }
  const message = 'Account credentials changed outside Corvelane. Reload and retry.';
  client.setAuthorization({ status: 'error', message });
}

function isStored({ credentialStore, serviceUrl }: AccountClient, id: string, issued: AccountCredential): boolean {
  try {
    return sameCredential(credentialStore.readAccount(serviceUrl, id).credential, credentialValue(issued));
  } catch {
    return false;
  }
}

/** The service has ended the account's sign-in. */
function expire(client: AccountClient, id: string): void {
  if (!client.find(id)?.credentials) return;
  drop(client, id);
  try {
    save(client);
  } finally {
    const message = 'Your login has expired. Sign in again with your browser.';
    client.setAuthorization({ status: 'error', message });
  }
}

function drop(client: AccountClient, id: string): void {
  client.replace(id, { credentials: undefined, status: 'expired' });
  if (client.activeId === id) client.activeId = null;
}

function isUnauthorized(error: unknown): boolean {
  return error instanceof ServiceRefusal && error.status === 401;
}

import { shortenLine } from '../../../base/shorten-line.ts';
import { parseJson } from '../../../common/read-json.ts';
import { normalizeServiceKey } from '../../../runtime-driver/src/config.ts';
import { modelFetch } from '../../../runtime-driver/src/upstream.ts';
import type { AccountCredential } from './credentials.ts';
import { SIGN_IN_REQUIRED } from '../../../common/sign-in-required.ts';

/** How this program is known to the service. It is a public client: it has no secret. */
export const desktopOAuth = {
  clientId: 'corvelane-desktop',
  authorizePath: '/api/auth/oauth2/authorize',
  tokenPath: '/api/auth/oauth2/token',
  revokePath: '/api/auth/oauth2/revoke',
  scopes: 'openid profile email offline_access corvelane:run',
} as const;

const PATIENCE_MS = 15_000;
/** Of what the service says, so much is shown. */
const longestReason = 300;

/** The service has answered, and refused. */
export class ServiceRefusal extends Error {
  readonly status: number;
  /** The sign-in is over, so that asking once more changes nothing. */
  readonly code: typeof SIGN_IN_REQUIRED | undefined;

  /** `reason` is the word of the sign-in endpoints. */
  constructor(message: string, status: number, reason?: unknown) {
    super(message);
    this.name = 'ServiceRefusal';
    this.status = status;
    this.code = status === 401 || reason === 'invalid_grant' ? SIGN_IN_REQUIRED : undefined;
  }
}

/** The service's address in the form that everything about it is kept under. Tokens travel there, so it must be safe. */
export function serviceKeyOf(address: string): string {
  const serviceUrl = address.trim() && normalizeServiceKey(address);
  if (serviceUrl === '') return '';
  if (!URL.canParse(serviceUrl)) throw new Error('账号服务地址无效');
  const { protocol, hostname, username, password, search, hash } = new URL(serviceUrl);
  const isLoopback = ['127.0.0.1', 'localhost', '[::1]'].includes(hostname);
  if (protocol !== 'https:' && !(protocol === 'http:' && isLoopback)) throw new Error('账号服务必须使用 HTTPS');
  if (username || password || search || hash) throw new Error('账号服务地址无效');
  return serviceUrl;
}

/** Asks for something, or hands over a payload. */
export async function requestService(
  serviceUrl: string,
  path: string,
  { payload, token, signal }: { payload?: unknown; token?: string; signal?: AbortSignal | undefined } = {},
): Promise<unknown> {
  if (!serviceUrl) throw new Error('尚未配置用户管理服务；当前可以直接沿用本机 LLM 配置办案。');
  const response = await send(serviceUrl + path, signal, {
    method: payload === undefined ? 'GET' : 'POST',
    headers: { 'content-type': 'application/json', ...(token !== undefined && { authorization: `Bearer ${token}` }) },
    ...(payload !== undefined && { body: JSON.stringify(payload) }),
  });
  if (response.body === undefined) throw new Error('账号服务暂时不可用');
  if (response.ok) return response.body;
  const { error } = Object(response.body) as { error?: unknown };
  throw new ServiceRefusal(
    typeof error === 'string' ? shortenLine(error, longestReason) : '账号服务暂时不可用',
    response.status,
  );
}

/** Speaks to the sign-in endpoints, which take forms. */
export async function oauthRequest(
  serviceUrl: string,
  path: string,
  values: Readonly<Record<string, string>>,
  signal?: AbortSignal,
): Promise<unknown> {
  const { ok, status, body } = await send(serviceUrl + path, signal, {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ client_id: desktopOAuth.clientId, ...values }).toString(),
  });
  if (ok) return body ?? {};
  if (status >= 500) throw new ServiceRefusal('账号服务暂时不可用', status);
  const { error } = Object(body) as { error?: unknown };
  throw new ServiceRefusal('登录授权已失效，请通过浏览器重新登录', status, error);
}

export function parseTokens(value: unknown): AccountCredential {
  const {
    access_token: accessToken,
    refresh_token: refreshToken,
    token_type: type,
    expires_in: seconds,
  } = Object(value) as Record<string, unknown>;
  const areTokens = typeof accessToken === 'string' && typeof refreshToken === 'string';
  if (!areTokens || String(type).toLowerCase() !== 'bearer' || typeof seconds !== 'number' || !(seconds > 0))
    throw new Error('账号服务返回了无效凭据');
  return { accessToken, refreshToken, expiresAt: Date.now() + seconds * 1000 };
}

/** Redirects aren't followed: the tokens would travel to wherever they lead. A body that is no JSON counts as none. */
async function send(
  address: string,
  signal: AbortSignal | undefined,
  request: RequestInit,
): Promise<{ ok: boolean; status: number; body: unknown }> {
  const timeout = AbortSignal.timeout(PATIENCE_MS);
  let response: Response;
  let text: string;
  try {
    response = await modelFetch(address, {
      ...request,
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
    });
    text = await response.text();
  } catch (error) {
    if (signal?.aborted) throw error;
    throw new Error(`无法连接账号服务 ${new URL(address).host}，请检查网络后重试。`, { cause: error });
  }
  return { ok: response.ok, status: response.status, body: parseJson(text) };
}

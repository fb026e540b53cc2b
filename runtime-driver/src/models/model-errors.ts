import type { LanguageModelV3Prompt } from '@ai-sdk/provider';
import { ModelError } from '../internal.ts';
import type { Provider } from './provider.ts';

/** What a failed request was about. */
export interface FailedRequest {
  provider: Provider;
  modelId: string;
  prompt: LanguageModelV3Prompt;
}

/**
 * One sentence for the user instead of whatever a package, a network or a server threw. The thrown objects hold the
 * whole request, so nothing of them but these words may go further.
 */
export function toModelError(error: unknown, request: FailedRequest): ModelError {
  if (error instanceof ModelError) return error;
  const facts = factsOf(error);
  const { name } = request.provider;
  if (facts.networkCode !== undefined) return networkError(facts.networkCode, request.provider);
  if (TOO_LONG.test(facts.text) && !NO_CREDIT.test(facts.text) && !ABOUT_ANSWERS.test(facts.text)) {
    const advice =
      request.provider.kind === 'local' ? ` Raise the context length in its settings to 32,000 or more.` : '';
    return new ModelError(
      'tooLong',
      `${name} can't take a conversation of this length with the model "${request.modelId}".${advice}`,
    );
  }
  if (facts.status === 402 || NO_CREDIT.test(facts.text)) {
    return new ModelError(
      'account',
      `${name} says that the account has no credit left. Top it up, or choose another model.`,
    );
  }
  if (facts.status === 401) return new ModelError('account', describeKeyProblem(request.provider));
  if (facts.status === 429) {
    return new ModelError('temporary', `${name} is getting too many requests at the moment.`, facts.retryAfterMs);
  }
  if (isServerFault(facts)) {
    const number = facts.status && facts.status >= 400 ? ` (${facts.status})` : '';
    return new ModelError(
      'temporary',
      `${name} is overloaded or out of order at the moment${number}.`,
      facts.retryAfterMs,
    );
  }
  if (facts.status === undefined && facts.nonsense) return nonsenseError(request.provider);
  const detail = quotable(facts.message, request);
  if (facts.status === 404) {
    const address = request.provider.kind === 'custom' ? `, or check the address ${request.provider.baseUrl}` : '';
    return new ModelError(
      'refused',
      `${name} doesn't know the model "${request.modelId}". Choose another one${address}.${detail}`,
    );
  }
  if (facts.status === 403)
    return new ModelError(
      'account',
      `${name} doesn't allow this account to use the model "${request.modelId}".${detail}`,
    );
  if (facts.status !== undefined && facts.status >= 300 && facts.status < 400) {
    return new ModelError(
      'refused',
      `${name} has moved away from ${request.provider.baseUrl}. Correct the address in the settings.`,
    );
  }
  const number = facts.status ? ` (${facts.status})` : '';
  return new ModelError('refused', `${name} refused the request${number}.${detail}`);
}

/** An answer that began and has no end. */
export function lostConnectionError(provider: Provider): ModelError {
  return new ModelError('temporary', `${provider.name} broke off in the middle of the answer.`);
}

/** An answer, but not one of a model. */
export function nonsenseError(provider: Provider): ModelError {
  return provider.kind === 'known'
    ? new ModelError('temporary', `${provider.name} sent an answer that can't be read.`)
    : new ModelError(
        'refused',
        `${provider.name} doesn't answer like a model service. Check its address: ${provider.baseUrl}`,
      );
}

function describeKeyProblem({ name, kind, key }: Provider): string {
  if (kind === 'registered') return `${name} doesn't accept the sign-in. Sign in again.`;
  if (!key) return `${name} asks for a key. Enter it in the settings under Providers.`;
  return `${name} doesn't accept the key. Check it in the settings under Providers.`;
}

function networkError(code: string, { name, kind, baseUrl }: Provider): ModelError {
  if (/CERT|SSL|TLS|SIGNATURE/.test(code)) {
    return new ModelError(
      'refused',
      `${name} can't be reached safely: its certificate is not valid. Ask whoever looks after your network.`,
    );
  }
  if (code === 'UND_ERR_SOCKET' || code === 'ECONNRESET')
    return new ModelError('temporary', `${name} broke off the connection.`);
  if (kind === 'local')
    return new ModelError('temporary', `${name} doesn't answer. Start it on this computer and try again.`);
  if (kind === 'custom') {
    return new ModelError(
      'temporary',
      `${name} can't be reached at ${baseUrl}. Check the address, and whether the server is running.`,
    );
  }
  return new ModelError('temporary', `${name} can't be reached. Check the internet connection.`);
}

const TOO_LONG =
  /context.?(length|window|size)|maximum.{0,20}(context|tokens|length)|(prompt|input|request|message).{0,30}too (long|large)|too many (input )?tokens|exceed.{0,40}(token|context|length)|reduce the length|超(出|过).{0,12}(长度|上下文|token)|(上下文|输入).{0,8}过长/i;
/** These are about the length that was allowed for the answer. */
const ABOUT_ANSWERS = /max_(completion_|output_)?tokens|output tokens/i;
const NO_CREDIT =
  /insufficient.{0,3}(balance|quota|credit|funds)|exceeded your current quota|billing|credit balance|余额不足|欠费|额度(不足|已用)/i;
const OVERLOADED =
  /overloaded|server_error|internal.{0,2}error|unavailable|rate.?limit|too many requests|try again|繁忙|限流/i;

interface Facts {
  message: string;
  /** Everything readable, to be searched and not to be shown. */
  text: string;
  status?: number;
  networkCode?: string;
  nonsense?: boolean;
  retryAfterMs?: number;
}

function isServerFault({ status, text }: Facts): boolean {
  if (status === undefined) return OVERLOADED.test(text);
  return status >= 500 || status === 408 || status === 409;
}

interface Thrown {
  name?: string;
  message?: unknown;
  statusCode?: number;
  responseBody?: string;
  responseHeaders?: Record<string, string>;
  cause?: unknown;
  code?: unknown;
  type?: unknown;
}

function factsOf(error: unknown): Facts {
  // An error inside a stream may be any value.
  const thrown: Thrown = typeof error === 'object' && error !== null ? (error as Thrown) : { message: String(error) };
  const message = typeof thrown.message === 'string' ? thrown.message : '';
  const nonsense = /JSONParse|TypeValidation|InvalidResponse|NoObject/.test(thrown.name ?? '');
  if (nonsense) return { message: '', text: '', nonsense };
  if (thrown.name !== 'AI_APICallError') {
    return { message, text: [message, thrown.code, thrown.type].filter((part) => typeof part === 'string').join(' ') };
  }
  const { statusCode, responseBody = '' } = thrown;
  if (statusCode === undefined || (statusCode >= 200 && statusCode < 300))
    return { message: '', text: '', networkCode: networkCodeOf(thrown.cause) };
  if (responseBody.includes('AI_JSONParseError') || responseBody.includes('AI_TypeValidationError'))
    return { message: '', text: '', nonsense: true };
  const retryAfterMs = retryAfterOf(thrown.responseHeaders);
  const said = wordsInBody(responseBody);
  return {
    message: said[0] ?? message,
    text: [message, ...said].join(' '),
    status: statusCode,
    ...(retryAfterMs === undefined ? {} : { retryAfterMs }),
  };
}

/** The code of the deepest cause that has one. */
function networkCodeOf(cause: unknown): string {
  if (typeof cause !== 'object' || cause === null) return '';
  const { code, cause: deeper } = cause as Thrown;
  return networkCodeOf(deeper) || (typeof code === 'string' ? code : '');
}

function retryAfterOf(headers: Record<string, string> = {}): number | undefined {
  const value = headers['retry-after'];
  if (!value) return undefined;
  const ms = /^\d+(\.\d+)?$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isFinite(ms) && ms > 0 ? ms : undefined;
}

/** The message first, then its codes. Never the whole body: some servers repeat the request in it. */
function wordsInBody(body: string): string[] {
  try {
    const { error, message, detail, code } = JSON.parse(body) as Record<string, unknown>;
    const inner: Thrown = typeof error === 'object' && error !== null ? (error as Thrown) : { message: error };
    return [inner.message, message, detail, inner.code, inner.type, code].filter((text) => typeof text === 'string');
  } catch {
    return [];
  }
}

/** What the server said, if it is a short plain sentence that repeats neither a key nor anything of the conversation. */
function quotable(message: string, { provider, prompt }: FailedRequest): string {
  const text = message.replaceAll(/\s+/g, ' ').trim();
  if (text === '' || text.length > 200 || /[{}[\]<>]|:\/\/\S*@/.test(text)) return '';
  const secrets = [provider.key, ...Object.values(provider.headers ?? {})];
  if (secrets.some((secret) => secret && text.includes(secret)) || /\b(sk|key|token)[-_*]\S+/i.test(text)) return '';
  const conversation = JSON.stringify(prompt);
  for (let start = 0; start + 16 <= text.length; start += 8) {
    if (conversation.includes(text.slice(start, start + 16))) return '';
  }
  return ` It says: "${text}"`;
}

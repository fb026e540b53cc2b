import type { LanguageModelV3Prompt } from '@ai-sdk/provider';
import { ModelError } from '../internal.ts';
import type { FailureHelp } from '../records.ts';
import { isCertificateProblem, networkCodeOf } from './network.ts';
import { rememberBlind } from './provider.ts';
import type { Provider } from './provider.ts';

/** What a failed request was about. */
export interface FailedRequest {
  provider: Provider;
  modelId: string;
  prompt: LanguageModelV3Prompt;
  /** Part of an answer had arrived: whatever happened then, the address is right. */
  hasAnswered: boolean;
}

/**
 * One sentence for the user instead of whatever a package, a network or a server threw. The thrown objects hold the
 * whole request, so nothing of them but these words may go further.
 */
export function toModelError(error: unknown, request: FailedRequest): ModelError {
  if (error instanceof ModelError) return error;
  const facts = factsOf(error);
  const { provider, modelId } = request;
  const { name } = provider;
  const { status, retryAfterMs, text } = facts;
  const fail = (kind: ModelError['kind'], message: string, help?: FailureHelp) =>
    new ModelError(kind, message, help, retryAfterMs);
  if (facts.networkCode !== undefined) {
    return request.hasAnswered
      ? fail('temporary', BROKEN_OFF(name), 'again')
      : networkError(facts.networkCode, provider);
  }
  if (BLIND.test(text) && !ABOUT_ONE_PICTURE.test(text) && hasPictures(request.prompt)) {
    rememberBlind(provider, modelId);
    return fail('refused', `The model "${modelId}" can't see pictures. Choose one that can.`);
  }
  // A server in front of the model may take less than the model does: nginx takes a megabyte.
  if (status === 413 && hasPictures(request.prompt))
    return fail('refused', `${name} can't take this much at once. Send fewer pictures, or smaller ones.`);
  if (status === 413 || (status === 429 ? isTooMuchAtOnce : isTooLong)(text)) {
    const advice =
      provider.kind === 'local'
        ? 'Raise the context length in its settings to 32,000 or more.'
        : 'Send /compact to sum up its beginning, choose another model, or begin a new conversation.';
    return fail('tooLong', `${name} can't take a conversation of this length with the model "${modelId}". ${advice}`);
  }
  if (FORBIDDEN_WORDS.test(text)) return stoppedError(provider, request.hasAnswered);
  const tooMany = `${name} is getting too many requests at the moment.`;
  const detail = quotable(facts.message, request);
  // Who doesn't choose the models himself can't do any of that.
  const orAsk = (advice: string) => (provider.kind === 'registered' ? ASK : advice);
  // A quota for the minute is called a quota too; only this one says when it is over.
  if (status === 429 && facts.isPassing) return fail('temporary', tooMany, 'again');
  if (status === 402 || NO_CREDIT.test(text)) {
    const advice = orAsk('Top it up, or choose another model.');
    return fail('account', `${name} says that the account has no credit left. ${advice}`);
  }
  if (status === 401 || WRONG_KEY.test(text)) return fail('account', describeKeyProblem(provider), 'providers');
  // Only the service knows when its limit ends: asking again every few seconds would go on for hours.
  const isUsedUp = status === 429 && retryAfterMs === undefined && USED_UP.test(text) && !PASSING.test(text);
  if (isUsedUp || OVER_BUDGET.test(text))
    return fail('account', `${name} takes no more requests from this account for now.${detail}`, 'again');
  if (status === 429)
    return new ModelError('temporary', `${tooMany}${detail}`, 'again', retryAfterMs ?? waitNamedIn(text));
  if (NO_MEMORY.test(text))
    return fail('refused', `${name} has too little memory for the model "${modelId}". Choose a smaller one.`);
  if (NO_TOOLS.test(text)) {
    const orServer = isOwnServer(provider) ? ', or switch on tool calling in its server' : '';
    const advice = orAsk(`Choose another one${orServer}.`);
    return fail('refused', `The model "${modelId}" can't use tools, so it can read no files. ${advice}`);
  }
  const isMoved = status !== undefined && status >= 300 && status < 400;
  if (status === 511 || (status === 403 && facts.isPage) || (isMoved && provider.kind === 'known'))
    return fail('refused', `${name} can't be reached: a web page came in place of its answer (${status}). ${NETWORK}`);
  // Who has begun to answer had nothing against the question.
  if (isServerFault(facts) || (status === undefined && request.hasAnswered)) {
    const number = status && status >= 400 ? ` (${status})` : '';
    return fail('temporary', `${name} is overloaded or out of order at the moment${number}.${detail}`, 'again');
  }
  // Who speaks http to a port for https gets a page that says so.
  if ((status === undefined && facts.nonsense) || (status === 400 && facts.isPage)) return nonsenseError(provider);
  if (status === 404 || status === 410) {
    const isCustom = provider.kind === 'custom';
    const address = isCustom ? `, or check the address ${provider.baseUrl}` : '';
    const advice = orAsk(`Choose another one${address}.`);
    const help = isCustom ? 'providers' : undefined;
    return fail('refused', `${name} doesn't know the model "${modelId}". ${advice}${detail}`, help);
  }
  if (status === 403)
    return fail('account', `${name} doesn't allow this account to use the model "${modelId}".${detail}`, 'again');
  if (isMoved)
    return fail(
      'refused',
      `${name} has moved away from ${provider.baseUrl}. ${orAsk('Correct the address in the settings.')}`,
      'providers',
    );
  return fail('refused', `${name} refused the request${status ? ` (${status})` : ''}.${detail}`, 'again');
}

/** What broke in this program: its words say nothing to the user, and they aren't the provider's. */
export function ownFault(error: unknown, { name }: Provider): ModelError {
  // Without the message, which may repeat the conversation.
  const place = error instanceof Error ? error.stack?.split('\n').find((line) => /^\s+at /.test(line)) : undefined;
  console.error(
    `[runtime-driver] a question could not be sent: ${error instanceof Error ? error.name : typeof error}${place ?? ''}`,
  );
  const words = `The question could not be sent to ${name}: something is wrong in this program.`;
  return new ModelError('refused', words, 'again');
}

/** A thrown error that tells neither of the network nor of what a server answered. */
export function isOwnFault(error: unknown): boolean {
  if (!(error instanceof Error) || error instanceof ModelError) return false;
  return error.name !== 'AI_APICallError' && !isUnreadable(error) && !networkCodeOf(error);
}

/** The server sent something that isn't what it should be. */
export function isUnreadable(error: unknown): boolean {
  return (
    error instanceof Error && /^AI_(JSONParse|TypeValidation|InvalidResponse|NoObject|EmptyResponse)/.test(error.name)
  );
}

export function refusesKey(error: unknown): boolean {
  return factsOf(error).status === 401;
}

export function refusesSize(error: unknown): boolean {
  return factsOf(error).status === 413;
}

/** Thoughts are kept sealed, and whoever answers under another key or behind the same gateway can't open them. */
export function refusesThoughts(error: unknown): boolean {
  const { status, text } = factsOf(error);
  return status === 400 && /invalid.{0,20}signature|signature.{0,40}(in|not )valid|encrypted.?content/i.test(text);
}

export function refusesFields(error: unknown): boolean {
  const { status, text } = factsOf(error);
  return (
    (status === 400 || status === 422) && /stream_options|\bstrict\b|extra.{0,8}(forbidden|not permitted)/i.test(text)
  );
}

/**
 * How long an answer may be, where a service refuses the length that was asked for. Of many models nobody tells it
 * before.
 */
export function limitAllowedBy(error: unknown, refused: number): number | undefined {
  const { status, text } = factsOf(error);
  if ((status !== 400 && status !== 422) || !ABOUT_ANSWERS.test(text)) return undefined;
  if (/unsupported|not supported/i.test(text)) return Infinity;
  const numbers = text.replaceAll(/(\d),(?=\d{3}\b)/g, '$1').match(/\d+/g) ?? [];
  const allowed = Math.max(...numbers.map(Number).filter((number) => number < refused));
  return allowed >= 256 ? allowed : undefined;
}

export function isCutOff(error: unknown): boolean {
  return error instanceof Error && error.name === 'AI_JSONParseError';
}

const ASK = 'Ask whoever looks after it.';

/** Hotels ask for a sign-in that way, and firms forbid services. */
const NETWORK =
  'Your network may want you to sign in, or not allow this service. Open any page in your browser to see, or ask whoever looks after the network.';

const BROKEN_OFF = (name: string) => `${name} broke off the connection.`;

/** The provider found something that its rules forbid: asking again would change nothing. */
export function stoppedError({ name }: Provider, hasText: boolean): ModelError {
  return new ModelError(
    'refused',
    hasText
      ? `${name} stopped this answer because of its rules on content, so it is not complete. Ask in other words, or choose another model.`
      : `${name} gave no answer because of its rules on content. Ask in other words, or choose another model.`,
  );
}

/** An answer that began and has no end. */
export function lostConnectionError(provider: Provider): ModelError {
  return new ModelError('temporary', `${provider.name} broke off in the middle of the answer.`, 'again');
}

/** An answer, but not one of a model. */
export function nonsenseError({ name, kind, baseUrl }: Provider): ModelError {
  if (kind === 'known') return new ModelError('temporary', `${name} sent an answer that can't be read. ${NETWORK}`);
  return new ModelError(
    'refused',
    kind === 'registered'
      ? `${name} doesn't answer like a model service. ${ASK}`
      : `${name} doesn't answer like a model service. Check its address: ${baseUrl}`,
    'providers',
  );
}

const isOwnServer = ({ kind }: Provider) => kind === 'custom' || kind === 'local';

function describeKeyProblem({ name, kind, key }: Provider): string {
  if (kind === 'registered') return `${name} doesn't accept the sign-in. Sign in again.`;
  if (!key) return `${name} asks for a key. Enter it in the settings under Providers.`;
  return `${name} doesn't accept the key. Check it in the settings under Providers.`;
}

function networkError(code: string, { name, kind, baseUrl }: Provider): ModelError {
  // A certificate of somebody else: this service never shows one.
  if (code === 'ERR_TLS_CERT_ALTNAME_INVALID' && kind === 'known')
    return new ModelError('refused', `${name} can't be reached: another server answers in its place. ${NETWORK}`);
  if (isCertificateProblem(code)) {
    return new ModelError(
      'refused',
      `${name} can't be reached safely: its certificate is not valid, or not known here. Ask whoever looks after your network: the environment variable NODE_EXTRA_CA_CERTS can name a file with your firm's own certificates.`,
    );
  }
  if (code.startsWith('PROXY_')) {
    const number = code.slice('PROXY_'.length);
    return new ModelError(
      'refused',
      `${name} can't be reached: the proxy of your network refuses the connection (${number}). Ask whoever looks after it.`,
    );
  }
  if (code === 'UND_ERR_SOCKET' || code === 'ECONNRESET') return new ModelError('temporary', BROKEN_OFF(name), 'again');
  if (kind === 'local')
    return new ModelError('temporary', `${name} doesn't answer. Start it on this computer and try again.`);
  if (kind === 'custom') {
    return new ModelError(
      'temporary',
      `${name} can't be reached at ${baseUrl}. Check the address, and whether the server is running.`,
      'providers',
    );
  }
  return new ModelError(
    'temporary',
    `${name} can't be reached. Check the internet connection. If your firm uses a proxy, the environment variable HTTPS_PROXY must name it.`,
  );
}

/** What servers say of a model that takes nothing but text. */
const BLIND =
  /(image|vision|multi-?modal|图片|图像|多模态).{0,60}(support|allow|accept|支持)|(support|allow|accept|variant|not a|at most 0|支持).{0,60}(image|vision|multi-?modal|图片|图像|多模态)|mmproj/i;
/** Then another picture would have been taken. */
const ABOUT_ONE_PICTURE =
  /format|(media|mime).?type|too (large|big|small|many)|exceed|size|dimension|pixel|corrupt|decode|process|download|格式|过大|尺寸/i;

function hasPictures(prompt: LanguageModelV3Prompt): boolean {
  return prompt.some(
    ({ content }) =>
      typeof content !== 'string' &&
      content.some(
        (part) =>
          part.type === 'file' ||
          (part.type === 'tool-result' &&
            part.output.type === 'content' &&
            part.output.value.some(({ type }) => type === 'image-data')),
      ),
  );
}

const TOO_LONG =
  /context.?(length|window|size|limit)|maximum.{0,20}(context|tokens|length)|(prompt|input|request|message).{0,30}too (long|large)|longer than the maximum|too many (input )?tokens|exceed.{0,40}(token|context|length)|reduce the length|range of input length|characters_too_long|length of prompt_tokens|tokens.{0,20}must be <=|must have less than \d+ tokens|max input characters|超(出|过).{0,12}(长度|上下文|token)|(上下文|输入).{0,8}过长|prompt.{0,4}超长/i;
/** The length that was allowed for the answer is another matter, unless the same words name the conversation too. */
const ABOUT_ANSWERS = /max_(completion_|output_|new_)?tokens|output tokens/i;
const ABOUT_PROMPT = /prompt|input|context (length|limit)|messages|上下文|输入/i;
/** A case tells of violence and fraud, and the services' filters know no lawyers. */
const FORBIDDEN_WORDS =
  /content.?filter|content management policy|content exists risk|data_?inspection|(inappropriate|sensitive) content|敏感(词|内容|信息)|不(当|合规|安全)内容|内容安全|content.?policy/i;
const NO_CREDIT =
  /insufficient.{0,3}(balance|quota|credit|funds)|exceeded your current (token )?quota|account balance|billing|credit balance|arrearage|overdue|good standing|余额不足|欠费|额度(不足|已用)/i;
const USED_UP =
  /(reached|hit|exceeded|used up).{0,40}(limit|quota|allowance)|(limit|quota|allowance).{0,40}(reached|exceeded|used up)|\bresets? (at|on|in)\b|上限|限额|额度|次数/i;
const OVER_BUDGET = /budget.{0,40}(reached|exceeded|used up)|exceeded.?budget|over budget/i;
const PER_MINUTE = /per.{0,3}min|\b[RTQ]PM\b|每分钟/i;
/** Over within a minute or so. */
const PASSING =
  /per.{0,3}(min|sec)|\b[RTQ]P[MS]\b|rate.?limit|too many requests|again in [\d.]+ ?m?s\b|每(分钟|秒)|频率|限流/i;
/** Many say it in words alone. The limit of a minute is over after a minute, and four tries have to last that long. */
function waitNamedIn(text: string): number | undefined {
  const [, minutes = 0, count] = /again (?:in|after) (?:(\d+) ?m(?:in\w*)? ?)?([\d.]+) ?s/i.exec(text) ?? [];
  if (count) return Math.max(5000, Number(minutes) * 60_000 + Number(count) * 1000);
  return PER_MINUTE.test(text) ? 20_000 : undefined;
}

const WRONG_KEY = /api.?key.{0,12}(not valid|invalid|incorrect|expired)|(invalid|incorrect|wrong).{0,4}api.?key/i;
const NO_MEMORY = /more (system )?memory|out of memory|(not enough|insufficient) memory/i;
/** Small models, and servers that were started without it. */
const NO_TOOLS =
  /(not|no endpoints found that) support.{0,12}\b(tool|function)|\b(tool|function)s?.{0,12}\b(is|are) not (supported|enabled)|enable-auto-tool-choice|requires --jinja/i;
const OVERLOADED = /overloaded|server_error|internal.{0,2}error|unavailable|try again|繁忙/i;
/** What a refusal with the status 429 says where the answer had begun, and its status was a good one. */
const TOO_MANY = /rate.?limit|too many requests|限流/i;

/** Most limits for a minute count tokens too, and pass: nothing of the conversation may be given up for them. */
const isTooMuchAtOnce = (text: string) => /request too large|must be reduced/i.test(text);

function isTooLong(text: string): boolean {
  return TOO_LONG.test(text) && !NO_CREDIT.test(text) && (!ABOUT_ANSWERS.test(text) || ABOUT_PROMPT.test(text));
}

interface Facts {
  message: string;
  /** Everything readable, to be searched and not to be shown. */
  text: string;
  status?: number;
  networkCode?: string;
  nonsense?: boolean;
  /** It is written for people, not for programs. */
  isPage?: boolean;
  retryAfterMs?: number;
  /** The server itself said, among its reasons, when to come again. */
  isPassing?: boolean;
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
  if (isUnreadable(error)) return { message: '', text: '', nonsense: true };
  if (thrown.name !== 'AI_APICallError') {
    const networkCode = error instanceof Error ? networkCodeOf(error) : '';
    if (networkCode) return { message: '', text: '', networkCode };
    const { words, retryAfterMs } = reasonsIn(error);
    const text = words.join(' ');
    const { code = TOO_MANY.test(text) ? 429 : undefined } = thrown;
    return {
      message: words[0] ?? '',
      text,
      ...(typeof code === 'number' && code >= 400 && code < 600 ? { status: code } : {}),
      ...(retryAfterMs === undefined ? {} : { retryAfterMs, isPassing: true }),
    };
  }
  const { statusCode, responseBody = '' } = thrown;
  if (statusCode === undefined || (statusCode >= 200 && statusCode < 300))
    return { message: '', text: '', networkCode: networkCodeOf(thrown.cause) };
  if (responseBody.includes('AI_JSONParseError') || responseBody.includes('AI_TypeValidationError'))
    return { message: '', text: '', nonsense: true };
  const said = reasonsIn(parsed(responseBody));
  const message = typeof thrown.message === 'string' ? thrown.message : '';
  const retryAfterMs = said.retryAfterMs ?? retryAfterOf(thrown.responseHeaders);
  return {
    // Without words of its own there is only what the status means.
    message: said.words[0] ?? '',
    text: [message, ...said.words].join(' '),
    status: statusCode,
    isPage: /^\s*<(!doctype|html)/i.test(responseBody),
    ...(retryAfterMs === undefined ? {} : { retryAfterMs }),
    ...(said.retryAfterMs === undefined ? {} : { isPassing: true }),
  };
}

function retryAfterOf(headers: Record<string, string> = {}): number | undefined {
  const value = headers['retry-after'];
  if (!value) return undefined;
  const ms = /^\d+(\.\d+)?$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isFinite(ms) && ms > 0 ? ms : undefined;
}

/** Where servers put what they have to say, the most telling place first. */
const REASONS = ['error', 'metadata', 'raw', 'message', 'msg', 'detail', 'code', 'type', 'status', 'details', 'reason'];

/**
 * The message first, then its codes. Never everything: some servers repeat the request. Others wrap their reasons in a
 * list, or hand on those of a server behind them as a text.
 */
function reasonsIn(value: unknown, depth = 0): { words: string[]; retryAfterMs?: number } {
  if (typeof value === 'number') return { words: [String(value)] };
  if (typeof value === 'string') {
    const inner = /^\s*[[{]/.test(value) ? parsed(value) : undefined;
    return inner === undefined ? { words: [value] } : reasonsIn(inner, depth + 1);
  }
  if (typeof value !== 'object' || value === null || depth > 6) return { words: [] };
  const inner = Array.isArray(value)
    ? value.map((part) => reasonsIn(part, depth + 1))
    : REASONS.map((name) => reasonsIn((value as Record<string, unknown>)[name], depth + 1));
  const { retryDelay } = value as { retryDelay?: unknown };
  const seconds = typeof retryDelay === 'string' ? /^([\d.]+)s$/.exec(retryDelay)?.[1] : undefined;
  const retryAfterMs = seconds ? Number(seconds) * 1000 : inner.find((part) => part.retryAfterMs)?.retryAfterMs;
  return { words: inner.flatMap((part) => part.words), ...(retryAfterMs === undefined ? {} : { retryAfterMs }) };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** What the server said, if it is a short plain sentence that repeats neither a key nor anything of the conversation. */
function quotable(message: string, { provider, prompt }: FailedRequest): string {
  const text = message.replaceAll(/\s+/g, ' ').trim();
  if (text === '' || text.length > 200 || /[{}[\]\uFFFD]|<[a-z/!]|:\/\/\S*@/i.test(text)) return '';
  const secrets = [provider.key, ...Object.values(provider.headers ?? {})];
  if (secrets.some((secret) => secret && text.includes(secret)) || /\b(sk|key|token)[-_*]\S+/i.test(text)) return '';
  const conversation = JSON.stringify(prompt);
  for (let start = 0; start + 16 <= text.length; start += 8) {
    if (conversation.includes(text.slice(start, start + 16))) return '';
  }
  return ` It says: "${text}"`;
}

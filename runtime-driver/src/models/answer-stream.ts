import type {
  JSONObject,
  LanguageModelV3,
  LanguageModelV3FunctionTool,
  LanguageModelV3Message,
  LanguageModelV3Prompt,
  LanguageModelV3StreamPart,
  LanguageModelV3ToolResultPart,
  SharedV3ProviderOptions,
} from '@ai-sdk/provider';
import { codeOf, messageOf } from '../caught-errors.ts';
import { ModelError, type ModelRequest } from '../internal.ts';
import {
  isCutOff,
  isOwnFault,
  isUnreadable,
  lostConnectionError,
  nonsenseError,
  ownFault,
  refusesKey,
  stoppedError,
  toModelError,
} from './model-errors.ts';
import { easedAfter } from './eased-request.ts';
import { fetchEventsOf } from './event-stream.ts';
import { checkOllamaWindow, isOllama } from './ollama.ts';
import type { KnownModel, WireForm } from './provider-table.ts';
import type { Provider } from './provider.ts';
import { createDetailsCollector, detailsParts, withDetailsInMessage } from './reasoning-details.ts';
import { nearestLevel, thinkingOptions } from './thinking.ts';

/** One answer of a model, in whatever form its provider speaks. */
export async function* streamAnswer(
  provider: Provider,
  model: KnownModel,
  request: ModelRequest,
): AsyncGenerator<LanguageModelV3StreamPart> {
  const { signal } = request;
  signal.throwIfAborted();
  const details = createDetailsCollector();
  const wire = await createWire(provider, model, details, request.isPlain);
  const failed = { provider, modelId: model.id, prompt: request.prompt, hasAnswered: false };
  let hasText = false;
  const limit = limitFor(provider, model, request);
  try {
    if (isOllama(provider)) await checkOllamaWindow(provider.baseUrl, model.id, request.prompt, signal);
    const { stream } = await wire.doStream({
      prompt: promptFor(provider, request.prompt),
      tools: toolsFor(provider, request.tools),
      ...(limit !== undefined && { maxOutputTokens: limit }),
      providerOptions: optionsFor(provider, model, request),
      abortSignal: signal,
    });
    for await (const part of stream as unknown as AsyncIterable<LanguageModelV3StreamPart>) {
      if (part.type === 'error') {
        // Half an event held words of the answer. One that nobody knows must not cost the answer around it; whether its
        // end is there shows later.
        if (isCutOff(part.error)) break;
        if (isUnreadable(part.error)) continue;
        throw toModelError(part.error, failed);
      }
      if (part.type === 'finish') {
        const end = endOf(part, provider.form);
        if (end === 'stopped') throw stoppedError(provider, hasText);
        if (end === 'broken') break;
        yield* detailsParts(details.all);
        yield { ...part, finishReason: { ...part.finishReason, unified: end } };
        return;
      }
      yield part;
      if (part.type !== 'stream-start') failed.hasAnswered = true;
      if (part.type === 'text-delta') hasText = true;
    }
  } catch (error) {
    // An abort may surface as any error.
    signal.throwIfAborted();
    const eased = failed.hasAnswered ? undefined : easedAfter(error, model, request, limit);
    if (eased) return yield* streamAnswer(provider, ...eased);
    if (provider.renewKey && refusesKey(error)) {
      const { renewKey, ...rest } = provider;
      return yield* streamAnswer({ ...rest, key: await newKey(renewKey, provider.key) }, model, request);
    }
    throw isOwnFault(error) ? ownFault(error, provider) : toModelError(error, failed);
  }
  signal.throwIfAborted();
  // Who is in the midst of the work has answered at this address before.
  const isAtWork = request.prompt.at(-1)?.role === 'tool';
  throw failed.hasAnswered || isAtWork ? lostConnectionError(provider) : nonsenseError(provider);
}

async function newKey(renewKey: NonNullable<Provider['renewKey']>, refused = ''): Promise<string> {
  try {
    return await renewKey(refused);
  } catch (error) {
    throw codeOf(error) === undefined ? new ModelError('temporary', messageOf(error), 'again') : error;
  }
}

type Finish = Extract<LanguageModelV3StreamPart, { type: 'finish' }>;

/** How an answer ended, in whatever words its server has for that. Most unknown ones mean that it was complete. */
function endOf({ finishReason, usage }: Finish, form: WireForm): 'stop' | 'length' | 'stopped' | 'broken' {
  const { unified, raw } = finishReason;
  if (unified === 'content-filter') return 'stopped';
  if (unified === 'length') return 'length';
  if (unified === 'stop' || unified === 'tool-calls') return 'stop';
  if (raw === undefined) {
    // The end itself is missing. In the responses form it can also look so after an event that couldn't be read, but
    // only the end brings the count.
    return form === 'responses' && usage.inputTokens.total !== undefined ? 'stop' : 'broken';
  }
  if (/filter|sensitive|safety|refus|prohibited|recitation/i.test(raw)) return 'stopped';
  if (/length|max_?tokens|context_window/i.test(raw)) return 'length';
  return /insufficient|error|abort|overload|unavailable|timeout|cancel/i.test(raw) ? 'broken' : 'stop';
}

/** The packages are loaded with the first question: start-up needs none of them. */
async function createWire(
  provider: Provider,
  model: KnownModel,
  details: ReturnType<typeof createDetailsCollector>,
  isPlain = false,
): Promise<LanguageModelV3> {
  const { baseUrl, form, headers = {} } = provider;
  // Without a key of ours the packages would send one from the environment to this address.
  const connection = { baseURL: baseUrl, apiKey: provider.key ?? '', headers, fetch: fetchEventsOf(form) };
  switch (form) {
    case 'chat': {
      const { createOpenAICompatible } = await import('@ai-sdk/openai-compatible');
      const settings = { ...connection, name: optionsKeyOf(provider), includeUsage: !isPlain };
      const transformRequestBody = (body: object) =>
        withReasoningFields(model.id, isPlain ? withPlainTools(body) : body);
      const metadataExtractor = { extractMetadata: async () => undefined, createStreamExtractor: () => details };
      return createOpenAICompatible({ ...settings, transformRequestBody, metadataExtractor })(model.id);
    }
    case 'responses': {
      const { createOpenAI } = await import('@ai-sdk/openai');
      return createOpenAI(connection).responses(model.id);
    }
    case 'messages': {
      const { createAnthropic } = await import('@ai-sdk/anthropic');
      return createAnthropic({ ...connection, baseURL: withVersion(baseUrl) })(model.id);
    }
  }
}

/** Documented addresses of this form lack the version that the package expects. */
function withVersion(baseUrl: string): string {
  const address = baseUrl.replace(/\/+$/, '');
  return /\/v\d+$/.test(address) ? address : `${address}/v1`;
}

/** The name under which a package looks for its options and leaves signatures. */
function optionsKeyOf({ id, form }: Provider): string {
  if (form === 'responses') return 'openai';
  if (form === 'messages') return 'anthropic';
  // Only under this name the signatures of tool calls are sent back.
  return id === 'google' ? 'google' : 'model';
}

function optionsFor(
  provider: Provider,
  model: KnownModel,
  { thinkingLevel, sessionId }: ModelRequest,
): SharedV3ProviderOptions {
  const { thinking } = model;
  const level = thinking && thinkingLevel !== undefined ? nearestLevel(thinkingLevel, thinking.levels) : undefined;
  const options: JSONObject = thinking && level !== undefined ? thinkingOptions(thinking.control, level) : {};
  if (provider.form === 'responses') {
    // Nothing of a case may be kept at the provider; reasoning comes back sealed instead.
    Object.assign(options, {
      store: false,
      include: ['reasoning.encrypted_content'],
      forceReasoning: thinking !== undefined,
    });
    if (provider.id === 'openai') options['promptCacheKey'] = sessionId;
  }
  if (provider.form === 'messages' && provider.id !== 'anthropic') options['toolStreaming'] = false;
  return { [optionsKeyOf(provider)]: options };
}

/** Only the messages form needs a limit. Elsewhere a guess could be refused, or cut a long draft short. */
function limitFor({ form }: Provider, { maxOutputTokens }: KnownModel, request: ModelRequest): number | undefined {
  const known = maxOutputTokens ?? (form === 'messages' ? 32_000 : undefined);
  const limit = Math.min(known ?? Infinity, request.maxOutputTokens ?? Infinity);
  return Number.isFinite(limit) ? limit : undefined;
}

const REMEMBERED: SharedV3ProviderOptions = { anthropic: { cacheControl: { type: 'ephemeral' } } };

function toolsFor({ form }: Provider, tools: readonly LanguageModelV3FunctionTool[]): LanguageModelV3FunctionTool[] {
  return tools.map((tool, index) => (form === 'messages' && index === tools.length - 1 ? remembered(tool) : tool));
}

function promptFor({ form, kind }: Provider, prompt: LanguageModelV3Prompt): LanguageModelV3Prompt {
  if (form === 'chat') {
    const messages = prompt.map(withDetailsInMessage).flatMap(withPicturesBehindResults);
    return kind === 'custom' || kind === 'local' ? withTurns(messages) : messages;
  }
  const plain = prompt.map(withPlainCallIds);
  if (form === 'responses') return plain;
  // Marks the ends of what stays the same from one question to the next. From a mark the service looks back only some
  // twenty parts, and one answer may have more calls: the end of the last request is marked again.
  const lastEnd = plain.findLastIndex(({ role }) => role === 'assistant') - 1;
  return plain.map((message, index) =>
    message.role === 'system' || index === lastEnd || index === plain.length - 1 ? remembered(message) : message,
  );
}

/** Some models name their calls "functions.read:0"; after a change of the model the next provider may refuse such names. */
function withPlainCallIds(message: LanguageModelV3Message): LanguageModelV3Message {
  if (message.role !== 'assistant' && message.role !== 'tool') return message;
  const content = message.content.map((part) =>
    'toolCallId' in part ? { ...part, toolCallId: part.toolCallId.replaceAll(/[^\w-]/g, '_').slice(-64) } : part,
  );
  return { ...message, content } as LanguageModelV3Message;
}

function remembered<Part extends { providerOptions?: SharedV3ProviderOptions }>(part: Part): Part {
  const { anthropic, ...others } = part.providerOptions ?? {};
  return { ...part, providerOptions: { ...others, anthropic: { ...anthropic, ...REMEMBERED['anthropic'] } } };
}

/** In the chat form a picture inside a tool's result would be sent as a long text. */
function withPicturesBehindResults(message: LanguageModelV3Message): LanguageModelV3Message[] {
  if (message.role !== 'tool') return [message];
  const pictures: Extract<LanguageModelV3Message, { role: 'user' }>['content'] = [];
  const content = message.content.map((part) => {
    if (part.type !== 'tool-result' || part.output.type !== 'content') return part;
    const texts = part.output.value.flatMap((piece) => (piece.type === 'text' ? piece.text : []));
    const shown = part.output.value.flatMap((piece) =>
      piece.type === 'image-data' ? { type: 'file' as const, mediaType: piece.mediaType, data: piece.data } : [],
    );
    // Each with what its result says of it: of twenty photographs nobody could tell which is which.
    const label = shown.length > 0 ? texts.join('\n').slice(0, 300) : '';
    pictures.push(...(label ? [{ type: 'text' as const, text: label }] : []), ...shown);
    return { ...part, output: { type: 'text', value: texts.join('\n') } } satisfies LanguageModelV3ToolResultPart;
  });
  const results: LanguageModelV3Message = { ...message, content };
  if (pictures.length === 0) return [results];
  return [results, { role: 'user', content: [{ type: 'text', text: 'The pictures of these results:' }, ...pictures] }];
}

/**
 * Many models that people run themselves refuse a conversation in which the user speaks twice, as after a question that
 * failed. Text stays one text, because not every server takes it in parts.
 */
function withTurns(prompt: LanguageModelV3Prompt): LanguageModelV3Prompt {
  const turns: LanguageModelV3Prompt = [];
  for (const message of prompt) {
    const last = turns.at(-1);
    if (message.role !== 'user' || last?.role !== 'user') {
      turns.push(message);
      continue;
    }
    const content = [...last.content];
    const [end, [first, ...rest]] = [content.at(-1), message.content];
    if (end?.type === 'text' && first?.type === 'text') {
      content[content.length - 1] = { ...end, text: `${end.text}\n\n---\n\n${first.text}` };
      content.push(...rest);
    } else content.push(...message.content);
    turns[turns.length - 1] = { ...last, content };
  }
  return turns;
}

function withPlainTools(body: { tools?: { function: object }[] }): object {
  const tools = body.tools?.map((tool) => ({ ...tool, function: { ...tool.function, strict: undefined } }));
  return { ...body, tools };
}

/**
 * These models refuse a tool call of their past without the thoughts that led to it, and the package leaves out empty
 * ones (calls that another model made).
 */
function withReasoningFields(modelId: string, body: { messages?: unknown }): object {
  if (!/deepseek|kimi/i.test(modelId) || !Array.isArray(body.messages)) return body;
  const messages = (body.messages as Record<string, unknown>[]).map((message) =>
    message['tool_calls'] ? { reasoning_content: '', ...message } : message,
  );
  return { ...body, messages };
}

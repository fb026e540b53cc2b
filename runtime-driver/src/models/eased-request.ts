/*
 * Picks, by the kind of refusal, what to take out of a request or which output limit to lower, and
 * returns the pair to ask again with, or undefined if nothing fits. streamAnswer calls itself with
 * that pair and may come back here. Dropping thoughts, dropping pictures and going plain each work
 * only once, since afterwards there is nothing left to drop or isPlain is set. The given request
 * is copied, not changed.
 */
import type { LanguageModelV3Message } from '@ai-sdk/provider';
import type { ModelRequest } from '../internal.ts';
import { limitAllowedBy, refusesFields, refusesSize, refusesThoughts } from './model-errors.ts';
import type { KnownModel } from './provider-table.ts';

/** The same question without what this service refuses in it, if that is something that the question can do without. */
export function easedAfter(
  error: unknown,
  model: KnownModel,
  request: ModelRequest,
  limit: number | undefined,
): [KnownModel, ModelRequest] | undefined {
  // A refusal of thoughts is not tried as one of size, even when there are no thoughts to drop.
  // The steps below still get their turn then.
  const bare = refusesThoughts(error)
    ? withoutThoughts(request)
    : refusesSize(error)
      ? withoutEarlierPictures(request)
      : undefined;
  if (bare) return [model, bare];
  if (!request.isPlain && refusesFields(error)) return [model, { ...request, isPlain: true }];
  const allowed = limit === undefined ? undefined : limitAllowedBy(error, limit);
  if (allowed === undefined) return undefined;
  // limitFor takes the smaller of the model's and the request's limit. With the request's own
  // gone, the allowed one is what gets sent: if 32000 was refused and 8000 allowed, the next try
  // asks for 8000.
  const { maxOutputTokens: _refused, ...rest } = request;
  return [{ ...model, maxOutputTokens: allowed }, rest];
}

const LEFT_OUT = '[A picture from before, left out because this service takes only so much at once.]';

/** Nothing when there are none: then it is the question itself that holds too much. */
function withoutEarlierPictures(request: ModelRequest): ModelRequest | undefined {
  // Everything from the user's last message on stays whole. With user messages at 0 and 3, only
  // pictures in messages 0 to 2 are replaced. Without a user message this is -1 and nothing is
  // touched.
  const question = request.prompt.findLastIndex(({ role }) => role === 'user');
  let hasPictures = false;
  // Serves both places that hold pictures: user messages have them as "file" parts, tool results
  // as "image-data".
  const leaveOut = <Part extends { type: string }>(part: Part) => {
    if (part.type !== 'file' && part.type !== 'image-data') return part;
    hasPictures = true;
    return { type: 'text' as const, text: LEFT_OUT };
  };
  const prompt = request.prompt.map((message, index): LanguageModelV3Message => {
    if (index >= question) return message;
    if (message.role === 'user') return { ...message, content: message.content.map(leaveOut) };
    if (message.role !== 'tool') return message;
    const content = message.content.map((part) =>
      part.type === 'tool-result' && part.output.type === 'content'
        ? { ...part, output: { ...part.output, value: part.output.value.map(leaveOut) } }
        : part,
    );
    return { ...message, content };
  });
  return hasPictures ? { ...request, prompt } : undefined;
}

/** Nothing when there are none. In the midst of its work a model that still thinks would miss them. */
function withoutThoughts(request: ModelRequest): ModelRequest | undefined {
  let hasThoughts = false;
  const prompt = request.prompt.map((message) => {
    if (message.role !== 'assistant') return message;
    const said = message.content.filter(({ type }) => type !== 'reasoning');
    hasThoughts ||= said.length < message.content.length;
    // Signatures can travel in the provider options of the remaining parts, so these are emptied
    // too.
    const content = said.map((part) => ({ ...part, providerOptions: {} }));
    return { ...message, content } as LanguageModelV3Message;
  });
  // A prompt that ends with the user's question keeps its thinkingLevel.
  const isAtWork = prompt.at(-1)?.role === 'tool';
  return hasThoughts ? { ...request, prompt, ...(isAtWork && { thinkingLevel: 'off' }) } : undefined;
}

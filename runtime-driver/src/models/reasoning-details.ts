import type { JSONObject, LanguageModelV3Message, LanguageModelV3StreamPart } from '@ai-sdk/provider';

/**
 * Resellers hand on the signed thoughts of a model in a field of their own, in pieces, and want them back with the
 * results of its calls. The package knows neither; it only passes on what stands under this name.
 */
const PASSED_ON = 'openaiCompatible';

/** Puts the pieces of one answer together again. */
export function createDetailsCollector(): {
  processChunk(chunk: unknown): void;
  buildMetadata(): undefined;
  all: JSONObject[];
} {
  const all: JSONObject[] = [];
  return {
    all,
    buildMetadata: () => undefined,
    processChunk(chunk) {
      const { choices } = chunk as { choices?: { delta?: { reasoning_details?: unknown } }[] };
      const pieces = choices?.[0]?.delta?.reasoning_details;
      for (const piece of Array.isArray(pieces) ? (pieces as JSONObject[]) : []) {
        const begun = all.findIndex(({ type, index }) => type === piece['type'] && index === piece['index']);
        if (begun < 0) all.push(piece);
        else all[begun] = joined(all[begun] ?? {}, piece);
      }
    },
  };
}

function joined(begun: JSONObject, piece: JSONObject): JSONObject {
  const next: JSONObject = { ...begun };
  for (const [name, value] of Object.entries(piece)) {
    const before = begun[name];
    const grows = ['text', 'summary', 'data'].includes(name) && typeof before === 'string' && typeof value === 'string';
    if (value !== null) next[name] = grows ? before + value : value;
  }
  return next;
}

/** A part of the answer that says nothing and holds them. */
export function detailsParts(details: readonly JSONObject[]): LanguageModelV3StreamPart[] {
  if (details.length === 0) return [];
  const id = 'reasoning-details';
  const providerMetadata = { [PASSED_ON]: { reasoning_details: [...details] } };
  return [
    { type: 'reasoning-start', id },
    { type: 'reasoning-end', id, providerMetadata },
  ];
}

/** Their place is the message itself, instead of the thoughts in plain words. */
export function withDetailsInMessage(message: LanguageModelV3Message): LanguageModelV3Message {
  if (message.role !== 'assistant') return message;
  const holder = message.content.find((part) => part.providerOptions?.[PASSED_ON]?.['reasoning_details']);
  if (!holder?.providerOptions) return message;
  const content = message.content.filter((part) => part.type !== 'reasoning');
  return { ...message, content, providerOptions: holder.providerOptions };
}

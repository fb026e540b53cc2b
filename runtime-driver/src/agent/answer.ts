import type { SharedV3ProviderMetadata } from '@ai-sdk/provider';
import type { ModelRequest, ResolvedModel } from '../internal.ts';
import type { AssistantMessage, AssistantPart, StopReason } from '../sessions/entries.ts';
import { createThoughtFilter, splitAtEnd } from './inline-thoughts.ts';
import type { Split } from './inline-thoughts.ts';
import { createFenceFilter } from './plain-fences.ts';

type SpokenPart = Extract<AssistantPart, { text: string }>;

/** An answer while it arrives. What is there when the stream breaks can still be kept. */
export interface ArrivingAnswer {
  parts: AssistantPart[];
  usage?: AssistantMessage['usage'];
  stopReason: StopReason;
}

export function emptyAnswer(): ArrivingAnswer {
  return { parts: [], stopReason: 'stop' };
}

export function saidIn({ parts }: ArrivingAnswer): string {
  return parts.map((part) => (part.type === 'text' ? part.text : '')).join('');
}

export async function receiveAnswer(
  model: ResolvedModel,
  request: ModelRequest,
  answer: ArrivingAnswer,
  onText: (text: string) => void,
): Promise<void> {
  const open = new Map<string, SpokenPart>();
  const start = (kind: 'text' | 'reasoning', id: string) => {
    const part: SpokenPart = { type: kind, text: '' };
    open.set(`${kind}:${id}`, part);
    answer.parts.push(part);
    return part;
  };
  const grow = (kind: 'text' | 'reasoning', id: string, delta: string) => {
    const part = open.get(`${kind}:${id}`) ?? start(kind, id);
    part.text += delta;
  };
  const filter = createThoughtFilter();
  let thoughts = '';
  let textId = '';
  const fences = createFenceFilter();
  const say = (text: string) => {
    if (!text) return;
    grow('text', textId, text);
    onText(text);
  };
  const take = ({ thought, said }: Split) => {
    thoughts += thought;
    say(fences.take(said));
  };
  for await (const piece of model.stream(request)) {
    switch (piece.type) {
      case 'text-delta':
        textId = piece.id;
        take(filter.take(piece.delta));
        break;
      case 'reasoning-delta':
        grow('reasoning', piece.id, piece.delta);
        break;
      case 'tool-call':
        // The service has carried it out already, such as a search of its own.
        if (piece.providerExecuted) break;
        answer.parts.push({
          type: 'toolCall',
          id: piece.toolCallId,
          name: piece.toolName,
          arguments: piece.input,
          ...extraOf(piece.providerMetadata),
        });
        break;
      case 'finish': {
        const { inputTokens, outputTokens } = piece.usage;
        answer.stopReason = piece.finishReason.unified === 'length' ? 'length' : 'stop';
        // Some gateways count nothing and say so in figures.
        if (inputTokens.total) {
          answer.usage = {
            input: inputTokens.total,
            output: outputTokens.total ?? 0,
            ...(inputTokens.cacheRead === undefined ? {} : { cacheRead: inputTokens.cacheRead }),
            ...(inputTokens.cacheWrite === undefined ? {} : { cacheWrite: inputTokens.cacheWrite }),
          };
        }
        break;
      }
      case 'text-start':
      case 'reasoning-start':
        start(piece.type === 'text-start' ? 'text' : 'reasoning', piece.id);
        break;
      default:
    }
    // Signatures come with any of a part's pieces, mostly the last one.
    if ('id' in piece && 'providerMetadata' in piece && piece.providerMetadata) {
      const part = open.get(`${piece.type.startsWith('reasoning') ? 'reasoning' : 'text'}:${piece.id}`);
      if (part) Object.assign(part, extraOf({ ...part.extra, ...piece.providerMetadata }));
    }
  }
  take(filter.rest());
  say(fences.rest());
  const [first] = answer.parts;
  const split = first?.type === 'text' ? splitAtEnd(first.text) : undefined;
  if (first && split) {
    thoughts = split.thought;
    answer.parts[0] = { ...first, text: split.said } as SpokenPart;
  }
  if (thoughts) answer.parts.unshift({ type: 'reasoning', text: thoughts });
  // "length" stays with the calls: the last of them was cut off.
  const hasCalls = answer.parts.some((part) => part.type === 'toolCall');
  if (hasCalls && answer.stopReason === 'stop') answer.stopReason = 'toolUse';
}

function extraOf(metadata: SharedV3ProviderMetadata | undefined): { extra?: SharedV3ProviderMetadata } {
  return metadata ? { extra: metadata } : {};
}

/** Of an answer that broke off only its text is worth keeping: half a call, or thoughts without what follows, would be refused later. */
export function keptText(answer: ArrivingAnswer): AssistantPart[] {
  return answer.parts.filter((part) => part.type === 'text' && part.text.trim() !== '');
}

/** Without what says nothing. Reasoning stays even when its text is hidden, because its signature counts. */
export function completeParts(answer: ArrivingAnswer): AssistantPart[] {
  return answer.parts.filter((part) => part.type !== 'text' || part.text !== '');
}

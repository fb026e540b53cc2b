import type { KnownModel } from './provider-table.ts';
import { unknownModel } from './provider.ts';

type Json = Readonly<Record<string, unknown>>;

/** Models for other work than conversations, by what their makers call them. */
const OTHER_WORK = /embed|rerank|\bbge\b|whisper|\btts\b|\basr\b|diffusion|seedance|seedream/i;

/**
 * One entry of a provider's list. Most say no more than the id; some tell window, pictures, tools and reasoning, each
 * in words of its own. Nothing for models that can't work here: an agent without tools reads no file.
 */
export function readListedModel(entry: unknown): KnownModel | undefined {
  if (typeof entry !== 'object' || entry === null) return undefined;
  const facts = entry as Json;
  const id = textIn(facts, 'id', 'key');
  if (!id || OTHER_WORK.test(`${id} ${textIn(facts, 'type') ?? ''}`)) return undefined;
  const abilities = facts['supported_parameters'];
  if (Array.isArray(abilities) && !abilities.includes('tools')) return undefined;
  const inputs = (facts['architecture'] as Json | undefined)?.['input_modalities'];
  const vision = (facts['capabilities'] as Json | undefined)?.['vision'];
  const sees = Array.isArray(inputs) ? inputs.includes('image') : typeof vision === 'boolean' ? vision : seesAs(facts);
  return {
    ...unknownModel(id),
    label: textIn(facts, 'display_name', 'name') ?? id,
    contextWindow:
      numberIn(facts, 'context_length', 'max_model_len', 'max_context_length') ?? unknownModel(id).contextWindow,
    ...(sees === undefined ? {} : { images: sees }),
    ...(Array.isArray(abilities) && abilities.includes('reasoning')
      ? { thinking: { control: 'reasoning-object', levels: ['off', 'low', 'medium', 'high'] } }
      : {}),
  };
}

/** Servers on this computer call a model that sees by another name. */
function seesAs({ type }: Json): boolean | undefined {
  return type === 'vlm' || (type === 'llm' ? false : undefined);
}

/** Where a server's answer holds its models; some send nothing around them. */
export function modelsIn(answer: unknown): readonly unknown[] | undefined {
  if (Array.isArray(answer)) return answer;
  const { data, models } = (answer ?? {}) as Json;
  return [data, models].find((list) => Array.isArray(list));
}

function textIn(facts: Json, ...names: string[]): string | undefined {
  return names.map((name) => facts[name]).find((value) => typeof value === 'string' && value !== '') as
    | string
    | undefined;
}

function numberIn(facts: Json, ...names: string[]): number | undefined {
  return names.map((name) => facts[name]).find((value) => typeof value === 'number' && value > 0) as number | undefined;
}

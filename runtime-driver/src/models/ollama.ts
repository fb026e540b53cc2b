import type { LanguageModelV3Prompt } from '@ai-sdk/provider';
import { estimateTokens } from '../agent/tokens.ts';
import { ModelError } from '../internal.ts';
import { modelFetch } from './network.ts';
import type { KnownModel } from './provider-table.ts';
import { unknownModel } from './provider.ts';

type Json = Readonly<Record<string, unknown>>;

/** Also one that the user added by hand. */
export function isOllama({ id, baseUrl }: { id: string; baseUrl: string }): boolean {
  return id === 'ollama' || /:11434(\/|$)/.test(baseUrl);
}

/** The models that can use tools, with what the server knows of each. */
export async function askOllama(baseUrl: string, patienceMs: number): Promise<KnownModel[]> {
  const signal = AbortSignal.timeout(patienceMs);
  const { models } = (await ask(baseUrl, '/api/tags', undefined, signal)) as { models?: { name: string }[] };
  if (!Array.isArray(models)) throw new Error('The answer holds no list of models.');
  const described = await Promise.all(models.map(({ name }) => describeModel(baseUrl, name)));
  return described.filter((model) => model !== undefined);
}

async function describeModel(baseUrl: string, name: string): Promise<KnownModel | undefined> {
  const facts = (await ask(baseUrl, '/api/show', { model: name }, AbortSignal.timeout(5_000)).catch(
    () => ({}),
  )) as Json;
  const capabilities = facts['capabilities'];
  const can = (ability: string) => Array.isArray(capabilities) && capabilities.includes(ability);
  if (Array.isArray(capabilities) && !can('tools')) return undefined;
  const window = Object.entries((facts['model_info'] as Json | undefined) ?? {}).find(([key]) =>
    key.endsWith('.context_length'),
  )?.[1];
  return {
    ...unknownModel(name),
    ...(typeof window === 'number' ? { contextWindow: window } : {}),
    images: can('vision'),
    ...(can('thinking') ? { thinking: { control: 'effort', levels: ['off', 'low', 'medium', 'high'] } } : {}),
  };
}

/**
 * This server reads no more than its own setting allows, often a few thousand tokens, and silently forgets the
 * beginning: the instructions and the case. That must not pass for an answer.
 */
export async function checkOllamaWindow(
  baseUrl: string,
  modelId: string,
  prompt: LanguageModelV3Prompt,
  signal: AbortSignal,
): Promise<void> {
  const window = (await windowInUse(baseUrl, modelId, signal)) ?? (await load(baseUrl, modelId, signal));
  if (window === undefined) return;
  const needed = estimateTokens(textOf(prompt));
  if (needed < window) return;
  const count = (tokens: number) => tokens.toLocaleString('en');
  if (window >= 16_000) throw new ModelError('tooLong', `Ollama can read only ${count(window)} tokens at once.`);
  throw new ModelError(
    'refused',
    `Ollama is set to read only ${count(window)} tokens at once, and this conversation has about ${count(needed)}. ` +
      `Raise the context length in Ollama's settings to 32,000 or more and try again.`,
  );
}

async function windowInUse(baseUrl: string, modelId: string, signal: AbortSignal): Promise<number | undefined> {
  const running = (await ask(baseUrl, '/api/ps', undefined, signal).catch(() => ({}))) as { models?: Json[] };
  const model = running.models?.find((entry) => entry['name'] === modelId || entry['model'] === modelId);
  const window = model?.['context_length'];
  return typeof window === 'number' && window > 0 ? window : undefined;
}

/** Takes the time that the first question would have taken anyway. */
async function load(baseUrl: string, modelId: string, signal: AbortSignal): Promise<number | undefined> {
  // A model that can't be loaded says why when it is asked.
  const loaded = await ask(baseUrl, '/api/generate', { model: modelId, stream: false }, signal).catch(() => undefined);
  signal.throwIfAborted();
  return loaded === undefined ? undefined : windowInUse(baseUrl, modelId, signal);
}

async function ask(baseUrl: string, path: string, body: object | undefined, signal: AbortSignal): Promise<unknown> {
  const request = body
    ? { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
    : {};
  const response = await modelFetch(`${new URL(baseUrl).origin}${path}`, { ...request, signal });
  if (!response.ok) throw new Error(`Ollama answered ${response.status}.`);
  return response.json();
}

/** Pictures aside: what they take depends on the model. */
function textOf(prompt: LanguageModelV3Prompt): string {
  return JSON.stringify(prompt, (key, value: unknown) =>
    key === 'data' || key === 'providerOptions' ? undefined : value,
  );
}

import { connect } from 'node:net';
import { createFileReader } from '../config/file-reader.ts';
import { withLockedFile } from '../config/locked-file.ts';
import { modelsIn, readListedModel } from './listed-model.ts';
import { askOllama, isOllama } from './ollama.ts';
import { modelFetch } from './network.ts';
import type { KnownModel, ProviderRow } from './provider-table.ts';
import { isLoopback } from './proxy.ts';

/** What a provider last said it has. */
export interface ModelList {
  models: readonly KnownModel[];
  /** For a server on this computer: whether it answered. */
  reachable: boolean;
  askedAt: number;
}

export type ListedProvider = Pick<ProviderRow, 'id' | 'baseUrl' | 'listPath' | 'local'> & { key?: string };

/** A server on this computer may be started or ended at any time; asking it costs a millisecond. */
const LOCAL_MAX_AGE_MS = 10_000;
const REMOTE_MAX_AGE_MS = 24 * 60 * 60 * 1000;
const LOCAL_PATIENCE_MS = 1_000;
const REMOTE_PATIENCE_MS = 5_000;

/**
 * The models of providers that have to be asked for them. Answers are kept in a file, so that they are there from the
 * first moment on, and asked again in the background.
 */
export class ModelLists {
  private readonly file: string;
  private readonly stored: () => Readonly<Record<string, ModelList>>;
  private readonly lists = new Map<string, ModelList>();
  private readonly questions = new Map<string, Promise<void>>();
  private readonly listeners = new Set<() => void>();
  private waiting: NodeJS.Timeout | undefined;
  /** Changes with every change of a list. */
  version = 0;

  constructor(file: string) {
    this.file = file;
    this.stored = createFileReader(file, parseLists);
  }

  get(id: string): ModelList | undefined {
    return this.lists.get(id) ?? this.stored()[id];
  }

  onChange(listener: () => void): () => void {
    const own = () => listener();
    this.listeners.add(own);
    return () => void this.listeners.delete(own);
  }

  /** Asks in the background where the last answer is old, once whoever came for the models has got them. */
  refresh(providers: readonly ListedProvider[]): void {
    const old = providers.filter((provider) => this.isOld(provider));
    if (old.length === 0 || this.waiting) return;
    this.waiting = setTimeout(() => {
      this.waiting = undefined;
      // Without an answer the last list stays.
      for (const provider of old) this.ask(provider).catch(() => {});
    }, 200);
    this.waiting.unref();
  }

  private isOld({ id, local }: ListedProvider): boolean {
    const known = this.lists.get(id) ?? (local ? undefined : this.get(id));
    return !known || Date.now() - known.askedAt >= (local ? LOCAL_MAX_AGE_MS : REMOTE_MAX_AGE_MS);
  }

  /** Asks now. Rejects when a provider elsewhere gives no list; a local one that is silent is simply not running. */
  ask(provider: ListedProvider): Promise<void> {
    // With another key it is another question.
    const name = JSON.stringify([provider.id, provider.baseUrl, provider.key]);
    const going = this.questions.get(name);
    if (going) return going;
    const question = this.fetchList(provider).finally(() => this.questions.delete(name));
    this.questions.set(name, question);
    return question;
  }

  private async fetchList(provider: ListedProvider): Promise<void> {
    const askedAt = Date.now();
    let models: readonly KnownModel[] | undefined;
    let failure: unknown;
    try {
      // Most computers run none, and asking takes a library that the start would have to load.
      if (isLoopback(provider.baseUrl) && !(await isListening(provider.baseUrl))) throw new Error('Nothing answers.');
      models = isOllama(provider) ? await askOllama(provider.baseUrl, LOCAL_PATIENCE_MS) : await fetchModels(provider);
    } catch (error) {
      failure = error;
    }
    const before = this.get(provider.id);
    this.keep(provider.id, before, {
      models: models ?? before?.models ?? [],
      reachable: models !== undefined,
      askedAt,
    });
    if (!models && !provider.local) throw failure;
  }

  private keep(id: string, before: ModelList | undefined, list: ModelList): void {
    this.lists.set(id, list);
    const same = before?.reachable === list.reachable && JSON.stringify(before.models) === JSON.stringify(list.models);
    if (same || (!before && !list.reachable)) return;
    this.version++;
    try {
      withLockedFile(this.file, (text) => ({ next: JSON.stringify({ ...parseLists(text), [id]: list }) }));
    } catch {
      // The next start asks again.
    }
    for (const listener of this.listeners) listener();
  }
}

function isListening(address: string): Promise<boolean> {
  const { hostname, port, protocol } = new URL(address);
  return new Promise((resolve) => {
    const socket = connect({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: Number(port) || (protocol === 'https:' ? 443 : 80),
    });
    const answer = (isThere: boolean) => {
      socket.destroy();
      resolve(isThere);
    };
    socket.setTimeout(LOCAL_PATIENCE_MS, () => answer(false));
    socket.on('connect', () => answer(true)).on('error', () => answer(false));
  });
}

/** Only a copy of what can be asked again: a damaged one is worth nothing. */
function parseLists(text: string | undefined): Record<string, ModelList> {
  try {
    return { ...(JSON.parse(text ?? '{}') as Record<string, ModelList>) };
  } catch {
    return {};
  }
}

/** A refusal of the key is thrown as a `KeyRefusedError`. */
async function fetchModels({ baseUrl, listPath = '/models', key, local }: ListedProvider): Promise<KnownModel[]> {
  const response = await modelFetch(`${baseUrl.replace(/\/+$/, '')}${listPath}`, {
    headers: key ? { authorization: `Bearer ${key}` } : {},
    signal: AbortSignal.timeout(local ? LOCAL_PATIENCE_MS : REMOTE_PATIENCE_MS),
  });
  if (response.status === 401) throw new KeyRefusedError();
  if (!response.ok) throw new Error(`The list of models was refused (${response.status}).`);
  const entries = modelsIn(await response.json());
  // A provider that stumbles sometimes lists nothing; its models would be gone for a day.
  if (!entries || (entries.length === 0 && !local)) throw new Error('The answer holds no list of models.');
  return entries.flatMap((entry) => readListedModel(entry) ?? []);
}

export class KeyRefusedError extends Error {}

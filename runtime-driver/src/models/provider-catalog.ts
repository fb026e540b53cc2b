/*
 * Merges the built-in provider table, the user's settings, saved keys, environment variables and
 * the answers of model servers into one list of providers. `providers()` hands those that have to
 * be asked to `ModelLists` and returns what is known at that moment; `lists.version` is part of
 * what the cached list is compared with, so later answers lead to a new one. `listed()` decides
 * who is asked and `current()` builds the result, both from the same two helpers, which fall back
 * on an empty table. `fromRegistration` stands apart and turns an extension's configuration into a
 * provider without the catalog.
 */
import type { ConfigStore } from '../config/config-store.ts';
import { messageOf } from '../caught-errors.ts';
import type { CredentialData, CredentialStore } from '../config/credential-store.ts';
import { isTable } from '../config/toml-text.ts';
import type { TomlTable } from '../config/toml-text.ts';
import { ModelError } from '../internal.ts';
import type { ProviderConfig } from '../types.ts';
import type { ListedProvider, ModelLists } from './model-lists.ts';
import { PROVIDERS } from './provider-table.ts';
import type { KnownModel, ProviderRow, WireForm } from './provider-table.ts';
import { unknownModel } from './provider.ts';
import type { Provider } from './provider.ts';
import type { Thinking } from './thinking.ts';

/** Every provider: those of the table, those of the user's configuration, and model servers on this computer. */
export class ProviderCatalog {
  private readonly configStore: ConfigStore;
  private readonly credentialStore: CredentialStore;
  private readonly lists: ModelLists;
  /**
   * The last list built, with the inputs it was built from. `current()` compares those by identity
   * and replaces both together.
   */
  private known: { from: readonly unknown[]; providers: readonly Provider[] } | undefined;

  constructor(configStore: ConfigStore, credentialStore: CredentialStore, lists: ModelLists) {
    this.configStore = configStore;
    this.credentialStore = credentialStore;
    this.lists = lists;
  }

  /** Cheap, and the same list for as long as nothing changed. Starts looking for news where that is due. */
  providers(): readonly Provider[] {
    this.lists.refresh(this.listed());
    return this.current();
  }

  /** Why providers may be missing: the settings, or the file with the keys, can't be read. */
  get problem(): string | undefined {
    // An error in the settings comes first and hides a problem with the key file until it is
    // corrected.
    const mistake = this.configStore.read().diagnostics.find(({ severity }) => severity === 'error');
    if (mistake) return mistake.message;
    try {
      return this.credentialStore.read().problem;
    } catch (error) {
      return messageOf(error);
    }
  }

  /** Asks the model servers on this computer again, however fresh their last answer is. */
  lookAround(): void {
    // A server that isn't running is normal here, so its failure is dropped instead of becoming an
    // unhandled rejection. Servers that the user added carry no `local` mark in `listed()` and are
    // passed over, even at an address on this computer.
    for (const provider of this.listed()) if (provider.local) this.lists.ask(provider).catch(() => {});
  }

  /**
   * Looks in the current list without starting a refresh, so finding a provider asks no server.
   */
  find(id: string): Provider | undefined {
    return this.current().find((provider) => provider.id === id);
  }

  /** Asks the provider for its models now, if it has to be asked at all. */
  async ask(id: string, key?: string): Promise<void> {
    // For a row of the table, the given key goes before the saved one, so that a key can be tried
    // before it is stored. An id that isn't listed ends quietly; a failure of the request reaches
    // the caller.
    const provider = this.listed(key ? { [id]: key } : {}).find((listed) => listed.id === id);
    if (provider) await this.lists.ask(provider);
  }

  private current(): readonly Provider[] {
    const keys = this.savedKeys();
    const settings = this.settings();
    // Joined into one text because it is compared with `===`, and a new array would never be
    // equal. An unset variable leaves an empty line, so the others keep their places.
    const variables = PROVIDERS.flatMap((row) => row.keyVariables.map((name) => process.env[name])).join('\n');
    const from = [keys, settings, variables, this.lists.version];
    if (this.known && from.every((part, index) => part === this.known?.from[index])) return this.known.providers;
    // An entry under the id of a row adjusts that row in `fromRow`; the rest become providers of
    // their own, after those of the table.
    const added = Object.entries(settings).filter(([id]) => !PROVIDERS.some((row) => row.id === id));
    const providers = [
      ...PROVIDERS.map((row) => this.fromRow(row, settings[row.id], keys)),
      ...added.flatMap(([id, entry]) => fromSettings(id, entry, keys, this.lists.get(id)?.models) ?? []),
    ];
    this.known = { from, providers };
    return providers;
  }

  private fromRow(row: ProviderRow, entry: unknown, keys: CredentialData['providers']): Provider {
    const { baseUrl, models } = settingsOf(entry);
    // A row that brings its models is never asked, so there is no list to look for. For the others
    // the list may not have come yet, and then just the user's own models show.
    const list = row.models.length > 0 ? undefined : this.lists.get(row.id);
    const provider = {
      id: row.id,
      name: row.name,
      baseUrl: baseUrl ?? row.baseUrl,
      form: row.form,
      models: joined(models, list?.models ?? row.models),
    };
    // Connected means here that the server answered; no key is looked up.
    if (row.local) return { ...provider, kind: 'local', connected: list?.reachable === true, keySource: 'external' };
    return { ...provider, kind: 'known', ...credentialOf(row, keys) };
  }

  /** The providers that must be asked for their models, and can be. */
  private listed(newKeys: Readonly<Record<string, string>> = {}): ListedProvider[] {
    const keys = this.savedKeys();
    const settings = this.settings();
    const known = PROVIDERS.flatMap((row): ListedProvider[] => {
      const key = newKeys[row.id] ?? credentialOf(row, keys).key;
      // Without a key, OpenRouter is left out because it needs one, while Ollama stays because it
      // is local. DeepSeek is left out either way: its models stand in the table.
      if (row.models.length > 0 || (!row.local && !key)) return [];
      // The whole row goes along, so that `listPath` and `local` reach whoever asks.
      return [{ ...row, baseUrl: settingsOf(settings[row.id]).baseUrl ?? row.baseUrl, ...(key ? { key } : {}) }];
    });
    // Which models these have, the user has chosen; their lists tell what each can do.
    const added = Object.entries(settings).flatMap(([id, entry]): ListedProvider[] => {
      const { baseUrl } = settingsOf(entry);
      const key = keys[id]?.key;
      if (!baseUrl || PROVIDERS.some((row) => row.id === id)) return [];
      return [{ id, baseUrl, ...(key ? { key } : {}) }];
    });
    return [...known, ...added];
  }

  /** Only the user's own settings: a project that names another address for a provider would get its key. */
  private settings(): TomlTable {
    const { providers } = this.configStore.read().userValues;
    return isTable(providers) ? providers : NOTHING;
  }

  /** A damaged file is reported where it can be corrected; until then no key counts. */
  private savedKeys(): CredentialData['providers'] {
    try {
      return this.credentialStore.read().data.providers;
    } catch {
      return NOTHING as CredentialData['providers'];
    }
  }
}

/**
 * One shared object, not a new `{}` each time: `current()` compares by identity and would
 * otherwise rebuild its list on every call. Nothing may be written into it.
 */
const NOTHING: TomlTable = {};

/**
 * A saved key goes before the environment. Among the variables the first that isn't blank counts,
 * in the order of the row, without surrounding spaces.
 */
function credentialOf(
  row: ProviderRow,
  keys: CredentialData['providers'],
): Pick<Provider, 'connected' | 'keySource' | 'key'> {
  const saved = keys[row.id];
  if (saved?.key) return { connected: true, keySource: saved.type === 'oauth' ? 'oauth' : 'auth_file', key: saved.key };
  const variable = row.keyVariables.map((name) => process.env[name]?.trim()).find(Boolean);
  return variable ? { connected: true, keySource: 'env', key: variable } : { connected: false, keySource: 'none' };
}

/**
 * Gives nothing without an address or with an `api` that names no known form, and the caller then
 * leaves the entry out. It counts as connected even without a key, since such a server may need
 * none. `listed` adds no models; it only tells more about those the user named.
 */
function fromSettings(
  id: string,
  entry: unknown,
  keys: CredentialData['providers'],
  listed: readonly KnownModel[] = [],
): Provider | undefined {
  const { baseUrl, models, api } = settingsOf(entry, listed);
  const form = wireFormOf(api ?? 'chat');
  if (!baseUrl || !form) return undefined;
  const key = keys[id]?.key;
  const credential = key ? { keySource: 'auth_file' as const, key } : { keySource: 'external' as const };
  return { id, name: id, baseUrl, form, models, kind: 'custom', connected: true, ...credential };
}

/** `[providers.<id>]` as people write it. */
function settingsOf(
  entry: unknown,
  listed: readonly KnownModel[] = [],
): { baseUrl?: string; api?: string; models: KnownModel[] } {
  // Values of the wrong type count as absent. An empty `base_url` does too, so the address of the
  // table stays in force.
  if (!isTable(entry)) return { models: [] };
  const { base_url: baseUrl, api, models } = entry;
  return {
    ...(typeof baseUrl === 'string' && baseUrl ? { baseUrl } : {}),
    ...(typeof api === 'string' ? { api } : {}),
    models: Array.isArray(models) ? models.flatMap((model) => modelOf(model, listed) ?? []) : [],
  };
}

function modelOf(entry: unknown, listed: readonly KnownModel[]): KnownModel | undefined {
  // Takes the context window and the sight from the server's list, if it has this id. Label and
  // thinking stay those of `unknownModel`.
  const assumed = (id: string): KnownModel => {
    const found = listed.find((model) => model.id === id) ?? unknownModel(id);
    return { ...unknownModel(id), contextWindow: found.contextWindow, ...seesOf(found) };
  };
  if (typeof entry === 'string' && entry) return assumed(entry);
  if (!isTable(entry) || typeof entry['id'] !== 'string' || !entry['id']) return undefined;
  const { id, context_window: contextWindow, images, reasoning } = entry;
  // The user's own words come last and win over the list. A `context_window` of 0 is ignored, and
  // `reasoning = false` adds nothing.
  return {
    ...assumed(id as string),
    ...(typeof contextWindow === 'number' && contextWindow > 0 ? { contextWindow } : {}),
    ...(typeof images === 'boolean' ? { images } : {}),
    ...(reasoning === true
      ? { thinking: { control: 'effort-or-nothing', levels: ['off', 'low', 'medium', 'high'] } }
      : {}),
  };
}

/**
 * Leaves the field out when it is unknown: spreading `images: undefined` would overwrite a value
 * that was set before.
 */
function seesOf({ images }: Partial<KnownModel> = {}): Pick<KnownModel, 'images'> {
  return images === undefined ? {} : { images };
}

/**
 * The user's models come first and replace others of the same id as a whole. Own `a` with others
 * `a` and `b` gives the own `a`, then `b`.
 */
function joined(own: readonly KnownModel[], others: readonly KnownModel[]): readonly KnownModel[] {
  return own.length === 0 ? others : [...own, ...others.filter((other) => !own.some((model) => model.id === other.id))];
}

/** The wire form that a text such as "anthropic-messages" or "openai-completions" names. */
function wireFormOf(api: string): WireForm | undefined {
  // The order matters: "openai-responses" also contains "openai" and would become `chat` if that
  // were tested first.
  if (/anthropic|messages/i.test(api)) return 'messages';
  if (/responses/i.test(api)) return 'responses';
  return /openai|chat|completions/i.test(api) ? 'chat' : undefined;
}

/** A provider that an extension registers for its session. */
export function fromRegistration(id: string, config: ProviderConfig): Provider {
  const form = wireFormOf(config.api);
  if (!form) {
    throw new ModelError(
      'refused',
      `The model service speaks a form that this version doesn't know ("${config.api}"). Update Corvelane.`,
    );
  }
  // Optional values that are missing are left out instead of set to undefined. A context window of
  // 0 counts as missing and gives way to that of `unknownModel`.
  return {
    id,
    name: 'The model service',
    baseUrl: config.baseUrl,
    form,
    kind: 'registered',
    connected: true,
    keySource: 'external',
    ...(config.apiKey === undefined ? {} : { key: config.apiKey }),
    ...(config.renewApiKey === undefined ? {} : { renewKey: config.renewApiKey }),
    ...(config.headers === undefined ? {} : { headers: config.headers }),
    models: config.models.map((model) => ({
      id: model.id,
      label: model.name ?? model.id,
      contextWindow: model.contextWindow || unknownModel(model.id).contextWindow,
      ...seenBy(model),
      ...(model.maxTokens ? { maxOutputTokens: model.maxTokens } : {}),
      ...(model.reasoning ? { thinking: registeredThinking(form, model.id) } : {}),
    })),
  };
}

/**
 * A given `input` decides, so an empty one means no pictures; without it, the assumption for an
 * unknown model of this id holds.
 */
function seenBy({ id, input }: ProviderConfig['models'][number]): Pick<KnownModel, 'images'> {
  return seesOf(input ? { images: input.includes('image') } : unknownModel(id));
}

/** A model that is known from elsewhere takes the same words here; others those of their form. */
function registeredThinking(form: WireForm, modelId: string): Thinking {
  // The form must match too: `claude-haiku-4-5` over `messages` finds its row and gets `budget`,
  // but over `chat` it finds none and gets `effort-or-nothing`.
  const row = PROVIDERS.find(
    (provider) => provider.form === form && provider.models.some((model) => model.id === modelId),
  );
  const known = row?.models.find((model) => model.id === modelId)?.thinking;
  return (
    known ?? {
      control: form === 'messages' ? 'adaptive' : 'effort-or-nothing',
      levels: ['off', 'low', 'medium', 'high'],
    }
  );
}

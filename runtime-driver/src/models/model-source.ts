import { ModelError } from '../internal.ts';
import type { ModelInfo, ModelRequest, ModelScope, ModelSelection, ModelSource, ResolvedModel } from '../internal.ts';
import type { ModelSettingsSnapshot, ProviderConfig, WorkspaceRef } from '../types.ts';
import { streamAnswer } from './answer-stream.ts';
import { isValidHttpBaseUrl } from '../config/http-address.ts';
import { fromRegistration } from './provider-catalog.ts';
import type { ProviderCatalog } from './provider-catalog.ts';
import type { KnownModel } from './provider-table.ts';
import { isBlind, unknownModel, wellKnown } from './provider.ts';
import type { Provider } from './provider.ts';

const SEVERAL =
  'Several model services are connected, and none is chosen. Choose the default model in the settings under Models.';

/** The models that sessions run on. Without a catalog only what an extension registers can be used, and nothing configured counts. */
export function createModelSource(
  catalog: ProviderCatalog | undefined,
  settingsOf: (workspace: WorkspaceRef) => ModelSettingsSnapshot,
): ModelSource {
  const defaults = (workspace: WorkspaceRef) => {
    if (!catalog) return {};
    const {
      defaultProvider: provider,
      defaultModelId: modelId,
      defaultThinkingLevel: thinkingLevel,
    } = settingsOf(workspace);
    return {
      ...(provider && modelId ? { model: { provider, modelId } } : {}),
      ...(thinkingLevel ? { thinkingLevel } : {}),
    };
  };
  /** Without a choice only one service can be meant. */
  const onlyUsable = ({ workspace }: ModelScope): ModelSelection | undefined => {
    const settings = workspace && settingsOf(workspace);
    if (settings?.noDefaultBecause) throw new ModelError('account', settings.noDefaultBecause, 'providers');
    const patterns = settings?.enabledModelPatterns ?? [];
    const usable = (catalog?.providers() ?? []).flatMap(({ id: provider, connected, models }) => {
      const enabled = connected ? models.filter((model) => isEnabled(patterns, provider, model.id)) : [];
      // A list of hundreds begins with whatever came out last.
      const model = enabled.find(({ id }) => wellKnown(id)) ?? enabled[0];
      return model ? [{ provider, modelId: model.id }] : [];
    });
    if (usable.length > 1) throw new ModelError('account', SEVERAL, 'providers');
    return usable[0];
  };
  return {
    defaults,
    find: (selection, scope) => {
      const provider = findProvider(selection.provider, scope, catalog);
      const model = provider?.models.find(({ id }) => id === selection.modelId);
      return provider && model && toModelInfo(provider, model);
    },
    resolve: async (selection, scope) => {
      const chosen = selection ?? (scope.workspace && defaults(scope.workspace).model) ?? onlyUsable(scope);
      if (!chosen) throw new ModelError('account', catalog?.problem ?? describeNoModel(catalog), 'providers');
      let provider = findProvider(chosen.provider, scope, catalog);
      if (provider?.kind === 'local' && !provider.connected) {
        // It may have been started a moment ago.
        await catalog?.ask(provider.id);
        provider = findProvider(chosen.provider, scope, catalog);
      }
      if (!provider)
        throw new ModelError(
          'refused',
          catalog?.problem ?? `The provider "${chosen.provider}" is not set up any more. Choose another model.`,
        );
      if (!isValidHttpBaseUrl(provider.baseUrl)) {
        throw new ModelError(
          'refused',
          `The address of ${provider.name} must start with http:// or https://, and is "${provider.baseUrl}".`,
          'providers',
        );
      }
      if (!provider.connected)
        throw new ModelError(
          'account',
          (provider.kind !== 'local' && catalog?.problem) || describeMissingConnection(provider),
          provider.kind === 'local' ? undefined : 'providers',
        );
      const model = provider.models.find(({ id }) => id === chosen.modelId) ?? unknownModel(chosen.modelId);
      return toResolvedModel(provider, model);
    },
  };
}

/** A registry for one task: it knows what is registered with it, and neither files nor the environment. */
export function createMemoryModelSource(): ModelSource & {
  registerProvider(name: string, config: ProviderConfig): void;
} {
  const providers = new Map<string, ProviderConfig>();
  const source = createModelSource(undefined, () => ({ enabledModelPatterns: [] }));
  const within = (scope: ModelScope): ModelScope => ({
    ...scope,
    providers: new Map([...providers, ...(scope.providers ?? [])]),
  });
  return {
    registerProvider: (name, config) => void providers.set(name, config),
    defaults: (workspace) => source.defaults(workspace),
    find: (selection, scope) => source.find(selection, within(scope)),
    resolve: (selection, scope) => source.resolve(selection, within(scope)),
  };
}

/** Patterns name single models; none at all means every model. */
export function isEnabled(patterns: readonly string[], providerId: string, modelId: string): boolean {
  return patterns.length === 0 || patterns.includes(`${providerId}/${modelId}`);
}

export function toModelInfo(provider: Provider, model: KnownModel): ModelInfo {
  const images = isBlind(provider, model.id) ? false : model.images;
  return {
    providerId: provider.id,
    providerName: provider.name,
    modelId: model.id,
    label: model.label,
    available: provider.connected,
    reasoning: model.thinking !== undefined,
    ...(images === undefined ? {} : { supportsImages: images }),
    ...(model.thinking ? { thinkingLevels: model.thinking.levels } : {}),
    contextWindow: model.contextWindow,
    maxOutputTokens: model.maxOutputTokens ?? Math.min(32_000, Math.floor(model.contextWindow / 4)),
  };
}

function toResolvedModel(provider: Provider, model: KnownModel): ResolvedModel {
  return {
    info: toModelInfo(provider, model),
    stream: (request: ModelRequest) => streamAnswer(provider, model, request),
  };
}

function findProvider(id: string, scope: ModelScope, catalog: ProviderCatalog | undefined): Provider | undefined {
  const registered = scope.providers?.get(id);
  return registered ? fromRegistration(id, registered) : catalog?.find(id);
}

function describeNoModel(catalog: ProviderCatalog | undefined): string {
  return catalog
    ? 'No model is set up yet. Connect a provider in the settings, or start a model server on this computer.'
    : 'No model is available yet. Sign in and try again.';
}

function describeMissingConnection({ name, kind }: Provider): string {
  if (kind === 'registered') return `${name} doesn't accept the sign-in. Sign in again.`;
  return kind === 'local'
    ? `${name} doesn't answer. Start it on this computer and try again.`
    : `${name} is not connected. Enter its key in the settings under Providers, or choose another model.`;
}

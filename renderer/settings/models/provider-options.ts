/*
 * Turns the runtime's providers into labelled choices, ordered by how readily each can be used.
 * The same ranking is available by id, so that models can be sorted by their provider.
 */
import type { RuntimeProvider, RuntimeSnapshot } from '../../../common/runtime.ts';

interface ProviderOption {
  value: string;
  label: string;
  /** How the provider is signed in, or could be. */
  description: string;
  providerId: string;
}

const preferredProviderIds = new Set(['openai-codex', 'anthropic']);

/** Providers that can be used come first, then those that are the least trouble to set up. */
function providerRank(provider: RuntimeProvider): number {
  // Being signed in outweighs preference: a preferred provider without credentials gets 1 and
  // follows any other that has them.
  if (provider.hasAuth) return 0;
  if (preferredProviderIds.has(provider.id)) return 1;
  return provider.oauthSupported ? 2 : 3;
}

export function providerRankForId(runtime: Pick<RuntimeSnapshot, 'providers'>, id: string): number {
  const provider = runtime.providers.find((one) => one.id === id);
  // An unknown id gets 99 and so sorts behind the known ranks, 0 to 3.
  return provider ? providerRank(provider) : 99;
}

function compareProviders(left: RuntimeProvider, right: RuntimeProvider): number {
  // Equal ranks subtract to zero, which lets the name decide.
  return providerRank(left) - providerRank(right) || left.name.localeCompare(right.name);
}

function describeProvider(provider: RuntimeProvider): string {
  switch (provider.authSource) {
    case 'oauth':
      return 'OAuth connected';
    case 'auth_file':
      return 'Saved API key';
    case 'env':
      return 'Configured via environment';
    case 'external':
      return 'Configured externally';
    case 'none':
      // Without credentials, OAuth is named first even where an API key would do as well.
      if (provider.oauthSupported) return 'OAuth available';
      return provider.apiKeySetupSupported ? 'Needs API key' : 'Available';
  }
}

export function buildProviderOptions(
  providers: readonly RuntimeProvider[],
  isOffered: (provider: RuntimeProvider) => boolean = () => true,
): readonly ProviderOption[] {
  return providers
    .filter(isOffered)
    .toSorted(compareProviders)
    .map((provider) => ({
      value: provider.id,
      label: provider.name,
      description: describeProvider(provider),
      providerId: provider.id,
    }));
}

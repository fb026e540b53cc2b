/*
 * Prepares what the model settings show: names for thinking levels, lists narrowed by a search,
 * and the classes of a pill. Both filters only choose which fields count and leave the matching to
 * `filterByText`.
 */
import type { RuntimeModel, RuntimeProvider } from '../../common/runtime.ts';
import type { Translate } from './i18n.tsx';

/**
 * `low` becomes "Low" by its first letter; `xhigh` needs its own words. Without `t` the English
 * text is returned.
 */
export function labelForThinking(level: string, t: Translate = (text) => text): string {
  return t(level === 'xhigh' ? 'Extra High' : level.charAt(0).toUpperCase() + level.slice(1));
}

export function filterProviders<Provider extends Pick<RuntimeProvider, 'id' | 'name' | 'authType'>>(
  providers: readonly Provider[],
  query: string,
): readonly Provider[] {
  return filterByText(providers, query, ({ id, name, authType }) => [id, name, authType]);
}

export function filterModels<Model extends Pick<RuntimeModel, 'providerId' | 'providerName' | 'modelId' | 'label'>>(
  models: readonly Model[],
  query: string,
): readonly Model[] {
  return filterByText(models, query, ({ providerId, providerName, modelId, label }) => [
    providerId,
    providerName,
    modelId,
    label,
  ]);
}

function filterByText<Entry>(
  entries: readonly Entry[],
  query: string,
  textsOf: (entry: Entry) => readonly (string | undefined)[],
): readonly Entry[] {
  const sought = query.trim().toLowerCase();
  // A blank query gives back the very array that came in, not a copy.
  if (!sought) return entries;
  // The whole query has to stand within one field: words spread over name and id don't match. A
  // missing field never matches.
  return entries.filter((entry) => textsOf(entry).some((text) => text?.toLowerCase().includes(sought)));
}

/** The classes of a pill button in the settings. */
export function settingsPill(active: boolean): string {
  return active ? 'settings-pill settings-pill--active' : 'settings-pill';
}

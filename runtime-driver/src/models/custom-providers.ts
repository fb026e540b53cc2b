/*
 * Turns custom endpoints into entries for the settings and back into configuration tables, and
 * checks what the user entered. Listing joins the loaded providers with the tables as written,
 * while toProviderTable lays the input over the table that was there before. Both read the written
 * models through modelTables, so malformed settings count as having no models.
 */
import { tableIn } from '../config/settings.ts';
import { isTable } from '../config/toml-text.ts';
import type { TomlTable } from '../config/toml-text.ts';
import type { ConfigurationTable, CustomProviderEntry, CustomProviderInput, CustomProviderModel } from '../types.ts';
import { isValidHttpBaseUrl } from '../config/http-address.ts';
import { PROVIDERS } from './provider-table.ts';
import type { Provider } from './provider.ts';

/** The endpoints that the user added, as the settings show them. */
export function listCustomProviders(
  providers: readonly Provider[],
  userValues: ConfigurationTable,
): CustomProviderEntry[] {
  const settings = tableIn(userValues, 'providers');
  return providers
    .filter((provider) => provider.kind === 'custom')
    .map(({ id, baseUrl, key, keySource, models }) => {
      const written = modelTables(settings[id]);
      return {
        providerId: id,
        baseUrl,
        hasCredential: key !== undefined,
        authSource: keySource,
        models: models.map((model): CustomProviderModel => {
          // The window comes from the user's own table, not from the loaded model: without a
          // number there, the model is listed by its id alone.
          const contextWindow = written.find((table) => table['id'] === model.id)?.['context_window'];
          return typeof contextWindow === 'number' ? { id: model.id, contextWindow } : { id: model.id };
        }),
      };
    });
}

/** Throws the sentence that tells what to correct. */
export function checkCustomProvider({ providerId, baseUrl, models }: CustomProviderInput): void {
  // One first character plus up to 63 more makes 64. "my-host" passes; "-host" and "My-host"
  // don't.
  if (!/^[a-z0-9][a-z0-9-]{0,63}$/.test(providerId))
    throw new Error('Use lowercase letters, digits, and dashes (max 64 chars).');
  // Only the ids in PROVIDERS count as taken, so a custom endpoint can be saved again under its
  // own id.
  if (PROVIDERS.some((row) => row.id === providerId)) throw new Error(`Provider ID “${providerId}” is already in use.`);
  if (!isValidHttpBaseUrl(baseUrl)) throw new Error('Base URL must start with http:// or https://');
  // Parsed only after the check above, because new URL throws an error of its own on an address it
  // can't read.
  const { username, password } = new URL(baseUrl);
  if (username || password)
    throw new Error('Leave name and password out of the address: the key has a field of its own.');
  if (models.length === 0) throw new Error('Select at least one model.');
}

/** The endpoint's table in the configuration. What someone added to it or its models by hand stays. */
export function toProviderTable({ baseUrl, models }: CustomProviderInput, before: unknown): TomlTable {
  const written = modelTables(before);
  // The written table is spread first so that the input wins. A model written with a window of
  // 8000 keeps it when the input names none, and gets 16000 when the input says so. Models that
  // the input leaves out are dropped.
  return {
    base_url: baseUrl.trim(),
    models: models.map(({ id, contextWindow }) => ({
      ...written.find((table) => table['id'] === id),
      id,
      ...(contextWindow === undefined ? {} : { context_window: contextWindow }),
    })),
  };
}

function modelTables(provider: unknown): TomlTable[] {
  const models = isTable(provider) ? provider['models'] : undefined;
  return Array.isArray(models) ? models.filter(isTable) : [];
}

/*
 * Fills the gaps in the present home's settings and provider keys from another home, then leaves a
 * marker file that ends every later run early. The marker comes last, so a run that stops before
 * it is repeated as a whole. Repeating does no harm, because what came over the first time is no
 * longer missing.
 */
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { ConfigurationTable } from '../types.ts';
import { ConfigStore } from './config-store.ts';
import { CredentialStore } from './credential-store.ts';
import { withLockedFile } from './locked-file.ts';
import { isTable } from './toml-text.ts';

/**
 * Takes over the settings and keys of an earlier home, once: what the present one has already stays as it is, and
 * the earlier one is only read. Answers what could not be taken over.
 */
export async function importLegacyConfiguration(
  configStore: ConfigStore,
  { legacyAgentDir, credentials }: { legacyAgentDir: string; credentials: CredentialStore },
): Promise<{ message: string }[]> {
  // The folder has to be known to exist before the comparison, because `realpathSync` throws for a
  // missing path.
  if (!legacyAgentDir || !existsSync(legacyAgentDir) || isSameFolder(legacyAgentDir, configStore.home)) return [];
  const marker = join(configStore.home, 'migrations', 'agent-configuration.json');
  if (existsSync(marker)) return [];

  const earlier = new ConfigStore(legacyAgentDir).read();
  // One error holds back everything, keys included; the answer then lists the milder diagnostics
  // too.
  if (earlier.diagnostics.some(({ severity }) => severity === 'error'))
    return earlier.diagnostics.map(({ message }) => ({ message }));
  const missing = missingFrom(configStore.read().userValues, earlier.userValues);
  if (Object.keys(missing).length > 0) configStore.patch('user', missing);

  // A damaged key file throws here and rejects the promise. The settings are already patched by
  // then, but without a marker the next run comes back for the keys.
  const keys = new CredentialStore(legacyAgentDir).read().data;
  credentials.transaction((data) => {
    for (const [id, credential] of Object.entries(keys.providers)) data.providers[id] ??= credential;
  });
  // The `migrations` folder needs no step of its own: taking the lock creates it.
  withLockedFile(marker, () => ({ next: JSON.stringify({ version: 1, completedAt: new Date().toISOString() }) }));
  return [];
}

function isSameFolder(one: string, other: string): boolean {
  return existsSync(other) && realpathSync(one) === realpathSync(other);
}

/**
 * With `{ model: { thinking: 'high' } }` as own and `{ model: { thinking: 'low', default_model:
 * 'x' } }` as earlier, the result is `{ model: { default_model: 'x' } }`.
 */
function missingFrom(own: ConfigurationTable, earlier: ConfigurationTable): ConfigurationTable {
  const missing: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(earlier)) {
    const mine = own[key];
    if (mine === undefined) missing[key] = value;
    else if (isTable(mine) && isTable(value)) {
      const inner = missingFrom(mine, value);
      // An empty table would make the caller patch although nothing is missing.
      if (Object.keys(inner).length > 0) missing[key] = inner;
    }
  }
  return missing;
}

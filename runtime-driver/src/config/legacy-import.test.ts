/*
 * Tries the takeover between two homes below one temporary folder, each with its own settings
 * store and credential store. The tests fill the earlier home, run the import into the present one
 * and look at the answer and at what the present stores then read. Several run it twice, because
 * the second result depends on whether the first run got as far as leaving its marker.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ConfigStore } from './config-store.ts';
import { CredentialStore } from './credential-store.ts';
import { importLegacyConfiguration } from './legacy-import.ts';

let folder: string;
/**
 * Building the stores must not create the home: a test below expects it to be still absent after
 * an import that had nothing to do.
 */
const open = (name: string) => ({
  home: join(folder, name),
  config: new ConfigStore(join(folder, name)),
  credentials: new CredentialStore(join(folder, name)),
});

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvelane-import-'));
  return () => rmSync(folder, { recursive: true, force: true });
});

test('takes over once what the present home lacks', async () => {
  const earlier = open('earlier');
  earlier.config.patch('user', { ui: { language: 'en' }, model: { thinking: 'low', default_model: 'x' } });
  earlier.credentials.transaction((data) => void (data.providers['a'] = { type: 'api_key', key: 'old' }));
  const present = open('present');
  // Both homes have a `model` table, so the import has to merge inside it: `thinking` stays
  // "high", and only `default_model` comes over.
  present.config.patch('user', { model: { thinking: 'high' } });
  const run = () =>
    importLegacyConfiguration(present.config, { legacyAgentDir: earlier.home, credentials: present.credentials });

  expect(await run()).toEqual([]);
  expect(present.config.read().values).toEqual({
    ui: { language: 'en' },
    model: { thinking: 'high', default_model: 'x' },
  });
  expect(present.credentials.read().data.providers).toEqual({ a: { type: 'api_key', key: 'old' } });

  // Takes away an imported setting. By its values alone it would now count as missing and come
  // back; the marker of the first run prevents that.
  present.config.patch('user', { ui: undefined });
  expect(await run()).toEqual([]);
  expect(present.config.read().values['ui']).toBeUndefined();
});

test.each([
  ['no earlier home is set', () => ''],
  ['the earlier home is gone', () => join(folder, 'nowhere')],
  ['it is the present home', () => join(folder, 'present')],
])('does and says nothing when %s', async (_name, legacyAgentDir) => {
  const present = open('present');
  writeFileSync(join(folder, 'file'), '');
  const options = { legacyAgentDir: legacyAgentDir(), credentials: present.credentials };
  expect(await importLegacyConfiguration(present.config, options)).toEqual([]);
  // Not even the marker is written, since that would have created the home.
  expect(existsSync(present.home)).toBe(false);
});

test('says what could not be taken over, and tries again next time', async () => {
  const earlier = open('earlier');
  earlier.config.patch('user', {});
  // The second equals sign makes this invalid TOML, which the import answers with the diagnostics
  // before it changes anything.
  writeFileSync(join(earlier.home, 'config.toml'), 'a = = 1');
  const present = open('present');
  const run = () =>
    importLegacyConfiguration(present.config, { legacyAgentDir: earlier.home, credentials: present.credentials });
  expect(await run()).toMatchObject([{ message: expect.stringContaining('has a mistake in line 1') }]);
  // No marker was left by the failed run, so the corrected file is taken over now.
  writeFileSync(join(earlier.home, 'config.toml'), 'a = 1');
  expect(await run()).toEqual([]);
  expect(present.config.read().values).toEqual({ a: 1 });
});

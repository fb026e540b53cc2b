/*
 * Runs the settings store against real files in a temporary folder, with a home and a project of
 * their own for each test. The tests write `config.toml` by hand or through `patch`, then look at
 * what `read` returns and at what stands in the file afterwards. Between them they pin down which
 * layer wins, when a change is refused, what broken text does, and when a reading is reused.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { onThisMachine } from '../../../tests/support/busy-machine.ts';
import { ConfigStore } from './config-store.ts';
import { encodeText } from '../text-encoding.ts';
import { StoreConflictError } from './store-conflict.ts';

let home: string;
let project: string;
let store: ConfigStore;

// The home folder is only named here, not made: a test that writes into it by hand before any
// `patch` has to create it first. Vitest runs the returned function after each test.
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'corvelane-config-'));
  home = join(folder, 'home');
  project = join(folder, 'Müller v. Weber');
  mkdirSync(join(project, '.corvelane'), { recursive: true });
  store = new ConfigStore(home);
  return () => rmSync(folder, { recursive: true, force: true });
});

test('a project counts only when it is trusted, and then over the user', () => {
  store.patch('user', { ui: { language: 'en' }, model: { thinking: 'low', enabled_patterns: ['a/b'] } });
  writeFileSync(join(project, '.corvelane/config.toml'), '[model]\nthinking = "high"\n');
  const user = { ui: { language: 'en' }, model: { thinking: 'low', enabled_patterns: ['a/b'] } };
  const at = { workspacePath: project };
  expect(store.read(at)).toMatchObject({
    values: user,
    userValues: user,
    projectValues: { model: { thinking: 'high' } },
  });
  // Tables are merged key by key: `thinking` comes from the project, while `enabled_patterns`,
  // which the project doesn't mention, survives from the user's file.
  expect(store.read({ ...at, trusted: true }).values).toEqual({
    ...user,
    model: { thinking: 'high', enabled_patterns: ['a/b'] },
  });
  expect(() => store.patch('project', { model: { thinking: 'max' } }, at)).toThrow(
    'Trust this project before changing its settings.',
  );
  expect(readFileSync(join(project, '.corvelane/config.toml'), 'utf8')).toContain('"high"');
});

test('an empty change makes the missing file, and a change against a stale state is refused', () => {
  const { revision } = store.read();
  // No setting changes, yet the text goes from missing to empty, and that difference is enough for
  // a write.
  store.patch('user', {}, { expectedRevision: revision });
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe('');
  const seen = store.read().revision;
  // A remark changes no value, only the text. The revision is made from the text, so the change is
  // refused all the same.
  writeFileSync(join(home, 'config.toml'), '# edited by hand\n');
  expect(() => store.patch('user', { ui: { language: 'en' } }, { expectedRevision: seen })).toThrow(StoreConflictError);
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe('# edited by hand\n');
  store.patch('user', { ui: { language: 'en' } }, { expectedRevision: store.read().revision });
  expect(store.read().values).toEqual({ ui: { language: 'en' } });
});

test('a file with a mistake is reported, left alone, and the settings from before stay', () => {
  store.patch('user', { ui: { language: 'zh-CN' } });
  // This read makes the store remember the sound values. `patch` without an expected revision
  // doesn't read them, so without this line there would be nothing to fall back on.
  store.read();
  const broken = '[ui]\nlanguage = "en\n';
  writeFileSync(join(home, 'config.toml'), broken);
  const reading = store.read();
  expect(reading.values).toEqual({ ui: { language: 'zh-CN' } });
  expect(reading.diagnostics).toEqual([
    { severity: 'error', message: expect.stringContaining('config.toml has a mistake in line 2') },
  ]);
  expect(() => store.patch('user', { ui: { language: 'en' } })).toThrow('has a mistake in line 2');
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe(broken);
});

test('a file from an old editor keeps its remarks', () => {
  mkdirSync(home);
  writeFileSync(join(home, 'config.toml'), encodeText('# 事务所的默认模型\n[model]\nthinking = "low"\n', 'gb18030'));
  store.patch('user', { model: { thinking: 'high' } });
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toBe('# 事务所的默认模型\n[model]\nthinking = "high"\n');
});

test('a key that someone wrote into the file never comes out of it', () => {
  mkdirSync(home);
  // `office` is caught by the names of two entries yet gives one warning; `home` is caught only by
  // the password in its address.
  writeFileSync(
    join(home, 'config.toml'),
    '[providers.office]\nbase_url = "http://x/v1"\napi_key = "sk-secret"\nheaders = { Authorization = "Bearer sk-secret" }\n' +
      '[providers.home]\nbase_url = "http://me:sk-secret@x/v1"\n',
  );
  const reading = store.read();
  expect(JSON.stringify(reading)).not.toContain('sk-secret');
  expect(reading.diagnostics).toMatchObject([
    { severity: 'warning', message: expect.stringContaining('holds a key for "office"') },
    { severity: 'warning', message: expect.stringContaining('holds a key for "home"') },
  ]);
  // A change edits the file's text, not the filtered values, so the line with the key survives it.
  store.patch('user', { providers: { office: { base_url: 'http://y/v1' } } });
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).toContain('api_key = "sk-secret"');
});

test('reading again costs next to nothing and gives the same object', () => {
  store.patch('user', { ui: { language: 'en' } });
  const first = store.read({ workspacePath: project });
  const start = performance.now();
  const again = Array.from({ length: 1000 }, () => store.read({ workspacePath: project }));
  expect(performance.now() - start).toBeLessThan(onThisMachine(1000));
  expect(again.every((reading) => reading === first)).toBe(true);
});

/*
 * Pins down small rules by tables of cases: which places are added to the search path, where the
 * address of the managed service comes from and when it is written to the user's configuration,
 * and how a prompt becomes a thread's title. The address cases run on a fake store, whose
 * userValues show what was written.
 */
import { expect, test } from 'vitest';
import { caseContextBlock } from '../../common/case-context.ts';
import { FakeConfigStore } from '../store/testing/fake-config-store.ts';
import { managedThreadTitle } from './agent-hooks.ts';
import { defaultServiceUrl, settleManagedServiceUrl } from './managed-service.ts';
import { augmentPosixPath } from './search-path.ts';

// In the first row /usr/local/bin is there already and keeps its place at the end, so only the
// other two places are put in front. Without a home, the folder below it is left out. An undefined
// last column means that the path comes back unchanged.
test.each([
  [
    'missing places come first',
    '/usr/bin:/usr/local/bin',
    '/home/li',
    '/opt/homebrew/bin:/home/li/.npm-global/bin:/usr/bin:/usr/local/bin',
  ],
  ['an empty path gains no empty entry', '', undefined, '/opt/homebrew/bin:/usr/local/bin'],
  ['nothing is missing', '/usr/local/bin:/opt/homebrew/bin', undefined, undefined],
])('search path: %s', (_, path, home, changed) => {
  const result = augmentPosixPath({ platform: 'linux', delimiter: ':', env: { PATH: path, HOME: home } });
  expect(result).toEqual({ changed: changed !== undefined, path: changed ?? path });
});

// The columns after the name are the environment's address, the configured one, the one that must
// hold in the end, and whether it is written to the configuration. A source that is undefined is
// passed over: environment first, then configuration, then the built-in address.
test.each([
  ['the environment wins and is kept', 'https://firm.example', 'https://old.example', 'https://firm.example', true],
  ['an empty value switches managed models off', '', 'https://old.example', '', false],
  [
    'the configured address serves without being written',
    undefined,
    'https://old.example',
    'https://old.example',
    false,
  ],
  ['an empty configured address is an answer too', undefined, '', '', false],
  ['a build’s own address is kept', undefined, undefined, 'https://built-in.example', true],
])('managed service: %s', (_, given, configured, settled, isWritten) => {
  const configStore = new FakeConfigStore('/home');
  if (configured !== undefined) configStore.patch('user', { service: { url: configured } });
  const env: NodeJS.ProcessEnv = given === undefined ? {} : { CORVELANE_SERVICE_URL: given };
  settleManagedServiceUrl(configStore, 'https://built-in.example', env);
  // The settled address is handed on through the environment object that was passed in.
  expect(env['CORVELANE_SERVICE_URL']).toBe(settled);
  expect(configStore.userValues['service']?.['url']).toBe(isWritten ? settled : configured);
});

test('the sources start without a service of their own, and an address in the settings still counts', () => {
  const env = { CORVELANE_DEFAULT_SERVICE_URL: '' } as NodeJS.ProcessEnv;
  const configStore = new FakeConfigStore('/home');
  const defaultUrl = defaultServiceUrl({ packaged: false, serviceUrl: '' }, env);
  settleManagedServiceUrl(configStore, defaultUrl, env);
  expect(env['CORVELANE_SERVICE_URL']).toBe('');
  configStore.patch('user', { service: { url: 'https://firm.example' } });
  // The first run left its result here, and the environment goes before the configuration, so the
  // new address would not be reached.
  delete env['CORVELANE_SERVICE_URL'];
  settleManagedServiceUrl(configStore, defaultUrl, env);
  expect(env['CORVELANE_SERVICE_URL']).toBe('https://firm.example');
});

test('a configuration that can’t be read whole is not written', () => {
  const configStore = new FakeConfigStore('/home');
  // Bound before read is replaced, so that the substitute can call the real one and not itself.
  const read = configStore.read.bind(configStore);
  const diagnostics = [{ severity: 'error', message: 'line 3' } as const];
  // Object.assign changes configStore itself: broken is the same object, and the last check looks
  // at the very store that was given.
  const broken = Object.assign(configStore, { read: () => ({ ...read(), diagnostics }) });
  settleManagedServiceUrl(broken as never, 'https://built-in.example', {});
  expect(configStore.userValues).toEqual({});
});

// The title is the first line that has text, without its leading blanks but with its trailing
// ones. Fifty letters are cut to 36, and a prompt of blanks alone gives no title.
test.each([
  ['\n\n  审查合同  \r\n第二行', '审查合同  '],
  ['x'.repeat(50), 'x'.repeat(36)],
  [' \n ', undefined],
  [caseContextBlock({ files: [{ fileId: 'f', versionId: 'v', name: 'a.pdf' }], quote: 'Rent' }), '▤ a.pdf · “Rent”'],
])('managed title of %j', (prompt, title) => {
  expect(managedThreadTitle(prompt)).toBe(title);
});

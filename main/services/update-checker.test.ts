/*
 * Runs the update checker against a local release server and a temporary folder, with a mock in
 * place of the opening of installers. A test publishes a release or spoils a served file, drives
 * the checker through check and action, and compares the state it answers. A second checker on the
 * same folder stands for a restart, since the two share only what was saved there. The comparing
 * and parsing of versions are tested here too.
 */
import { CodedError } from '../../base/coded-error.ts';
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UpdateState } from '../../common/services.ts';
import { modelFetch } from '../../runtime-driver/src/models/network.ts';
import { installer, startReleaseServer, type ReleaseServer } from '../../tests/support/release-server.ts';
import { compareSemver, parseVersion } from './release-feed.ts';
import { UpdateChecker, type UpdateCheckerOptions } from './update-checker.ts';

let server: ReleaseServer;
let directory: string;
let openInstaller: ReturnType<typeof vi.fn<(path: string) => Promise<void>>>;
let states: UpdateState[];

// The checker gets a subfolder that doesn't exist yet, so it has to create it when it first saves.
// The cleanup removes the parent, which also works when a test has put a file in the subfolder's
// place.
beforeEach(async () => {
  server = await startReleaseServer();
  directory = join(await mkdtemp(join(tmpdir(), 'corvelane-updates-')), 'updates');
  openInstaller = vi.fn(async () => undefined);
  states = [];
});
afterEach(async () => {
  await server.close();
  await rm(join(directory, '..'), { recursive: true, force: true });
});

/**
 * The server and the folder are read at the call, because they are new for each test. When this
 * returns, initialize has run and the saved choices are in force.
 */
async function start(options: Partial<UpdateCheckerOptions> = {}): Promise<UpdateChecker> {
  const checker = new UpdateChecker({
    version: '1.4.0',
    platform: 'win32',
    arch: 'x64',
    directory,
    portable: false,
    fetch: modelFetch,
    origins: [server.origin],
    onState: (state) => states.push(state),
    openInstaller,
    ...options,
  });
  await checker.initialize();
  return checker;
}

test('versions rank as their rules say', () => {
  const ranked = '1.0.0-alpha 1.0.0-alpha.1 1.0.0-alpha.beta 1.0.0-beta.2 1.0.0-beta.11 1.0.0-rc.1 1.0.0 1.0.1 1.10.0';
  // The last two differ only beyond the precision of a JavaScript number: converted, both would be
  // the same value and rank as equal.
  const versions = [...ranked.split(' '), '2.0.0-99999999999999999998', '2.0.0-99999999999999999999'];
  for (const [index, version] of versions.entries())
    expect(versions.map((other) => compareSemver(version, other))).toEqual(
      versions.map((_, other) => Math.sign(index - other)),
    );
  expect(compareSemver('1.0.0+a', '1.0.0+b')).toBe(0);
  // Refused are leading zeros, a missing part, an empty prerelease, a number one above the largest
  // safe integer, and a text of 81 characters.
  const wrong = ['01.0.0', '1.0.0-01', '1.0', '1.0.0-', '9007199254740992.0.0', `1.0.0-${'a'.repeat(75)}`];
  expect(wrong.map(parseVersion)).toEqual(wrong.map(() => undefined));
});

test('a newer version is offered once, fetched, checked and opened when the user says so', async () => {
  server.publish('1.5.0');
  const checker = await start({ origins: ['http://127.0.0.1:9', server.origin] });
  expect(await checker.check(false)).toMatchObject({
    status: 'available',
    visible: true,
    release: { version: '1.5.0' },
  });
  await checker.action('later');
  // Put off for a day, the release is still found by an automatic check, but quietly; a manual
  // check shows it all the same.
  expect(await checker.check(false)).toMatchObject({ status: 'available', visible: false });
  expect(await checker.check(true)).toMatchObject({ status: 'available', visible: true });
  expect(await checker.action('download')).toMatchObject({ status: 'downloaded', progress: 100 });
  expect(openInstaller).not.toHaveBeenCalled();

  // After a restart it is still there.
  const next = await start();
  expect(await next.check(false)).toMatchObject({ status: 'downloaded', visible: false });
  // Two failures are queued; the third call falls back to the mock's default and succeeds. The
  // status returns to downloaded each time, so installing can be tried again.
  openInstaller
    .mockRejectedValueOnce(new CodedError('BUSY', 'Working.'))
    .mockRejectedValueOnce(new Error('No drafts.'));
  expect(await next.action('install')).toMatchObject({ status: 'downloaded', error: 'busy' });
  expect(await next.action('install')).toMatchObject({ status: 'downloaded', error: 'install-failed' });
  expect(await next.action('install')).toMatchObject({ status: 'downloaded', visible: false });
  const [path] = openInstaller.mock.lastCall!;
  expect(await readFile(path)).toEqual(installer);

  // One byte is dropped and one added, so the size still fits and only the hash tells. This is
  // noticed before the opener is called, whose count therefore stays at three.
  await writeFile(path, Buffer.concat([installer.subarray(1), Buffer.from('x')]));
  expect(await next.action('install')).toMatchObject({ status: 'available', error: 'integrity-failed' });
  expect(openInstaller).toHaveBeenCalledTimes(3);
  await next.action('skip');
  server.publish('1.6.0');
  expect(await next.check(false)).toMatchObject({ visible: true, release: { version: '1.6.0' } });
});

// The changes to the server are functions because the table is built before beforeEach has made a
// server. Each row made from the object spoils one field of a manifest for 1.5.0, so the failure
// is owed to that field.
test.each<[string, string, () => void, Partial<UpdateState>]>([
  ['none', '1.4.0', () => undefined, { status: 'up-to-date' }],
  ['the same', '1.4.0', () => server.publish('1.4.0'), { status: 'up-to-date' }],
  ['an older one', '1.4.0', () => server.publish('1.3.9'), { status: 'up-to-date' }],
  ['a beta', '1.4.0', () => server.publish('1.5.0-beta.1'), { status: 'up-to-date' }],
  ['a beta, to a beta', '1.5.0-beta.1', () => server.publish('1.5.0-beta.2'), { status: 'available' }],
  ['its final version, to a beta', '1.5.0-beta.1', () => server.publish('1.5.0'), { status: 'available' }],
  ['a broken server', '1.4.0', () => server.files.set('updates/stable/win32-x64.json', 500), { error: 'check-failed' }],
  [
    'a manifest moved away',
    '1.4.0',
    () => server.files.set('updates/stable/win32-x64.json', 302),
    { error: 'check-failed' },
  ],
  [
    'a manifest too long',
    '1.4.0',
    () => server.publish('1.5.0', { notes: 'x'.repeat(65_536) }),
    { error: 'check-failed' },
  ],
  ...Object.entries({
    schemaVersion: 2,
    version: '1.5',
    platform: 'darwin',
    arch: 'arm64',
    channel: 'beta',
    file: '../setup.exe',
    bytes: 5 * 1024 ** 3,
    sha256: 'A'.repeat(64),
    notes: 'x'.repeat(16_001),
    publishedAt: 'soon',
  }).map(([name, value]): [string, string, () => void, Partial<UpdateState>] => [
    `a manifest with a wrong ${name}`,
    '1.4.0',
    () => server.publish('1.5.0', { [name]: value }),
    { status: 'idle', error: 'check-failed' },
  ]),
])('the feed has %s for %s', async (_what, version, publish, expected) => {
  publish();
  const checker = await start({ version });
  expect(await checker.check(true)).toMatchObject({ ...expected, visible: true });
});

test.each<[string, () => void, string | undefined]>([
  ['longer by a byte', () => server.files.set(file, Buffer.concat([installer, Buffer.from('x')])), 'integrity-failed'],
  ['cut off', () => server.files.set(file, installer.subarray(1)), 'integrity-failed'],
  ['altered', () => server.files.set(file, Buffer.from(installer).fill('x', 9, 10)), 'integrity-failed'],
  ['moved elsewhere', () => server.files.set(file, 302), 'download-failed'],
  ['gone', () => server.files.delete(file), 'download-failed'],
])('an installer that is %s is never opened', async (_what, change, error) => {
  server.publish('1.5.0');
  change();
  const checker = await start();
  await checker.check(true);
  expect(await checker.action('download')).toMatchObject({ status: 'available', error });
  await checker.action('install');
  expect(openInstaller).not.toHaveBeenCalled();
  // Files that end in .partial don't count here: what matters is that none bears the installer's
  // final name. A folder that was never created counts as empty.
  const left = await readdir(directory, { recursive: true }).catch(() => []);
  expect(left.filter((name) => name.endsWith('.exe'))).toEqual([]);
});
/**
 * The table above can use this name although it is declared later, because its functions run only
 * once the module has loaded.
 */
const file = 'corvelane-1.5.0-x64-setup.exe';

test('a download can be cancelled, and a check that began by itself counts as the user’s from his click', async () => {
  server.publish('1.5.0');
  const checker = await start();
  await checker.check(true);
  server.files.set(file, { begin: installer.subarray(0, 1000) });
  const download = checker.action('download');
  await vi.waitFor(() => expect(states.at(-1)?.progress).toBe(0));
  // Once the request has arrived, the cancel meets a transfer under way and not one still to
  // begin.
  await vi.waitFor(() => expect(server.asked).toContain(file));
  await checker.action('cancel');
  await download;
  expect(checker.state).toMatchObject({ status: 'available' });
  expect(checker.state.error).toBeUndefined();

  await checker.action('later');
  server.files.set('updates/stable/win32-x64.json', 500);
  // Not awaited, so that the click falls into the running check. That click starts no second
  // request; it marks the first as manual, and so the failure is reported, which an automatic
  // check would have kept to itself.
  const automatic = checker.check(false);
  await checker.action('check');
  expect(await automatic).toMatchObject({ status: 'available', visible: true, error: 'check-failed' });
  server.files.delete('updates/stable/win32-x64.json');
  const second = checker.check(false);
  await checker.action('check');
  expect(await second).toMatchObject({ status: 'up-to-date', visible: true });
});

test('a choice holds only when it was saved', async () => {
  server.publish('1.5.0');
  const checker = await start();
  await checker.action('disable');
  expect((await start()).state.automatic).toBe(false);
  expect(await checker.check(false)).toMatchObject({ status: 'idle' });
  // With a file where the folder was, the preferences can't be written. The switch must then stay
  // off, as it was last saved.
  await rm(directory, { recursive: true });
  await writeFile(directory, 'in the way');
  expect(await checker.action('enable')).toMatchObject({ automatic: false, error: 'preferences-failed' });
});

test('names of an earlier download lead nowhere else', async () => {
  server.publish('1.5.0');
  const { sha256 } = JSON.parse(String(server.files.get('updates/stable/win32-x64.json') as Buffer)) as {
    sha256: string;
  };
  await mkdir(join(directory, 'downloads'), { recursive: true });
  await writeFile(join(directory, file), installer);
  // Joined with "..", the path would leave the downloads folder and reach a whole installer with
  // the right name and hash. Neither size nor hash would turn it down, so the folder's name has to
  // be judged.
  await writeFile(
    join(directory, 'preferences.json'),
    JSON.stringify({ downloaded: { directory: '..', file, sha256 } }),
  );
  expect(await (await start()).check(true)).toMatchObject({ status: 'available' });
});

test.each([
  ['without a place where releases are published', { origins: [] }],
  ['on Linux', { platform: 'linux' }],
])('a copy %s says that it can’t look for updates', async (_what, options) => {
  const checker = await start(options);
  expect(checker.state.installerMode).toBe('unsupported');
  expect(await checker.check(true)).toMatchObject({ status: 'idle', error: 'check-failed' });
  expect(server.asked).toEqual([]);
});

/*
 * Starts real browser processes on temporary profiles to check how startBrowser copes with a
 * damaged profile and with a policy that forbids remote debugging. Each test first builds the
 * obstacle, a broken profile or shell scripts that pose as browsers, then starts with the shared
 * options and closes whatever did start.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { browserProgram, startBrowser } from './browser.ts';

const options = { headless: true, automation: false, locale: 'en', applicationName: 'Test' } as const;

test('a profile that cannot be used is set aside and keeps nobody from starting', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'browser-test-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const profile = join(folder, 'profile');
  await mkdir(profile);
  // A file where the folder Default belongs makes mkdirSync in prepareProfile fail, so
  // startProgram renames the whole profile and prepares a new one.
  await writeFile(join(profile, 'Default'), 'damaged');
  const browser = await startBrowser({ ...options, profile });
  await browser.close();
  expect(await readdir(folder)).toEqual(['profile', expect.stringMatching(/^profile-set-aside-\d+$/)]);
});

test.runIf(process.platform === 'linux')(
  'where the firm forbids one browser to be led, another one is taken, or the administrator learns what to allow',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'browser-test-'));
    onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
    onTestFinished(() => void vi.unstubAllEnvs());
    // Looked up before PATH changes, or it might find the scripts written below.
    const allowed = browserProgram();
    const profile = join(folder, 'profile');
    // As a browser answers under that policy, with what it complains of besides.
    const noise = 'ERROR:dbus/object_proxy.cc Failed to call method';
    const words = `DevTools remote debugging is disallowed by the system admin.\\n${noise}\\n`;
    const closed = join(folder, 'chromium');
    // The script ends with code 0, which also stands for a taken profile, so startProgram has to
    // look at the words first.
    await writeFile(closed, `#!/bin/sh\nprintf '${words}' >&2\n`, { mode: 0o755 });
    await writeFile(join(folder, 'google-chrome'), `#!/bin/sh\nexec '${allowed}' "$@"\n`, { mode: 0o755 });
    vi.stubEnv('CORVELANE_BROWSER', '');
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);
    const browser = await startBrowser({ ...options, profile });
    await browser.close();
    vi.stubEnv('CORVELANE_BROWSER', closed);
    await expect(startBrowser({ ...options, profile })).rejects.toThrow(
      'set the policy RemoteDebuggingAllowed to true',
    );
  },
);

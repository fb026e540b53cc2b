import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startBrowser } from './browser.ts';

test('a profile that cannot be used is set aside and keeps nobody from starting', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'browser-test-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const profile = join(folder, 'profile');
  await mkdir(profile);
  await writeFile(join(profile, 'Default'), 'damaged');
  const browser = await startBrowser({
    profile,
    headless: true,
    automation: false,
    language: 'en',
    applicationName: 'Test',
  });
  await browser.close();
  expect(await readdir(folder)).toEqual(['profile', expect.stringMatching(/^profile-set-aside-\d+$/)]);
});

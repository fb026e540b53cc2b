import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { setEnableSkillCommands } from '../store/runtime-updates.ts';
import { noticeDrives } from '../store/start-up.ts';
import { FakeDriver } from '../store/testing/fake-driver.ts';
import { createTestStore, settled, temporaryFolder } from '../store/testing/start-store.ts';
import { startThread } from './start-thread.ts';
import { submitComposer } from './submit-composer.ts';

const drive = vi.hoisted(() => ({ awake: Promise.resolve(), mounts: '' }));

/** Whatever lies in a folder "drive" answers only when the drive is awake. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const stat = async (path: string) => {
    if (path.includes('/drive/')) await drive.awake;
    return real.stat(path);
  };
  const readFile: typeof real.readFile = (async (...args: Parameters<typeof real.readFile>) =>
    args[0] === '/proc/self/mounts' ? drive.mounts : real.readFile(...args)) as typeof real.readFile;
  return { ...real, stat, readFile };
});

test('a drive that stops answering while the program runs is noticed before the next request', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  drive.mounts = `/dev/disk / ext4 rw 0 0\nserver:/cases ${folder}/drive nfs rw 0 0\n`;
  for (const id of ['drive/1/case', 'drive/2/case', 'local']) {
    await mkdir(join(folder, id), { recursive: true });
    driver.addWorkspace(join(folder, id), { workspaceId: id });
  }
  const { store } = await createTestStore({ userDataDir: folder, driver });
  await store.initialize();
  await settled(store);
  expect(store.silentFolders.size).toBe(0);

  let wake = () => {};
  drive.awake = new Promise((resolve) => (wake = resolve));
  await noticeDrives(store);
  expect(store.silentFolders.size).toBe(2);
  const reads = vi.spyOn(driver.runtimeSupervisor, 'getProjectTrust');
  const start = (rootWorkspaceId: string) =>
    startThread(store, { rootWorkspaceId, environment: 'local', prompt: 'Hi' });
  expect((await start('drive/2/case')).lastError).toContain("The folder of this project can't be reached");
  expect((await start('local')).lastError).toBeUndefined();
  expect(JSON.stringify(reads.mock.calls)).not.toContain('/drive/');

  const switches = vi.spyOn(driver.runtimeSupervisor, 'setEnableSkillCommands');
  expect((await setEnableSkillCommands(store, 'drive/2/case', false)).lastError).toContain("can't be reached");
  expect((await setEnableSkillCommands(store, 'local', false)).lastError).toBeUndefined();
  expect(switches.mock.calls.map(([{ workspaceId }]) => workspaceId)).toEqual(['local']);
  const reloads = vi.spyOn(driver, 'reloadSession');
  const session = driver.addSession('drive/2/case');
  expect((await submitComposer(store, session, '/reload')).lastError).toContain("can't be reached");
  expect(reloads).not.toHaveBeenCalled();

  wake();
  await vi.waitFor(() => expect(store.silentFolders.size).toBe(0));
  expect((await start('drive/2/case')).lastError).toBeUndefined();
});

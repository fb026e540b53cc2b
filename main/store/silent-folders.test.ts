import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getConfiguration } from './configuration.ts';
import { FakeDriver } from './testing/fake-driver.ts';
import { createTestStore, settled, temporaryFolder } from './testing/start-store.ts';
import { selectSessionFast } from './selection.ts';

const drive = vi.hoisted(() => {
  let wake = () => {};
  const awake = new Promise<void>((resolve) => (wake = resolve));
  return { awake, wake, asked: 0, mounts: '' };
});

/** Whatever lies in a folder "drive" answers only when the drive is awake. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const stat = async (path: string) => {
    if (path.includes('/drive/')) {
      drive.asked++;
      await drive.awake;
    }
    return real.stat(path);
  };
  const readFile: typeof real.readFile = (async (...args: Parameters<typeof real.readFile>) =>
    args[0] === '/proc/self/mounts' ? drive.mounts : real.readFile(...args)) as typeof real.readFile;
  return { ...real, stat, readFile };
});

test('a drive that doesn’t answer holds up neither the start nor other projects, and is there when it wakes', async () => {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  drive.mounts = `/dev/disk / ext4 rw 0 0\nserver:/cases ${folder}/drive nfs rw 0 0\n`;
  // A firm keeps the cases of each client in a folder of their own.
  const onDrive = Array.from({ length: 40 }, (_, index) => `drive/${index}/case`);
  for (const id of [...onDrive, 'local']) {
    await mkdir(join(folder, id), { recursive: true });
    driver.addWorkspace(join(folder, id), { workspaceId: id });
    driver.addSession(id, { id: `${id}-thread` });
  }
  driver.runtimeSupervisor.projectSettings.set('drive/0/case', { defaultModelId: 'own' });
  const { store } = await createTestStore({ userDataDir: folder, driver });
  await store.initialize();
  expect(store.state).toMatchObject({ selectedWorkspaceId: 'drive/0/case', startupDiagnostics: [] });
  expect(store.state.workspaces).toHaveLength(41);
  await vi.waitFor(() => expect(store.state.lastError).toContain("The folder of this project can't be reached"));
  // Each question takes a thread of the program.
  expect(drive.asked).toBeLessThanOrEqual(8);

  const local = await selectSessionFast(store, { workspaceId: 'local', sessionId: 'local-thread' });
  expect(local.lastError).toBeUndefined();
  await selectSessionFast(store, { workspaceId: 'drive/0/case', sessionId: 'drive/0/case-thread' });
  expect(store.state.lastError).toContain("The folder of this project can't be reached");

  const reads = [vi.spyOn(driver.configStore, 'read'), vi.spyOn(driver.runtimeSupervisor, 'getProjectTrust')];
  expect(await getConfiguration(store, 'drive/0/case')).toMatchObject({ projectTrusted: false });
  // Settings are read without waiting: the program would stop there.
  expect(JSON.stringify(reads.map(({ mock }) => mock.calls))).not.toContain('/drive/');

  drive.wake();
  await vi.waitFor(() => expect(store.state.lastError).toBeUndefined());
  await settled(store);
  expect(store.silentFolders.size).toBe(0);
  expect(store.state.runtimeByWorkspace['drive/0/case']?.settings.defaultModelId).toBe('own');
});

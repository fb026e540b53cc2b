import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CorvelaneApp } from '../common/desktop-requests.ts';
import { patience, startApp } from './support/app.ts';
import { attacks, closingAttacks, OWN_SECRET, receiveFolder, type Received } from './support/received-folder.ts';
import { pressWithControl } from './support/start-thread.ts';

declare const corvelaneApp: CorvelaneApp;

async function gitProcessesOf(folder: string): Promise<string[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const commands = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')));
  return commands.filter((command) => command.startsWith('git\0') && command.includes(folder));
}

test('a received folder is added, listed, opened in Changes, staged and removed, and does nothing', async () => {
  const home = await mkdtemp(join(tmpdir(), 'corvelane-received-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const receive = async (name: string, ...held: ((received: Received) => Promise<void>)[]) => {
    await mkdir(join(home, name));
    const received = await receiveFolder(join(home, name));
    for (const attack of held) await attack(received);
    return received;
  };
  const main = await receive('all', ...Object.values(attacks));
  const others = await Promise.all(
    Object.values(closingAttacks).map((attack, index) => receive(`closing-${index}`, attack)),
  );

  const app = await startApp();
  onTestFinished(() => app.stop());
  const page = await app.page();
  await page.waitForSelector('#root > *');
  const add = (folder: string) =>
    page.evaluate(async (path) => {
      const state = await corvelaneApp.addWorkspacePath(path);
      const workspaceId = state.selectedWorkspaceId;
      await corvelaneApp.createSession({ workspaceId, title: 'Look' });
      return workspaceId;
    }, folder);
  const lookThrough = (workspaceId: string) =>
    page.evaluate(async (id) => {
      const files = await corvelaneApp.listWorkspaceFiles(id, { force: true });
      const changes = await corvelaneApp.getChangedFiles(id);
      const paths = [...files, ...(changes.state === 'available' ? changes.files.map(({ path }) => path) : [])];
      const shown: string[] = [];
      for (const path of [...paths, 'endless.md', 'papers/key.txt', 'key.txt']) {
        shown.push(await corvelaneApp.getFileDiff(id, path).catch(String));
        shown.push(await corvelaneApp.readWorkspaceFile(id, path).then(({ content }) => content, String));
        await corvelaneApp.previewWorkspaceFile(id, path).catch(String);
        await corvelaneApp.stageFile(id, path).catch(String);
      }
      return { files, shown };
    }, workspaceId);

  const id = await add(main.folder);
  await page.waitForSelector('.composer');
  await pressWithControl(page, 'd');
  await page.waitForSelector('.change-row');
  await vi.waitFor(
    async () =>
      expect(await page.$$eval('.change-row', (rows) => rows.map((row) => row.textContent))).toEqual(
        expect.arrayContaining([expect.stringContaining('letter.md'), expect.stringContaining('inner')]),
      ),
    patience,
  );
  const ids = [id];
  for (const { folder } of others) ids.push(await add(folder));
  for (const workspaceId of ids) {
    const { files, shown } = await lookThrough(workspaceId);
    expect(files).toContain('letter.md');
    expect(shown.join('\n')).toContain('Dear Madam');
    expect(shown.join('\n')).not.toContain(OWN_SECRET);
  }
  const left = await page.evaluate(async (all) => {
    for (const workspaceId of all) await corvelaneApp.removeWorkspace(workspaceId);
    return (await corvelaneApp.getState()).workspaces.length;
  }, ids);
  expect(left).toBe(0);
  for (const received of [main, ...others]) expect(await received.ran()).toEqual([]);
  await vi.waitFor(async () => expect(await gitProcessesOf(home)).toEqual([]), patience);
});

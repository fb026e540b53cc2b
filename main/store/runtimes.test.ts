/*
 * Checks when each project's runtime is read, using a fake driver and three temporary projects.
 * `startWithProjects` holds back the background loading until `calm` is called, so a test can look
 * at the state before and after it. `asked` lists in order the ids whose runtime was requested,
 * and `models` the default model that the state shows for each project.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FakeDriver } from './testing/fake-driver.ts';
import { createTestStore, settled, temporaryFolder } from './testing/start-store.ts';
import { selectSessionFast } from './selection.ts';

/** Three projects, of which the second has a model of its own. Nobody's window is drawn until `calm` is called. */
async function startWithProjects() {
  const folder = await temporaryFolder();
  const driver = new FakeDriver(join(folder, 'home'));
  for (const id of ['a', 'b', 'c']) {
    await mkdir(join(folder, id));
    driver.addWorkspace(join(folder, id), { workspaceId: id });
    driver.addSession(id, { id: `${id}1` });
  }
  const { runtimeSupervisor } = driver;
  runtimeSupervisor.settings = { ...runtimeSupervisor.settings, defaultModelId: 'usual' };
  // A model of its own makes the difference visible: while `b` shows `usual`, the user's settings
  // stand in for it; `own` means that its runtime was read.
  runtimeSupervisor.projectSettings.set('b', { defaultModelId: 'own' });
  let calm = () => {};
  // The executor runs at once, so `calm` is already the resolver when it is returned.
  const untilCalm = new Promise<void>((resolve) => (calm = resolve));
  const { store } = await createTestStore({ userDataDir: folder, driver, whenCalm: () => untilCalm });
  await store.initialize();
  const asked = () => runtimeSupervisor.calls.flatMap(([name, id]) => (name === 'refreshRuntime' ? [id] : []));
  const models = () => ['a', 'b', 'c'].map((id) => store.state.runtimeByWorkspace[id]?.settings.defaultModelId);
  return { store, driver, calm, asked, models };
}

test('a start reads the runtime of the shown project alone; until the others follow the user’s own stands for them', async () => {
  const { store, driver, calm, asked, models } = await startWithProjects();
  expect(asked()).toEqual(['__user_settings__', 'a']);
  expect(models()).toEqual(['usual', 'usual', 'usual']);
  expect(store.state.runtimeByWorkspace['b']?.workspace.workspaceId).toBe('b');
  const read = driver.runtimeSupervisor.getRuntimeSnapshot.bind(driver.runtimeSupervisor);
  driver.runtimeSupervisor.getRuntimeSnapshot = async (workspace) => {
    if (workspace.workspaceId === 'c') throw new Error('gone');
    return read(workspace);
  };
  calm();
  await settled(store);
  expect(models()).toEqual(['usual', 'own', 'usual']);
});

test('whoever needs a runtime earlier gets it first', async () => {
  const { store, calm, asked, models } = await startWithProjects();
  await selectSessionFast(store, { workspaceId: 'b', sessionId: 'b1' });
  expect(asked()).toEqual(['__user_settings__', 'a', 'b']);
  expect(models()).toEqual(['usual', 'own', 'usual']);
  calm();
  await settled(store);
  // The background loading skips `a` and `b`, whose runtimes are known by then.
  expect(asked()).toEqual(['__user_settings__', 'a', 'b', 'c']);
});

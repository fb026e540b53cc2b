/*
 * Checks which of two obstacles a project reports when both apply: its folder is silent and it has
 * not been trusted.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createTestStore } from '../store/testing/start-store.ts';
import type { Desktop } from './desktop.ts';
import { fileActions } from './file-requests.ts';

test('a project whose drive does not answer is told so, and not to be trusted', async () => {
  const { store, driver, folder } = await createTestStore();
  const path = join(folder, 'case');
  await mkdir(join(path, '.git'), { recursive: true });
  const { workspaceId } = driver.addWorkspace(path);
  await store.initialize();
  // The request reads nothing of the desktop but its store.
  const desktop = { store } as Desktop;
  const codeOf = async () => {
    const result = await fileActions.getChangedFiles(desktop, workspaceId);
    return result.state === 'unavailable' && result.error.code;
  };
  expect(await codeOf()).toBe('git-needs-trust');
  // The project is still not trusted, so the new code shows that silence is checked first.
  store.silentFolders.add(path);
  expect(await codeOf()).toBe('workspace-unavailable');
});

import { join } from 'node:path';
import { ConfigStore, CredentialStore } from '../../../runtime-driver/src/config.ts';
import { createRuntimeDriver } from '../create-driver.ts';
import { DesktopAppStore } from '../store.ts';

/** The store over the real driver. Everything lies in the folder; its project is the folder "case" there. */
export function startRealStore(folder: string) {
  const home = join(folder, 'home');
  const driver = createRuntimeDriver({
    userDataDir: folder,
    builtinSkills: [],
    driverOptions: {
      configStore: new ConfigStore(home),
      credentialStore: new CredentialStore(home),
      managedModels: false,
    },
  });
  const store = new DesktopAppStore({ driver, userDataDir: folder, initialWorkspacePaths: [join(folder, 'case')] });
  return { store, driver };
}

/** Makes a model server the user's provider and starts a thread with its model. */
export async function connectModelServer(store: DesktopAppStore, baseUrl: string): Promise<void> {
  const models = [{ id: 'scripted' }];
  await store.setCustomProvider('', {
    providerId: 'test',
    baseUrl,
    credentialAction: 'replace',
    apiKey: 'key',
    models,
  });
  const { selectedWorkspaceId: workspaceId } = await store.setDefaultModel('', 'test', 'scripted');
  const { lastError } = await store.createSession({ workspaceId });
  if (lastError !== undefined) throw new Error(lastError);
}

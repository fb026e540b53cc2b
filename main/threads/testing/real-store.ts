import { join } from 'node:path';
import { createStore } from '../create-store.ts';
import { ConfigStore, CredentialStore } from '../../../runtime-driver/src/config.ts';
import { createRuntimeDriver } from '../../store/create-driver.ts';
import type { DesktopAppStore } from '../../store/store.ts';
import { createSession } from '../sessions.ts';
import { setCustomProvider } from '../../store/custom-providers.ts';
import { setDefaultModel } from '../../store/model-defaults.ts';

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
  const store = createStore({ driver, userDataDir: folder, initialWorkspacePaths: [join(folder, 'case')] });
  return { store, driver };
}

/** Makes a model server the user's provider and starts a thread with its model. */
export async function connectModelServer(store: DesktopAppStore, baseUrl: string): Promise<void> {
  const models = [{ id: 'scripted' }];
  await setCustomProvider(store, '', {
    providerId: 'test',
    baseUrl,
    credentialAction: 'replace',
    apiKey: 'key',
    models,
  });
  const { selectedWorkspaceId: workspaceId } = await setDefaultModel(store, '', 'test', 'scripted');
  const { lastError } = await createSession(store, { workspaceId });
  if (lastError !== undefined) throw new Error(lastError);
}

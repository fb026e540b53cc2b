/*
 * Builds a real driver whose surroundings are replaced: models come from memory and point at the
 * scripted server, resources are given by the test, and all storage lies under one root folder.
 * `partsFor` makes the replaced parts and `createTestDriver` puts a driver around them. The caller
 * must call `end`, which closes the driver and deletes the root.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ModelServer } from '../../../tests/support/model-server.ts';
import { JsonCatalogStore } from '../catalog.ts';
import { CredentialStore } from '../config/credential-store.ts';
import { CorvelaneSdkDriver } from '../driver.ts';
import type { DriverOptions, DriverParts } from '../driver.ts';
import type { SessionResources } from '../internal.ts';
import { createMemoryModelSource } from '../models/model-source.ts';
import type { RuntimeSupervisor, SessionEvent, SessionRef, WorkspaceRef } from '../types.ts';

export type WireForm = 'chat' | 'messages' | 'responses';

/** The real models over a scripted server, with one provider "test" and nothing of the user's settings. */
export function partsFor(
  server: Pick<ModelServer, 'origin' | 'baseUrl'>,
  form: WireForm,
  resources: Partial<SessionResources> = {},
  contextWindow = 100_000,
): DriverParts {
  // Serves both as the default selection and as the fallback when `resolve` gets none.
  const model = { provider: 'test', modelId: 'scripted' };
  const models = createMemoryModelSource();
  // The form decides the protocol: 'chat' gives "openai-chat", but 'messages' gives
  // "anthropic-messages" and uses the bare origin as its address. With the default window of
  // 100,000, `maxTokens` is 10,000.
  models.registerProvider('test', {
    baseUrl: form === 'messages' ? server.origin : server.baseUrl,
    apiKey: 'key',
    api: `openai-${form}`.replace('openai-messages', 'anthropic-messages'),
    models: [{ id: 'scripted', input: ['text', 'image'], contextWindow, maxTokens: contextWindow / 10 }],
  });
  return {
    supervisor: {
      // The same `trusted` value answers here and in the loaded resources below, so the two can't
      // disagree. The cast hides that this is the supervisor's only method.
      isProjectTrusted: () => resources.trusted ?? true,
    } as Partial<RuntimeSupervisor> as RuntimeSupervisor,
    models: {
      find: (selection, scope) => models.find(selection, scope),
      defaults: () => ({ model }),
      resolve: (selection, scope) => models.resolve(selection ?? model, scope),
    },
    resources: {
      // The given resources are spread last and replace whole fields, so a test names only what it
      // cares about.
      load: async () => ({
        skills: [],
        prompts: [],
        extensions: [],
        contextFiles: [],
        enableSkillCommands: true,
        trusted: true,
        problems: [],
        ...resources,
      }),
    },
  };
}

export interface TestDriver {
  driver: CorvelaneSdkDriver;
  folder: string;
  workspace: WorkspaceRef;
  /** A new thread with everything it tells. */
  startThread: (
    options?: Parameters<CorvelaneSdkDriver['createSession']>[1],
  ) => Promise<{ ref: SessionRef; events: SessionEvent[] }>;
  end: () => Promise<void>;
}

export async function createTestDriver(
  parts: DriverParts,
  options: Partial<DriverOptions> & { root?: string } = {},
): Promise<TestDriver> {
  // The temporary folder can lie behind a symbolic link, so its real path is taken; otherwise
  // paths that a tool reports could differ from those the test expects.
  const root = options.root ?? (await realpath(await mkdtemp(join(tmpdir(), 'corvelane-driver-'))));
  // The caller's options come after these defaults and override any of them. The config store has
  // nothing but its home.
  const driver = new CorvelaneSdkDriver(
    {
      catalogStorage: new JsonCatalogStore(join(root, 'catalogs.json')),
      configStore: { home: join(root, 'home') } as DriverOptions['configStore'],
      credentialStore: new CredentialStore(join(root, 'home')),
      builtinSkills: [],
      builtinSkillSettingsPath: join(root, 'builtin-skills.json'),
      managedModels: false,
      ...options,
    },
    parts,
  );
  const folder = join(root, 'case');
  const { workspace } = await driver.syncWorkspace(folder);
  return {
    driver,
    folder,
    workspace,
    // Recording starts once the thread is open; what was emitted while it was created and opened
    // isn't in `events`.
    async startThread(sessionOptions) {
      const { ref } = await driver.createSession(workspace, sessionOptions);
      await driver.openSession(ref);
      const events: SessionEvent[] = [];
      driver.subscribe(ref, (event) => events.push(event));
      return { ref, events };
    },
    // The driver is closed before its files are deleted. A root passed in by the caller is deleted
    // as well, so a test that reopens the same root must not call this in between.
    async end() {
      await driver.close();
      await rm(root, { recursive: true, force: true });
    },
  };
}

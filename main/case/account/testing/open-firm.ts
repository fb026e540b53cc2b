import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { type ManagedService, startManagedService } from '../../../../tests/support/managed-service.ts';
import { CredentialStore } from '../../../../runtime-driver/src/config.ts';
import { LegalAccountClient } from '../legal-account-client.ts';

export interface OpenFirm {
  service: ManagedService;
  root: string;
  credentialStore: CredentialStore;
  /** A client over the same files, as after a restart. */
  restart: () => LegalAccountClient;
}

/** A firm's service and a device that knows it; what is opened in the browser is loaded at once. */
export async function openFirm(options: Parameters<typeof startManagedService>[0] = {}): Promise<OpenFirm> {
  const root = await mkdtemp(join(tmpdir(), 'corvelane-account-'));
  const service = await startManagedService(options);
  onTestFinished(async () => {
    await service.close();
    await rm(root, { recursive: true, force: true, maxRetries: 5 });
  });
  const credentialStore = new CredentialStore(join(root, 'home'));
  const openExternal = async (address: string) => {
    fetch(address).catch(() => undefined);
  };
  return {
    service,
    root,
    credentialStore,
    restart() {
      const client = new LegalAccountClient({ root, address: service.url, credentialStore, openExternal });
      onTestFinished(() => client.stop());
      client.initialize();
      return client;
    },
  };
}

/** Signs in and gives back how it ended. */
export async function signIn(client: LegalAccountClient, expectedId?: string) {
  client.beginBrowserLogin(async () => undefined, expectedId);
  return vi.waitUntil(() => (client.pending ? undefined : client.snapshot.authorization));
}

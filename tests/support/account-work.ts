import { join } from 'node:path';
import { LegalAccountClient } from '../../main/case/account/legal-account-client.ts';
import { CredentialStore } from '../../runtime-driver/src/config.ts';
import { randomNumbers } from './case-work.ts';

/** The accounts of a device as the program opens them when it starts. What is opened in the browser is loaded at once. */
export function openAccounts(root: string, address: string): LegalAccountClient {
  const client = new LegalAccountClient({
    root,
    address,
    credentialStore: new CredentialStore(join(root, 'home')),
    openExternal: async (page) => {
      fetch(page).catch(() => undefined);
    },
  });
  client.initialize();
  return client;
}

/** A program whose users sign in, ask, change and sign out without an end. */
export async function useAccounts(root: string, address: string, seed: number, tell: () => void): Promise<void> {
  const client = openAccounts(root, address);
  const random = randomNumbers(seed);
  const pick = () => client.accounts[Math.floor(random() * client.accounts.length)]?.id ?? '';
  const signIn = async () => {
    client.beginBrowserLogin(async () => undefined);
    while (client.pending) await new Promise((resolve) => setTimeout(resolve, 1));
  };
  const steps = [
    signIn,
    () => client.authorized('/api/me'),
    () => client.refreshAccount(),
    () => client.switchAccount(pick(), async () => undefined),
    () => client.logout(),
    () => client.removeAccount(pick()),
    signIn,
  ];
  for (;;) {
    // Without anybody signed in most of them are refused.
    await Promise.resolve()
      .then(steps[Math.floor(random() * steps.length)])
      .catch(() => undefined);
    tell();
  }
}

/*
 * Plays the account service with a snapshot in memory. What alters the account goes through
 * `change`, which replaces the snapshot, calls `tell` and returns the new bootstrap answer. The
 * `answers` are for the page's requests, while `signIn` and `change` let a test or the console
 * play the browser's part.
 */
import type { AccountProfile, AccountSnapshot, LegalBootstrap } from '../../common/case.ts';

/**
 * The email follows from the id, so two ids give two addresses; `changes` come last and win.
 */
export const sampleUser = (id: string, changes: Partial<AccountProfile> = {}): AccountProfile => ({
  id,
  name: '林知夏',
  email: `${id}@hengxin.example`,
  firmName: '恒信律师事务所',
  quota: 1200,
  used: 387,
  expiresAt: '2031-05-01T00:00:00.000Z',
  ...changes,
});

const nobody: AccountSnapshot = {
  serviceUrl: '',
  savedAccounts: [],
  activeAccountId: null,
  persistence: 'plaintext',
  user: null,
  authorization: { status: 'idle' },
  processingRegion: 'provider-settings',
};

/** The firm's account in memory. A sign-in waits until `change` says how it ends. */
export function createFakeAccount(tell: () => void) {
  // Replaced and never mutated, so `nobody` can serve as the start of each fake account.
  let account = nobody;
  // Merges one level deep, so savedAccounts has to be given as a whole list. The assignment comes
  // before `tell`, so a listener that asks again gets the new account.
  const change = (changes: Partial<AccountSnapshot>) => {
    account = { ...account, ...changes };
    tell();
    return answer();
  };
  const answer = (): LegalBootstrap => ({ account, matters: [] });
  const signOut = (isMeant: (id: string) => boolean) => {
    const savedAccounts = account.savedAccounts.map((saved) =>
      isMeant(saved.id) ? { ...saved, status: 'signed-out' as const } : saved,
    );
    // The active user is cleared only if the sign-out means that account; signing out another one
    // leaves it active.
    const isGone = account.activeAccountId !== null && isMeant(account.activeAccountId);
    return change({ savedAccounts, ...(isGone && { user: null, activeAccountId: null }) });
  };
  return {
    change,
    /** Signs somebody in, as after the browser came back. */
    signIn: (user: AccountProfile) =>
      change({
        user,
        activeAccountId: user.id,
        savedAccounts: [
          { id: user.id, user, status: 'ready', lastUsedAt: Date.now() },
          ...account.savedAccounts.filter(({ id }) => id !== user.id),
        ],
        authorization: { status: 'success' },
      }),
    answers: {
      bootstrap: answer,
      refreshAccount: answer,
      openUserCenter: () => undefined,
      beginBrowserLogin: () => change({ authorization: { status: 'waiting' } }),
      cancelBrowserLogin: () => change({ authorization: { status: 'cancelled' } }),
      logout: () => signOut((id) => id === account.activeAccountId),
      logoutAll: () => signOut(() => true),
      switchAccount: (id: string) =>
        change({ activeAccountId: id, user: account.savedAccounts.find((saved) => saved.id === id)?.user ?? null }),
      removeAccount: (removed: string) => {
        // Signing out first clears the active account if it is the removed one. `tell` therefore
        // runs twice.
        signOut((id) => id === removed);
        return change({ savedAccounts: account.savedAccounts.filter(({ id }) => id !== removed) });
      },
    },
  };
}

import { setTimeout as delay } from 'node:timers/promises';
import type { GraphActivationStatus, LegalBootstrap } from '../../../common/case.ts';
import { requireText } from '../record/required.ts';
import {
  accountChanged,
  prepareAccountCommit,
  reloadAccountsWhenIdle,
  withAccountCommit,
} from '../owners/account-changes.ts';
import type { FirmAccount } from '../account/case-account.ts';
import { type CaseSide, requireFirm } from '../owners/case-side.ts';
import { activationStatus, enableCaseGraph, restartForGraphActivation } from '../owners/graph-activation.ts';

/** What pages ask of the account and its case graph. It is answered also while the account changes. */
export interface AccountActions {
  bootstrap(): Promise<LegalBootstrap>;
  getGraphActivationStatus(): Promise<GraphActivationStatus>;
  enableCaseGraph(): Promise<GraphActivationStatus>;
  restartForGraphActivation(): Promise<void>;
  beginBrowserLogin(accountId?: string): Promise<LegalBootstrap>;
  cancelBrowserLogin(): Promise<LegalBootstrap>;
  openUserCenter(): Promise<void>;
  logout(): Promise<LegalBootstrap>;
  logoutAll(): Promise<LegalBootstrap>;
  switchAccount(accountId: string): Promise<LegalBootstrap>;
  removeAccount(accountId: string): Promise<LegalBootstrap>;
  refreshAccount(): Promise<LegalBootstrap>;
}

export function accountActions(side: CaseSide): AccountActions {
  const answer = () => bootstrap(side);
  /** Nothing can start before the changes that are under way, and an answer tells how all stands after it. */
  const change = (action: (firm: FirmAccount) => unknown) => async () => {
    await action(requireFirm(side));
    return answer();
  };
  const beforeCommit = () => prepareAccountCommit(side);
  return {
    bootstrap: answer,
    getGraphActivationStatus: () => activationStatus(side),
    enableCaseGraph: () => enableCaseGraph(side),
    restartForGraphActivation: () => restartForGraphActivation(side),

    beginBrowserLogin: (accountId) => {
      const expected = accountId === undefined ? undefined : requireAccountId(accountId);
      return change((firm) => firm.beginBrowserLogin(beforeCommit, expected))();
    },
    openUserCenter: async () => requireFirm(side).openUserCenter(),
    switchAccount: (accountId) => change((firm) => firm.switchAccount(requireAccountId(accountId), beforeCommit))(),
    removeAccount: (accountId) =>
      change((firm) => withAccountCommit(side, () => firm.removeAccount(requireAccountId(accountId))))(),
    // Without a service nobody is signed in, so there is nothing to end.
    cancelBrowserLogin: side.firm ? change((firm) => firm.cancelBrowserLogin()) : answer,
    logout: side.firm
      ? change(async (firm) => {
          await withAccountCommit(side, () => firm.logout());
          // The first notice came while the cases were still held up.
          accountChanged(side);
        })
      : answer,
    logoutAll: side.firm ? change((firm) => withAccountCommit(side, () => firm.logout(true))) : answer,
    refreshAccount: side.firm
      ? change(async (firm) => {
          await reloadAccountsWhenIdle(side, { patient: true });
          await firm.refreshAccount();
        })
      : answer,
  };
}

function requireAccountId(value: unknown): string {
  return requireText(value, '账号 ID', 200).trim();
}

const UNTIL_CHANGED_MS = 50;

/** All that a page needs to begin with the cases. The account may change while they are listed: then once more. */
async function bootstrap({ account, owners, gate }: CaseSide): Promise<LegalBootstrap> {
  for (;;) {
    const { ownerId } = account;
    const { count } = owners.lifecycle;
    const isStale = () => account.ownerId !== ownerId || owners.lifecycle.count !== count;
    try {
      const { store } = await owners.current();
      const matters = await store.list();
      if (!isStale()) return { account: account.snapshot, matters };
    } catch (error) {
      // The cases of whoever was signed in are being closed for the next one.
      if (gate.busy) await delay(UNTIL_CHANGED_MS);
      else if (!isStale()) throw error;
    }
  }
}

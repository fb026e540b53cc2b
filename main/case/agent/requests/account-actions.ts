import type { GraphActivationStatus, LegalBootstrap } from '../../../../common/case.ts';
import { isManagedMode } from '../../../store/managed-mode.ts';
import type { CaseSide } from '../case-side.ts';
import { activationStatus, enableCaseGraph, restartForGraphActivation } from '../graph-activation.ts';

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
  const refuse = async (): Promise<never> => {
    if (!isManagedMode()) throw new Error('尚未配置账号服务');
    const inChinese = side.application.state.language === 'zh-CN';
    throw new Error(
      inChinese
        ? '当前版本尚不支持登录事务所账号。'
        : 'Signing in to a firm account is not available in this version yet.',
    );
  };
  return {
    bootstrap: answer,
    getGraphActivationStatus: () => activationStatus(side),
    enableCaseGraph: () => enableCaseGraph(side),
    restartForGraphActivation: () => restartForGraphActivation(side),

    beginBrowserLogin: refuse,
    openUserCenter: refuse,
    switchAccount: refuse,
    removeAccount: refuse,
    // Nobody is signed in, so there is nothing to end.
    cancelBrowserLogin: answer,
    logout: answer,
    logoutAll: answer,
    refreshAccount: answer,
  };
}

/** All that a page needs to begin with the cases. The account may change while they are listed: then once more. */
async function bootstrap({ account, owners }: CaseSide): Promise<LegalBootstrap> {
  for (;;) {
    const { ownerId } = account;
    const { count } = owners.lifecycle;
    const isStale = () => account.ownerId !== ownerId || owners.lifecycle.count !== count;
    try {
      const { store } = await owners.current();
      const matters = await store.list();
      if (!isStale()) return { account: account.snapshot, matters };
    } catch (error) {
      if (!isStale()) throw error;
    }
  }
}

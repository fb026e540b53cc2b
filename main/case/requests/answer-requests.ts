import type { ShellWindow } from '@corvelane/desktop-shell';
import { type CaseAccess, caseRequests } from '../../../common/requests/case.ts';
import type { Actions } from '../../../common/requests/request.ts';
import { reloadAccountsWhenIdle } from '../owners/account-changes.ts';
import { type CaseRequest, type CaseSide, humanActor } from '../owners/case-side.ts';
import { accountActions } from './account-actions.ts';
import { caseActions } from './case-actions.ts';

/** One function for each request about cases. It is given the window that asks. */
export type CaseAnswers = Actions<typeof caseRequests, [ShellWindow]>;

type Name = keyof CaseAnswers;
type Answer = (window: ShellWindow, ...args: unknown[]) => unknown;
type CaseAction = (request: CaseRequest, ...args: unknown[]) => unknown;

export function createCaseAnswers(side: CaseSide): CaseAnswers {
  const answers = new Map<string, Answer>();
  for (const [name, action] of Object.entries(accountActions(side))) {
    answers.set(name, (_window, ...args) => (action as (...args: unknown[]) => unknown)(...args));
  }
  for (const [name, action] of Object.entries(caseActions(side))) {
    answers.set(name, forOwner(side, caseRequests[name as Name].access, action as CaseAction));
  }
  return Object.fromEntries(answers) as unknown as CaseAnswers;
}

/**
 * Runs a request for the owner who was there when it began. The account may change while it waits: then nobody gets an
 * answer about another's cases, though the work stands.
 */
function forOwner(side: CaseSide, access: CaseAccess, action: CaseAction): Answer {
  const { account, gate, owners } = side;
  return async (window, ...args) => {
    gate.assertOpen();
    assertNoRestart(side);
    await reloadAccountsWhenIdle(side);
    const { ownerId } = account;
    const assertSameOwner = () => {
      if (account.ownerId !== ownerId) throw new Error('案件账号已切换，请重新操作');
    };
    const owner = await owners.current();
    assertSameOwner();
    assertNoRestart(side);
    gate.assertOpen();
    const leave = access === 'writing' ? gate.enterMutation() : undefined;
    try {
      const answer = await owner.store.withActor(humanActor(account), () => action({ window, owner }, ...args));
      assertSameOwner();
      return answer;
    } finally {
      leave?.();
    }
  };
}

function assertNoRestart({ isRestarting }: CaseSide): void {
  if (isRestarting) throw new Error('正在保存草稿并重启，请稍后操作案件。');
}

/*
 * Drives the case side that openCaseSide assembles, and the account gate and lifecycle steps on
 * their own. Where something must still be under way, a local variable holds the function that
 * ends it, so a test can change the account or ask for more in between and then let it go. Most
 * expectations are therefore about a moment, and the order of the lines is part of each test.
 */
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { GraphActivationStatus } from '../../../common/case.ts';
import { withNativeDialog } from '../../services/native-dialogs.ts';
import type { CaseGraphOpener } from '../record/case-graph.ts';
import { AccountMutationGate } from '../account/account-mutation-gate.ts';
import { type CaseAccount, createLocalAccount } from '../account/case-account.ts';
import { LifecycleSteps } from './lifecycle-steps.ts';
import { openCaseSide } from '../testing/open-case-side.ts';

test('Each owner sees only the own cases, also when the account changes during a request', async () => {
  // The mapped type takes off `readonly`, so the test can sign in another owner by writing to the
  // very object that the case side was given.
  const account: { -readonly [Key in keyof CaseAccount]: CaseAccount[Key] } = createLocalAccount();
  const { legal, shell } = await openCaseSide({ account });
  const { id } = await legal.project('case');
  let choose = (_path: undefined) => {};
  const chooseFolder = vi.spyOn(shell, 'chooseFolder').mockReturnValue(new Promise((resolve) => (choose = resolve)));
  const importing = legal.importFiles(id, undefined, true);
  // The account may change only once the import waits at the dialog; changed sooner, the whole
  // request could run for the other owner and prove nothing.
  await vi.waitFor(() => expect(chooseFolder).toHaveBeenCalled());
  account.ownerId = 'account:other';
  choose(undefined);
  await expect(importing).rejects.toThrow('案件账号已切换，请重新操作');
  expect((await legal.bootstrap()).matters).toEqual([]);
  await expect(legal.get(id)).rejects.toThrow('案件不存在');
  // Going back to the first owner shows that the refusals came from the account and that the case
  // was kept.
  account.ownerId = 'local';
  expect(await legal.get(id)).toMatchObject({ id });
});

test('Cases that could not be opened are opened as soon as they can be', async () => {
  const { legal, folder } = await openCaseSide();
  // The folder of all cases can't be made while a file has its name.
  const root = join(dirname(dirname(folder)), 'legal');
  await writeFile(root, '');
  await expect(legal.list()).rejects.toThrow();
  expect((await legal.getGraphActivationStatus()).error).toBeTruthy();
  // OwnerContexts drops an opening that failed, so the next list opens anew in the same run, and
  // the success clears the error that the status showed.
  await rm(root);
  expect(await legal.list()).toEqual([]);
  expect((await legal.getGraphActivationStatus()).error).toBeUndefined();
});

test('A change of the account waits for what writes, lets nothing new begin, and gives up in the end', async () => {
  const gate = new AccountMutationGate();
  const checkReady = vi.fn();
  const leave = gate.enterMutation();
  const changing = gate.acquire(checkReady, 1000);
  // This is thrown in the same turn in which `acquire` was called, so no change of a case can slip
  // in before the wait begins.
  expect(() => gate.enterMutation()).toThrow('账号正在切换，请稍后操作案件。');
  await expect(gate.acquire(checkReady)).rejects.toThrow('账号正在切换，请稍后重试。');
  leave();
  // Leaving twice counts once: the number of active mutations below is 0, not -1.
  leave();
  const release = await changing;
  expect([checkReady.mock.calls.length, gate.activeMutations, gate.busy]).toEqual([2, 0, true]);
  release();

  // This mutation is never left, so the limit of 10 runs out. That `busy` is false afterwards
  // shows that it tells of a change of account, not of mutations.
  gate.enterMutation();
  await expect(gate.acquire(checkReady, 10)).rejects.toThrow('等待案件写入完成超时，账号未切换；请稍后重试。');
  expect(gate.busy).toBe(false);
});

test('A step that failed is tried again by the next who needs it', async () => {
  const steps = new LifecycleSteps();
  let isAway = true;
  const step = vi.fn(async () => {
    if (isAway) throw new Error('the drive is away');
  });
  steps.add(step);
  // The catch is attached at once to both waits, so neither rejection goes unhandled, and each
  // turns into its message.
  const waiting = [steps.completed(), steps.completed()].map((wait) => wait.catch((error: Error) => error.message));
  expect(await Promise.all(waiting)).toEqual(['the drive is away', 'the drive is away']);
  // Each of the two waits ran the step for itself; the second didn't just inherit the failure of
  // the first.
  expect(step).toHaveBeenCalledTimes(2);
  isAway = false;
  await steps.completed();
  await steps.completed();
  // Two failures and one success make three calls; the last wait found the step done and added
  // none.
  expect(step).toHaveBeenCalledTimes(3);
});

test('The case graph is asked for when nothing runs, and the restart is given up when something begins', async () => {
  const state: GraphActivationStatus = { ownerId: 'local', enabled: false, needsRestart: false, canEnable: true };
  const graphs: CaseGraphOpener = {
    prepareGraphActivation: async () => false,
    getGraphActivationState: async () => state,
    requestGraphActivation: async () => Object.assign(state, { needsRestart: true, canEnable: false }),
    caseGraphEnabled: async () => false,
    open: () => {
      throw new Error('There is no graph yet.');
    },
  };
  // Called in the middle of a restart, between its start and the `assertReady` that decides
  // whether it goes on; each part of the test puts in what should begin there.
  let begin = () => {};
  const { bridge, folder, legal, published } = await openCaseSide({
    graphs,
    restartForActivation: async (assertReady) => {
      await expect(legal.list()).rejects.toThrow('正在保存草稿并重启，请稍后操作案件。');
      begin();
      await assertReady();
    },
  });
  await legal.project('case');
  await expect(legal.restartForGraphActivation()).rejects.toThrow('当前没有待生效的办理图启用请求。');

  let close = () => {};
  const openDialog = () => withNativeDialog(() => new Promise<void>((resolve) => (close = resolve)));
  const isOpen = '请先关闭文件选择、保存或确认对话框，再启用办理图。';
  const dialog = openDialog();
  await expect(legal.enableCaseGraph()).rejects.toThrow(isOpen);
  expect((await legal.getGraphActivationStatus()).blockedReason).toBe(isOpen);
  // Where the graph is in use, nobody has to close anything to switch it on.
  Object.assign(state, { enabled: true });
  expect((await legal.getGraphActivationStatus()).blockedReason).toBeUndefined();
  Object.assign(state, { enabled: false });
  close();
  await dialog;

  // The request writes to the shared `state`, so from here on a restart is due, which was refused
  // above.
  expect(await legal.enableCaseGraph()).toMatchObject({ needsRestart: true });
  expect(published.at(-1)).toMatchObject(['onGraphActivationChanged', { needsRestart: true }]);
  let late: Promise<void> | undefined;
  // The dialog opens only after the restart has begun, so it is `assertReady` that must notice it.
  begin = () => void (late = openDialog());
  await expect(legal.restartForGraphActivation()).rejects.toThrow(isOpen);
  close();
  await late;
  // The restart that was given up has let the cases go again; during it the same call was refused.
  expect(await legal.list()).toHaveLength(1);

  // Now nothing begins, the restart goes through, and the cases stay shut for the rest of the
  // test.
  begin = () => undefined;
  await legal.restartForGraphActivation();
  await bridge.close();
  await expect(bridge.forPath(folder)).rejects.toThrow('暂不能修改案件');
  await expect(legal.list()).rejects.toThrow('正在保存草稿并重启');
});

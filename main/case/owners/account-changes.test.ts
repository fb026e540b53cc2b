/*
 * Tests what happens to cases when the account on a shared device changes. The helper signs in the
 * first of two users against a test service; the tests then switch, refuse or sign out through the
 * same requests that windows make. They cover the separation of owners over one folder, the
 * refusal while work is going on, and a service that does not answer.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { onThisMachine } from '../../../tests/support/busy-machine.ts';
import { firmUser } from '../../../tests/support/managed-service.ts';
import { createSession } from '../../threads/sessions.ts';
import { caseGraph } from '../graph/open-case-graph.ts';
import { openFirm } from '../account/testing/open-firm.ts';
import { openCaseSide } from '../testing/open-case-side.ts';

/** A device that two people of the firm share; the first of them is signed in. */
async function openShared() {
  const firm = await openFirm({ users: [firmUser('lin'), firmUser('wang')] });
  const client = firm.restart();
  const opened = await openCaseSide({ firm: client, graphs: caseGraph });
  // Starting the browser login does not by itself show that it succeeded, so this polls until the
  // account reports success.
  const signIn = async () => {
    await opened.legal.beginBrowserLogin();
    await vi.waitFor(async () => expect((await opened.legal.bootstrap()).account.authorization.status).toBe('success'));
  };
  await signIn();
  return { ...opened, ...firm, client, signIn };
}

test('Two people who open the same folder never see each other’s cases', async () => {
  vi.stubEnv('CORVELANE_CASE_GRAPH_ENABLED', '1');
  const { legal, service, folder, published, signIn, application, driver } = await openShared();
  // A session has to exist for the switch to have something to reload, which is checked below.
  await createSession(application, { workspaceId: 'case' });
  await writeFile(join(folder, '合同.txt'), '货款五万元。');
  const { id } = await legal.project('case');
  const matter = await legal.syncFiles(id);
  const [file] = matter.files!;
  const anchorId = matter.documents[0]!.anchors[0]!.id;
  await legal.graphGrant(id, { scope: 'case', nodeIds: [] });

  // Drops the events of the first sign-in, so that the count below concerns the second one alone.
  published.length = 0;
  service.signIn = 'other-user';
  await signIn();
  // Keeps the flag of the account events, for example `[true, false]`. More than one event may
  // come, but `accountChanged` sets the flag only when the owner differs from the one last
  // observed.
  const owners = published.flatMap(([event, payload]) =>
    event === 'onAccountChanged' ? [(payload as { ownerChanged: boolean }).ownerChanged] : [],
  );
  expect(owners.filter(Boolean)).toHaveLength(1);
  // Its model was given to whoever was signed in before.
  await vi.waitFor(() => expect(driver.calls.some(([name]) => name === 'reloadSession')).toBe(true));
  expect((await legal.bootstrap()).matters).toEqual([]);
  // The same folder gives the second person a case of their own, with another id.
  const theirs = await legal.project('case');
  expect(theirs.id).not.toBe(id);
  expect((await legal.list()).map((entry) => entry.id)).toEqual([theirs.id]);
  const ref = { fileId: file!.id, versionId: file!.currentVersionId };
  // The ids are real ones of the first owner's case. They are wrapped in functions so that an
  // attempt starts only when its turn comes and its rejection is awaited at once.
  for (const attempt of [
    () => legal.get(id),
    () => legal.previewFile(id, ref),
    () => legal.source(id, anchorId),
    () => legal.resolveHistoricalReference(id, { anchorId }),
  ]) {
    await expect(attempt()).rejects.toThrow();
  }

  let isSwitching = true;
  // `finally` clears the flag on failure too, so the loop below ends either way and the later
  // `await switching` reports the error.
  const switching = legal.switchAccount('lin').finally(() => (isSwitching = false));
  // Windows ask on at every step of it, and would show a refusal for good.
  while (isSwitching) await legal.bootstrap();
  await switching;
  expect((await legal.list()).map((entry) => entry.id)).toEqual([id]);
  // What agents were granted ended when its owner left.
  expect(await legal.graphGrants(id)).toEqual([]);
  await legal.logout();
  expect((await legal.bootstrap()).matters).toEqual([]);
  expect((await legal.getGraphActivationStatus()).blockedReason).toBe('请先登录，再启用办理图。');
});

test('While work goes on the account stays as it is, and the reason is told', async () => {
  const { legal, application, client, shell, folder, service } = await openShared();
  const { id } = await legal.project('case');
  await writeFile(join(folder, '合同.txt'), '货款五万元。');
  const [file] = (await legal.syncFiles(id)).files!;
  // Taken now, to show at the end that the refused attempts left the owner in place.
  const { ownerId } = client;
  const isBusy = '请等待材料处理或取消正在运行的任务后再切换账号';

  const { state } = application;
  // One running thread in every workspace is enough to make the account busy; the state is put
  // back before the second half.
  const running = { id: 'thread', title: '', updatedAt: '', status: 'running' };
  const workspaces = state.workspaces.map((workspace) => ({ ...workspace, sessions: [running] }));
  Object.assign(application, { state: { ...state, workspaces } });
  await expect(legal.logoutAll()).rejects.toThrow(isBusy);
  await expect(legal.switchAccount('lin')).rejects.toThrow(isBusy);
  service.signIn = 'other-user';
  // Here the refusal does not reject the call: it shows up later as the client's authorization
  // error.
  await legal.beginBrowserLogin();
  await vi.waitFor(() => expect(client.authorization).toEqual({ status: 'error', message: isBusy }));
  Object.assign(application, { state });

  let choose = (_path: undefined) => {};
  // The promise's executor runs at once, so `choose` settles the dialog from here on. Until then
  // the copy stays open.
  const dialog = new Promise<undefined>((resolve) => (choose = resolve));
  const chooseSave = vi.spyOn(shell, 'chooseSavePath').mockReturnValue(dialog);
  const copying = legal.copyFile(id, { fileId: file!.id, versionId: file!.currentVersionId });
  // Signing out before the dialog is open might find no work in progress.
  await vi.waitFor(() => expect(chooseSave).toHaveBeenCalled());
  await expect(legal.logout()).rejects.toThrow('等待案件写入完成超时，账号未切换；请稍后重试。');
  // No path means that the dialog was cancelled, and the copy then gives null.
  choose(undefined);
  expect(await copying).toBeNull();
  expect([client.ownerId, (await legal.list()).length]).toEqual([ownerId, 1]);
  await legal.logout();
  expect(client.ownerId).toBe('local');
});

test('A service that never answers holds up neither the cases nor the sign-out', async () => {
  const { legal, service, client } = await openShared();
  await legal.project('case');
  await service.goAway('hang');
  // The measured time covers both the listing and the sign-out.
  const start = performance.now();
  expect(await legal.list()).toHaveLength(1);
  await legal.logout();
  expect(performance.now() - start).toBeLessThan(onThisMachine(2000));
  // The sign-out is done on this device, while the revocation stays with the client until the
  // service can take it.
  expect(client.revocations).toHaveLength(1);
  await service.comeBack();
  // The attempt begun during the outage must have ended before the refresh that delivers the
  // revocation.
  await vi.waitFor(() => expect(client.revoking).toBe(false));
  await legal.refreshAccount();
  await vi.waitFor(() => expect(service.revoked).toHaveLength(1));
});

/*
 * Checks which tools an agent may call under a case's execution policy, how stages are entered and
 * released, and when running agents are stopped. Each test opens a case through `openPolicy`,
 * drives the service, then compares the stored record and the published matters with what is
 * expected. The service keeps the policies in force in memory beside the store, so it matters
 * whether it has read a case before the record changes.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { ExecutionPolicy } from '../../../../common/case.ts';
import { openCase } from '../../testing/open-case.ts';
import { AgentExecutionPolicyService, StageConfirmationRequired } from './execution-policy.ts';

/**
 * Without `policy` the record stays as `openCase` left it. Otherwise the given fields override a
 * free yolo policy at revision 3, written before the service exists, so its first read believes
 * them.
 */
async function openPolicy(policy?: Partial<ExecutionPolicy>) {
  const { id, store, files, published } = await openCase();
  if (policy) {
    await store.mutate(id, (matter) => {
      matter.executionPolicy = { mode: 'yolo', commandPermission: 'any', revision: 3, ...policy };
    });
  }
  const service = new AgentExecutionPolicyService(store, files.publish);
  // `policy` reads the stored record, not what the service holds in memory, so the tests see what
  // was really saved.
  return { id, store, service, published, policy: async () => (await store.get(id)).executionPolicy };
}

const active = { id: 'a', title: '证据梳理' };
const pending = { id: 'b', title: '文书起草', requestedBy: 'run', requestedAt: '2027-01-01T00:00:00.000Z' };

// The third column is a part of the expected message, since `toThrow` with a string looks for a
// substring; undefined means that every tool passes.
test.each<[string, Partial<ExecutionPolicy> | undefined, string | undefined]>([
  ['never restricted', undefined, undefined],
  ['read only', { commandPermission: 'read-only' }, '当前案件只允许读取'],
  [
    'read only with a stage',
    { mode: 'collaborative', commandPermission: 'read-only', activeStage: active },
    '只允许读取',
  ],
  ['collaborative without a stage', { mode: 'collaborative' }, '协作模式须先调用 case_stage_enter'],
  ['collaborative in a stage', { mode: 'collaborative', activeStage: active }, undefined],
  [
    'waiting for a stage',
    { mode: 'collaborative', activeStage: active, pendingStage: pending },
    '等待律师放行阶段：文书起草',
  ],
])('What a case allows an agent: %s', async (_name, policy, refusal) => {
  const { id, service } = await openPolicy(policy);
  // Reading tools and the entry into a stage must pass in every row, or an agent without a stage
  // could never open one.
  for (const tool of ['read', 'case_search', 'case_node_read', 'case_stage_enter']) await service.assertTool(id, tool);
  for (const tool of ['bash', 'save_result', 'case_graph_apply', 'tool_of_an_extension']) {
    const call = service.assertTool(id, tool);
    if (refusal === undefined) await call;
    else await expect(call).rejects.toThrow(refusal);
  }
});

test('In collaborative mode the first stage begins at once, and each further one when the lawyer releases it', async () => {
  const { id, service, policy, published } = await openPolicy();
  await service.enterStage(id, 'run', 'x', '阅卷');
  await service.enterStage(id, 'run', 'a', '证据梳理');
  // Revision 2 counts both entries: in yolo mode the second stage replaces the first without
  // waiting.
  expect(await policy()).toEqual({ mode: 'yolo', commandPermission: 'any', revision: 2, activeStage: active });

  await service.update(id, { mode: 'collaborative', commandPermission: 'any' });
  await service.enterStage(id, 'run', 'a', '证据梳理');
  const waits = service.enterStage(id, 'run', 'b', '文书起草');
  // The rejected call has still saved its request: the update made revision 3, entering the open
  // stage again changed nothing, and the waiting stage made 4.
  await expect(waits).rejects.toThrow(StageConfirmationRequired);
  expect(await policy()).toMatchObject({
    revision: 4,
    activeStage: active,
    pendingStage: { id: 'b', requestedBy: 'run' },
  });
  // The stage that waits is named, not the one that is asked for now.
  await expect(service.enterStage(id, 'run', 'c', '庭审准备')).rejects.toThrow('“文书起草”待律师放行');
  expect(published.at(-1)?.executionPolicy?.pendingStage?.id).toBe('b');

  await expect(service.approveStage(id, 'c')).rejects.toThrow('待确认阶段已变化，请刷新后重试');
  await service.approveStage(id, 'b');
  expect(await policy()).toEqual({
    mode: 'collaborative',
    commandPermission: 'any',
    revision: 5,
    activeStage: { id: 'b', title: '文书起草' },
  });
  await expect(service.approveStage(id, 'b')).rejects.toThrow('待确认阶段已变化');
  await expect(service.enterStage(id, 'run', 'a', ' ')).rejects.toThrow('阶段标识或名称无效');
  // One character over the limit of 300.
  await expect(service.enterStage(id, 'run', 'a', '阶'.repeat(301))).rejects.toThrow('阶段标识或名称无效');
});

test('A release that could not be saved releases nothing', async () => {
  const { id, store, service } = await openPolicy({
    mode: 'collaborative',
    activeStage: active,
    pendingStage: pending,
  });
  // The action runs on a clone and then the save fails, so the service has already put the release
  // in force in memory while the stored case still has its waiting stage. The service must take
  // that back.
  vi.spyOn(store, 'mutate').mockImplementationOnce(async (_, action) => {
    await action(structuredClone(await store.get(id)));
    throw new Error('The disk is full.');
  });
  await expect(service.approveStage(id, pending.id)).rejects.toThrow('The disk is full.');
  await expect(service.assertTool(id, 'bash')).rejects.toThrow('等待律师放行阶段');
});

test('What an agent writes into the stored case changes nothing that it may do', async () => {
  const { id, store, service, policy, published } = await openPolicy({ commandPermission: 'read-only' });
  const release = service.register(id, 'run', () => undefined);
  // This call also makes the service hold the read-only policy. Had the record been changed before
  // any read, the change would have been believed.
  await expect(service.assertTool(id, 'bash')).rejects.toThrow('只允许读取');
  const tamper = () =>
    store.mutate(id, (matter) => {
      matter.executionPolicy = { mode: 'yolo', commandPermission: 'any', revision: 9 };
    });
  await tamper();
  await expect(service.assertTool(id, 'bash')).rejects.toThrow('只允许读取');
  expect((await policy())?.commandPermission).toBe('read-only');
  expect(published.at(-1)?.executionPolicy?.commandPermission).toBe('read-only');
  // Also by the last command of its run: the next start would believe the record.
  await tamper();
  release();
  // `release` doesn't wait for the check that it starts, so the restored record has to be polled
  // for.
  await vi.waitFor(async () => expect((await policy())?.commandPermission).toBe('read-only'));
});

test('Only a tighter policy stops the agents of the case, and no other', async () => {
  const { id, service, policy } = await openPolicy({
    mode: 'collaborative',
    activeStage: active,
    pendingStage: pending,
  });
  const stopped = vi.fn<(run: string) => unknown>();
  const release = service.register(id, 'done', () => stopped('done'));
  // This abort rejects and the next one throws at once. Both are registered ahead of `running`,
  // which must be stopped all the same.
  service.register(id, 'failing', () => Promise.reject(new Error('already gone')));
  service.register(id, 'broken', () => {
    throw new Error('broken');
  });
  service.register(id, 'running', () => stopped('replaced'));
  // The same run id again: the later registration takes the place of the earlier.
  service.register(id, 'running', () => stopped('running'));
  service.register('another-case', 'other', () => stopped('other'));
  release();

  await service.update(id, { mode: 'yolo', commandPermission: 'any' });
  // Aborts are started with `setImmediate`, so without this turn a wrong one would go unnoticed.
  await nextTurn();
  // Leaving collaborative mode drops the waiting stage, and the active one stays.
  expect(await policy()).toEqual({ mode: 'yolo', commandPermission: 'any', revision: 4, activeStage: active });
  expect(stopped).not.toHaveBeenCalled();

  await service.update(id, { mode: 'yolo', commandPermission: 'read-only' });
  await nextTurn();
  await nextTurn();
  expect(stopped.mock.calls).toEqual([['running']]);
  const unknown = { mode: 'free', commandPermission: 'any' } as unknown as ExecutionPolicy;
  await expect(service.update(id, unknown)).rejects.toThrow('执行策略无效');
});

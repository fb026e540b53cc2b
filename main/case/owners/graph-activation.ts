import type { GraphActivationStatus } from '../../../common/case.ts';
import { hasNativeDialog } from '../../services/native-dialogs.ts';
import type { CaseSide } from './case-side.ts';
import { graphOwnerRoot } from './owner-context.ts';

/** Why the case graph can't be switched on at this moment. Never waits. */
function activationBlocker(side: CaseSide, ignoreOwnRestart = false): string | undefined {
  if (!ignoreOwnRestart && (side.isRequestingGraph || side.isRestarting)) return '正在保存启用状态或准备重启。';
  // Whoever misses the own graph when a sign-in has ended would switch on another one, which is nobody's.
  if (side.firm && !side.firm.snapshot.user) return '请先登录，再启用办理图。';
  if (hasNativeDialog()) return '请先关闭文件选择、保存或确认对话框，再启用办理图。';
  if (hasRunningThread(side) || hasBusyWorkflow(side)) return '请先等待或停止正在运行的 Agent 任务，再启用办理图。';
  if (side.importCount > 0 || side.gate.activeMutations > 0) return '案件正在保存、导入或更新，请完成后重试。';
  return undefined;
}

export function hasRunningThread({ application }: CaseSide): boolean {
  return application.state.workspaces.some(({ sessions }) => sessions.some(({ status }) => status === 'running'));
}

export function hasBusyWorkflow({ owners }: CaseSide): boolean {
  return owners.ready.some(({ workflow }) => workflow.busy);
}

export async function activationStatus(side: CaseSide): Promise<GraphActivationStatus> {
  for (;;) {
    const { ownerId } = side.account;
    const state = await activationState(side, ownerId);
    if (side.account.ownerId !== ownerId) continue;
    const isDone = state.enabled && !state.needsRestart;
    // While the cases are moved, that is the reason, and not the requests that wait for it.
    const blockedReason = state.blockedReason ?? (isDone ? undefined : activationBlocker(side));
    const error = side.owners.failureOf(ownerId);
    return {
      ...state,
      ...(blockedReason !== undefined && { canEnable: false, blockedReason }),
      ...(error !== undefined && { error }),
    };
  }
}

async function activationState({ graphs, root }: CaseSide, ownerId: string): Promise<GraphActivationStatus> {
  if (graphs) return graphs.getGraphActivationState(graphOwnerRoot(root, ownerId), ownerId);
  const blockedReason = '当前版本尚不支持办理图。';
  return { ownerId, enabled: false, needsRestart: false, canEnable: false, blockedReason };
}

/** Tells the windows how the present owner's graph stands. */
export async function publishActivation(side: CaseSide): Promise<GraphActivationStatus> {
  const status = await activationStatus(side);
  if (status.ownerId === side.account.ownerId) side.publish('onGraphActivationChanged', status);
  return status;
}

/** Notes that the owner wants the graph; the next start of the program makes it. */
export async function enableCaseGraph(side: CaseSide): Promise<GraphActivationStatus> {
  const blocker = activationBlocker(side);
  if (blocker !== undefined) throw new Error(blocker);
  const { ownerId } = side.account;
  if (!side.graphs) throw new Error((await activationStatus(side)).blockedReason);
  side.isRequestingGraph = true;
  try {
    await side.graphs.requestGraphActivation(graphOwnerRoot(side.root, ownerId), ownerId);
  } finally {
    side.isRequestingGraph = false;
  }
  if (side.account.ownerId !== ownerId) throw new Error('账号已切换，未启用新账号的办理图。');
  return publishActivation(side);
}

/** Saves everything and starts the program anew, unless something comes in between: then all goes on as before. */
export async function restartForGraphActivation(side: CaseSide): Promise<void> {
  const { ownerId } = side.account;
  const status = await activationStatus(side);
  if (!status.needsRestart) throw new Error('当前没有待生效的办理图启用请求。');
  if (status.blockedReason !== undefined) throw new Error(status.blockedReason);
  side.isRestarting = true;
  try {
    await publishActivation(side);
    await side.restart(() => {
      if (side.account.ownerId !== ownerId) throw new Error('账号已切换，已取消自动重启。');
      const blocker = activationBlocker(side, true);
      if (blocker !== undefined) throw new Error(blocker);
    });
  } catch (error) {
    side.isRestarting = false;
    side.owners.isClosed = false;
    // Without it a folder is looked at when its case is next asked for.
    void watchAgain(side).catch(() => undefined);
    await publishActivation(side);
    throw error;
  }
}

/** The folders were let go when the case side closed for the restart. */
async function watchAgain({ account, owners, watchers }: CaseSide): Promise<void> {
  const owner = owners.get(account.ownerId);
  if (!owner) return;
  for (const { id } of await owner.store.list()) watchers.watch(await owner.store.get(id), owner.files);
}

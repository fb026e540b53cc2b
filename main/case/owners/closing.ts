import type { CaseSide } from './case-side.ts';
import { hasBusyWorkflow, hasRunningThread } from './graph-activation.ts';

const DRAIN_TIMEOUT_MS = 15_000;

/** Lets go of every owner's cases; the next need opens them anew. `revoke` takes the rights that agents were given. */
export async function closeGraphs(side: CaseSide, revoke: boolean): Promise<void> {
  const { watchers, owners, bindings, openGraphs } = side;
  watchers.close();
  const closing = [...openGraphs].map(async (graph) => {
    await graph.close(revoke);
    openGraphs.delete(graph);
  });
  const results = await Promise.allSettled(closing);
  owners.clear();
  bindings.clear();
  const failure = results.find((result) => result.status === 'rejected');
  if (failure) throw failure.reason;
  owners.lifecycle.forgetFailure();
}

/** Ends the work on cases for good. When writing takes too long it fails, and the writing goes on. */
export async function closeCaseSide(side: CaseSide): Promise<void> {
  side.owners.isClosed = true;
  side.watchers.close();
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_resolve, reject) => {
    const error = new Error('案件写入尚未完成，已保留窗口；请稍后重试重启。');
    timer = setTimeout(() => reject(error), DRAIN_TIMEOUT_MS);
  });
  await Promise.race([drain(side), late]).finally(() => clearTimeout(timer));
  await side.owners.lifecycle.settled();
  await closeGraphs(side, false);
}

async function drain({ owners }: CaseSide): Promise<void> {
  await owners.settled();
  await Promise.all(
    owners.ready.map(async ({ workflow, files, store }) => {
      await workflow.abortAll();
      await files.drain();
      await store.drain();
    }),
  );
}

/** Fails while something runs that a change of the account would take the case away from. */
export async function checkSwitch(side: CaseSide): Promise<void> {
  if (side.isRequestingGraph || side.isRestarting) throw new Error('办理图启用或重启正在进行，请稍后切换账号。');
  const isBusy = async () => {
    if (side.importCount > 0 || hasRunningThread(side)) return true;
    await side.owners.settled();
    return hasBusyWorkflow(side);
  };
  if (await isBusy()) throw new Error('请等待材料处理或取消正在运行的任务后再切换账号');
}

export async function assertIdleForUpdate(side: CaseSide): Promise<void> {
  if (side.gate.busy || side.gate.activeMutations > 0) throw new Error('busy');
  await checkSwitch(side);
}

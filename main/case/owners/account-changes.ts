import { access } from 'node:fs/promises';
import { forgetErrors } from '../../store/errors.ts';
import { subscribe } from '../../store/publishing.ts';
import { reloadSessionsForWorkspace } from '../../store/session-commands.ts';
import { MatterStore } from '../record/matter-store.ts';
import { databasePath } from '../graph/database-path.ts';
import type { FirmAccount } from '../account/case-account.ts';
import { SIGN_IN_REQUIRED } from '../../../common/sign-in-required.ts';
import type { CaseSide } from './case-side.ts';
import { checkSwitch, closeGraphs } from './closing.ts';
import { hasBusyWorkflow, hasRunningThread } from './graph-activation.ts';
import { graphOwnerRoot } from './owner-context.ts';

/** After this long a service that was away may be asked again whether the stored accounts are right. */
const CHECKED_AGAIN_AFTER_MS = 10_000;

/** Lets the case side follow the firm's account for as long as the program runs; gives back the end of it. */
export function followAccount(side: CaseSide, firm: FirmAccount): () => void {
  firm.onChanged = () => accountChanged(side);
  let stop = () => {};
  // The first window is there before: neither the service nor the code that speaks to it holds it up.
  side.owners.beforeFirst = async () => {
    stop = subscribe(side.application, () => {
      reloadAccountsWhenIdle(side).catch(() => undefined);
    });
    await firm.reloadAtBoundary().catch(() => undefined);
  };
  return () => stop();
}

/** Tells the windows, and lets go of the cases of whoever was signed in before. */
export function accountChanged(side: CaseSide): void {
  const { ownerId } = side.account;
  const ownerChanged = ownerId !== side.observedOwner;
  if (ownerChanged) {
    side.observedOwner = ownerId;
    side.owners.lifecycle.add(async () => {
      await closeGraphs(side, true);
      await revokeDormantOwner(side, ownerId);
    });
    renewThreads(side).catch(console.error);
  }
  side.publish('onAccountChanged', { ownerChanged });
  if (side.account.snapshot.authorization.status === 'success') forgetErrors(side.application, SIGN_IN_REQUIRED);
}

/** Threads that stand open were given the model while nobody, or somebody else, was signed in. */
async function renewThreads({ application }: CaseSide): Promise<void> {
  for (const { id } of application.state.workspaces) await reloadSessionsForWorkspace(application, id);
}

/**
 * Takes over what other programs did to the stored accounts, where nothing would lose its owner by that. Called with
 * every published state, so the cheap questions come first.
 */
export async function reloadAccountsWhenIdle(side: CaseSide, { patient = false } = {}): Promise<void> {
  const { firm, gate, owners } = side;
  const isIdle = () =>
    !gate.busy &&
    gate.activeMutations === 0 &&
    side.importCount === 0 &&
    !side.isRequestingGraph &&
    !side.isRestarting &&
    !hasRunningThread(side);
  if (!firm || !isIdle()) return;
  if (!patient && Date.now() - firm.lastFailedCheck < CHECKED_AGAIN_AFTER_MS) return;
  await owners.settled();
  if (hasBusyWorkflow(side) || !isIdle()) return;
  const reloading = firm.reloadAtBoundary();
  // Cases can be worked on while the service is away: nobody waits for it twice.
  if (!patient && firm.lastFailedCheck > 0) reloading.catch(() => undefined);
  else await reloading;
}

/** Holds up all work on cases, so that the account can be changed; gives back what lets it go on. */
export async function prepareAccountCommit(side: CaseSide): Promise<() => void> {
  const release = await side.gate.acquire(() => checkSwitch(side));
  try {
    await side.firm?.reloadAtBoundary();
    await closeGraphs(side, true);
    return release;
  } catch (error) {
    release();
    throw error;
  }
}

export async function withAccountCommit(side: CaseSide, action: () => Promise<void>): Promise<void> {
  const release = await prepareAccountCommit(side);
  try {
    await action();
  } finally {
    release();
  }
}

/** Takes the rights that agents were given in the graph of an owner who has not been here since. */
async function revokeDormantOwner({ graphs, openGraphs, root }: CaseSide, ownerId: string): Promise<void> {
  const ownerRoot = graphOwnerRoot(root, ownerId);
  if (!graphs || !(await graphs.caseGraphEnabled(ownerRoot))) return;
  if (!(await isThere(databasePath(ownerRoot)))) return;
  const graph = graphs.open(ownerRoot, ownerId, () => false);
  openGraphs.add(graph);
  // Revoking takes its turn on the queue of each case.
  new MatterStore(ownerRoot, graph);
  await graph.close(true);
  openGraphs.delete(graph);
}

async function isThere(path: string): Promise<boolean> {
  try {
    await access(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    throw error;
  }
}

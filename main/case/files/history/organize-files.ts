/*
 * Plans a batch of moves, records it as pending and then carries the moves out one by one. The
 * recorded changes are what the carrying out and the recovery share: their status, staging path
 * and `published` mark tell how far each move got. When a move fails, the batch stops and goes
 * through the same recovery as after a crash. A batch that succeeds ends with one checkpoint for
 * all its moves, whose commit is then noted in the task.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readFile, rename } from 'node:fs/promises';
import { join, posix } from 'node:path';
import {
  currentVersion,
  type Matter,
  type OrganizationChange,
  type OrganizationTask,
} from '../../../../common/case.ts';
import { now } from '../../../../base/now.ts';
import { resolveExistingWorkspacePath } from '../../../../base/workspace-paths.ts';
import { patiently } from '../../../../base/patiently.ts';
import { flushFile } from '../../../../base/replace-file.ts';
import { requireId, requireText } from '../../record/required.ts';
import { exists, same } from '../../record/file-identity.ts';
import {
  destinationConflict,
  errorText,
  findFile,
  linkOrCopy,
  present,
  removeSecondName,
  validateRelative,
} from '../folder-entries.ts';
import { systemActor } from '../../record/system-actor.ts';
import { publishWorkingVersion } from '../working-copies.ts';
import type { FileTrail } from './file-trail.ts';
import { changeMove, changeTask, type FileHistoryState } from './history-state.ts';

/**
 * Moving files of the case folder to other places and names, without overwriting or losing one. Every file waits under a
 * hidden name beside its old place while it moves, and each step is on record before the next one begins, so that a
 * crash at any moment leaves a move that can be finished or taken back.
 */

export interface OrganizeOperation {
  fileId: string;
  /**
   * Relative to the project folder, with the file's new name at its end.
   */
  toPath: string;
}

export interface OrganizeContext {
  /** Names the call, so that repeating it does nothing. */
  commandId: string;
  title: string;
  /** The running task of the same agent turn, which takes these moves too. */
  taskId?: string;
  /**
   * With a run the task stays `running` after its batch, so that later calls can add to it;
   * `closeTask` or a recovery ends it.
   */
  runId?: string;
  sessionId?: string;
  origin?: string;
  /**
   * Asked again between the steps of each move, so it must give the present answer and not that of
   * the start.
   */
  cancelled?: () => boolean;
  /** Fails when the case's execution policy forbids moving files. */
  assertAllowed?: () => unknown;
}

/** The case and its folder. */
export async function projectFolder(history: FileTrail, id: string): Promise<{ matter: Matter; root: string }> {
  const matter = await history.store.get(id);
  if (matter.projectPath === undefined) throw new Error('案件尚未关联项目文件夹');
  return { matter, root: matter.projectPath };
}

/**
 * Gives back the task even when a move fails; the error is then found in its changes. It throws
 * for what is refused before the first move.
 */
export async function organize(
  history: FileTrail,
  id: string,
  operations: readonly OrganizeOperation[],
  context: OrganizeContext,
): Promise<OrganizationTask> {
  requireId(context.commandId);
  const title = requireText(context.title, '整理说明', 300);
  if (!Array.isArray(operations) || operations.length < 1 || operations.length > 500) {
    throw new Error('每批整理须包含 1 至 500 个文件');
  }
  const state = await history.load(id);
  // Covers the operations in their order, but not the title: the same moves under another title
  // still count as a repetition.
  const signature = createHash('sha256').update(JSON.stringify(operations)).digest('hex');
  const receipt = state.receipts.find(({ commandId }) => commandId === context.commandId);
  if (receipt && receipt.signature !== signature) throw new Error('整理调用标识已用于不同内容');
  // A repeated call gets the task as it stands now, whatever has become of the files since.
  if (receipt) return findTask(state, receipt.taskId);

  const { matter, root } = await projectFolder(history, id);
  await context.assertAllowed?.();
  const moves = await planMoves(matter, root, operations);
  if (moves.length === 0) throw new Error('文件已经在目标位置，无需整理');
  const task = context.taskId === undefined ? newTask(title, context, state.head) : runningTask(state, context);
  // A running task is in the state already, and `changeTask` below adds the moves to it.
  const tasks = context.taskId === undefined ? [...state.tasks, task] : state.tasks;
  const accepted = {
    ...state,
    tasks,
    receipts: [...state.receipts, { commandId: context.commandId, signature, taskId: task.id }],
  };
  // From here on a crash finds out what was about to happen.
  await history.save(
    id,
    changeTask(accepted, task.id, (task) => ({ ...task, changes: [...task.changes, ...moves] })),
  );

  const check = async () => {
    if (context.cancelled?.()) throw new Error('整理任务已取消');
    await context.assertAllowed?.();
  };
  // One after the other. Moves completed before a failure stay where they are.
  for (const change of moves) {
    try {
      await move(history, id, task.id, change, check);
    } catch (error) {
      // Must be saved before the recovery, which takes over this text as the reason when it marks
      // the move as failed.
      await history.update(id, (state) => changeMove(state, change.id, { error: errorText(error) }));
      // Settles the failed move and also those that hadn't begun, as all of them are still
      // pending. With two of five moves completed the task ends as `partial`.
      await recover(history, id);
      // The recovery has set a status by counting moves; a cancelled batch is to show as cancelled
      // instead.
      const settled = context.cancelled?.()
        ? await history.update(id, (state) => changeTask(state, task.id, (task) => ({ ...task, status: 'cancelled' })))
        : await history.load(id);
      return findTask(settled, task.id);
    }
  }

  const { sessionId, origin } = task;
  const gitAfter = await history.record(id, { taskId: task.id, ...(sessionId !== undefined && { sessionId }), origin });
  // Loads the state anew, because `record` has saved new entries and a new head in the meantime.
  const finished = await history.update(id, (state) =>
    changeTask(state, task.id, (task) => ({
      ...task,
      gitAfter,
      // A turn of the agent may bring more moves.
      ...(context.runId === undefined && { status: 'completed', completedAt: now() }),
    })),
  );
  return findTask(finished, task.id);
}

/** Everything that speaks against a move is found before the first file is touched. */
async function planMoves(
  matter: Matter,
  root: string,
  operations: readonly OrganizeOperation[],
): Promise<OrganizationChange[]> {
  const moves: OrganizationChange[] = [];
  const moved = new Set<string>();
  const targets = new Set<string>();
  for (const { fileId, toPath: target } of operations) {
    const file = matter.files?.find(({ id }) => id === fileId);
    if (!file || file.relativePath === undefined || file.missing) {
      throw new Error('文件未登记或已缺失，请先刷新并读取案件文件');
    }
    const fromPath = validateRelative(file.relativePath);
    if (moved.has(fileId)) throw new Error('同一批次不能重复移动同一文件');
    moved.add(fileId);
    const toPath = validateRelative(target);
    // A file that is there already needs no move, but it still counts as named: a second operation
    // for it is refused.
    if (toPath === fromPath) continue;
    // `Akten/A.pdf` and `akten/a.PDF` count as one target, since many file systems don't tell them
    // apart.
    if (targets.has(toPath.toLowerCase())) throw new Error('多个文件不能移到同一目标位置');
    targets.add(toPath.toLowerCase());
    const conflict = await destinationConflict(root, fromPath, toPath);
    if (conflict) throw new Error(`${file.name}：${conflict}`);
    const source = await present(root, fromPath);
    const version = currentVersion(file);
    // The bytes on disk must be those of the current version; otherwise the move would carry along
    // an edit that the case doesn't know.
    if (!source || source.hash !== version?.hash) throw new Error(`${file.name} 已被外部修改，请刷新后重试`);
    const id = randomUUID();
    // The hidden name lies in the file's own folder, so that taking it away is a plain rename, and
    // it carries the move's id, so that two moves can't share it.
    moves.push({
      id,
      fileId,
      versionId: version.id,
      hash: source.hash,
      fromPath,
      toPath,
      stagingPath: posix.join(posix.dirname(fromPath), `.corvelane-${id}.move`),
      status: 'pending',
    });
  }
  return moves;
}

function newTask(
  title: string,
  { sessionId, runId, origin = 'agent' }: OrganizeContext,
  gitBefore: string | undefined,
): OrganizationTask {
  return {
    id: randomUUID(),
    title,
    ...(sessionId !== undefined && { sessionId }),
    ...(runId !== undefined && { runId }),
    origin,
    createdAt: now(),
    status: 'running',
    changes: [],
    createdDirectories: [],
    ...(gitBefore !== undefined && { gitBefore }),
  };
}

function runningTask(state: FileHistoryState, { taskId, runId, sessionId }: OrganizeContext): OrganizationTask {
  const task = state.tasks.find(({ id }) => id === taskId);
  // Also refuses an unknown task. Run and session must both match, so one turn can't add to the
  // task of another.
  if (task?.status !== 'running' || task.runId !== runId || task.sessionId !== sessionId) {
    throw new Error('整理任务已结束或不属于当前对话轮次');
  }
  return task;
}

export function findTask(state: FileHistoryState, taskId: string): OrganizationTask {
  const task = state.tasks.find(({ id }) => id === taskId);
  if (!task) throw new Error('整理任务不存在');
  return task;
}

/** Carries out one move. `check` fails when the task was cancelled or is no longer allowed. */
async function move(
  history: FileTrail,
  id: string,
  taskId: string,
  change: OrganizationChange,
  check: () => Promise<void>,
): Promise<void> {
  const { root } = await projectFolder(history, id);
  await check();
  // Checked again although the plan did so: time has passed, and earlier moves of the batch may
  // have changed the folder.
  const source = await present(root, change.fromPath);
  if (source?.hash !== change.hash) throw new Error('文件在整理前已变化，请刷新后重试');
  const conflict = await destinationConflict(root, change.fromPath, change.toPath);
  if (conflict) throw new Error(conflict);

  // Each folder is noted as soon as it is made, so a failure further on still leaves the earlier
  // ones on record.
  for (const folder of await missingFolders(root, posix.dirname(change.toPath))) {
    await mkdir(join(root, folder));
    await history.update(id, (state) =>
      changeTask(state, taskId, (task) => ({ ...task, createdDirectories: [...task.createdDirectories, folder] })),
    );
  }
  // Possible only now that all folders on the way exist.
  await resolveExistingWorkspacePath(root, posix.dirname(change.toPath));
  await check();

  const staged = join(root, change.stagingPath);
  await patiently(() => rename(source.path, staged));
  // Somebody may have written to the file between the check and the rename. Under its hidden name
  // it is compared once more, before anything appears at the target.
  if ((await present(root, change.stagingPath))?.hash !== change.hash) {
    throw new Error(`文件在移动时已变化，恢复副本保留于 ${change.stagingPath}`);
  }
  await check();
  const target = join(root, change.toPath);
  // The hidden file stays until the very end, so there is something to go back to if a later step
  // fails.
  await linkOrCopy(staged, target);
  await flushFile(target);
  // Marks the target as this move's own. A copy has an identity of its own, so after a crash the
  // comparison with the hidden file wouldn't show it.
  await history.update(id, (state) => changeMove(state, change.id, { published: true }));
  // Before the status, because a completed move is no longer looked at by the recovery. A crash in
  // between only sets the same path and name again.
  await finishMove(history, id, change);
  await history.update(id, (state) => changeMove(state, change.id, { status: 'completed' }));
  await removeSecondName(staged, target);
}

/** The folders on the way to `folder` that don't exist yet, the outermost first. */
async function missingFolders(root: string, folder: string): Promise<string[]> {
  const missing: string[] = [];
  // For `a/b/c` with only `a` present this gives `a/b`, `a/b/c`, the order in which `mkdir` can
  // make them. A target directly in the project folder has `.` as its folder and needs none.
  for (let path = folder; path !== '.'; path = posix.dirname(path)) {
    if (await exists(join(root, path))) break;
    missing.unshift(path);
  }
  return missing;
}

/** Tells the case where the file lies now. */
async function finishMove(history: FileTrail, id: string, change: OrganizationChange): Promise<void> {
  const { store } = history;
  const matter = await store.withActor(systemActor(store, 'file-publication'), () =>
    store.mutate(id, (matter) => {
      const file = matter.files?.find((file) => file.id === change.fileId);
      if (!file) throw new Error('文件身份已变化，整理记录已保留');
      file.relativePath = change.toPath;
      file.name = posix.basename(change.toPath);
      // Both marks told of the file at its old place.
      delete file.observed;
      delete file.missing;
    }),
  );
  history.publish(matter);
}

/** Finishes or takes back what a crash or a failure left half done. Runs before everything else that touches the files. */
export async function recover(history: FileTrail, id: string): Promise<void> {
  const state = await history.load(id);
  const isPending = ({ status }: OrganizationChange) => status === 'pending';
  const interrupted = state.tasks.filter((task) => task.changes.some(isPending));
  if (interrupted.length === 0) {
    // Nobody is left who could go on with a task from an earlier run of the program.
    const isLeftOver = !history.recovered.has(id) && state.tasks.some(({ status }) => status === 'running');
    // Only at the first recovery of a case in this run of the program. Later a running task may
    // belong to an agent's turn that is still going on.
    if (isLeftOver) await history.save(id, endRunningTasks(state));
    history.recovered.add(id);
    return;
  }

  const { projectPath: root } = await history.store.get(id);
  // The folder may lie on a drive that isn't there now; the files wait on it under their hidden names.
  if (root === undefined || !(await exists(root))) return;
  let settled = state;
  // The outcomes are gathered and saved together. After a crash in this loop, all these moves are
  // still pending and are settled again.
  for (const change of interrupted.flatMap((task) => task.changes).filter(isPending)) {
    settled = changeMove(settled, change.id, await settle(history, id, root, change));
  }
  await history.save(id, endRunningTasks(settled));
  history.recovered.add(id);
  // A checkpoint names one task, so the latest interrupted one stands for all.
  const { id: taskId, sessionId, origin } = interrupted.at(-1)!;
  await history.record(id, { taskId, ...(sessionId !== undefined && { sessionId }), origin });
}

/** What becomes of one interrupted move. */
async function settle(
  history: FileTrail,
  id: string,
  root: string,
  change: OrganizationChange,
): Promise<Partial<OrganizationChange>> {
  try {
    const staged = await findFile(root, change.stagingPath);
    const target = await findFile(root, change.toPath);
    // A file at the target counts as moved when it was recorded as published or is the very file
    // that waits under the hidden name. Any other file there is somebody else's.
    if (target && (change.published || same(target.identity, staged?.identity))) {
      await finishMove(history, id, change);
      return { status: 'completed' };
    }
    // The target was never reached, so the bytes go back to the old place, unless something else
    // lies there by now.
    if (staged) {
      const outcome = await publishWorkingVersion(join(root, change.fromPath), await readFile(staged.path));
      if (outcome === 'conflict') throw new Error(`原位置已被占用，副本保留于 ${change.stagingPath}`);
    }
    return { status: 'failed', error: change.error ?? '上次整理已中断，未完成的文件保留在原位置' };
  } catch (error) {
    // A conflict is final for the recovery, which looks at pending moves only; the error tells the
    // user what happened.
    return { status: 'conflict', error: errorText(error) };
  }
}

function endRunningTasks(state: FileHistoryState): FileHistoryState {
  const completedAt = now();
  const tasks = state.tasks.map((task): OrganizationTask => {
    if (task.status !== 'running') return task;
    const completed = task.changes.filter(({ status }) => status === 'completed').length;
    // Of three moves, none completed gives `failed`, two give `partial` and three give
    // `completed`.
    const status = completed === 0 ? 'failed' : completed === task.changes.length ? 'completed' : 'partial';
    return { ...task, status, completedAt };
  });
  return { ...state, tasks };
}

export async function closeTask(history: FileTrail, id: string, taskId: string, cancelled: boolean): Promise<void> {
  const state = await history.load(id);
  // An unknown task or one that has ended is left alone, so closing twice keeps the first status
  // and time.
  if (state.tasks.find((task) => task.id === taskId)?.status !== 'running') return;
  await history.save(
    id,
    changeTask(state, taskId, (task) => {
      const isComplete = task.changes.every(({ status }) => status === 'completed');
      return { ...task, status: cancelled ? 'cancelled' : isComplete ? 'completed' : 'partial', completedAt: now() };
    }),
  );
}

/*
 * Previews and carries out two kinds of restore: putting back an earlier version of one file, and
 * moving the files of an organizing task back to where they lay. A preview changes no file; it
 * stores a plan with the path, hash and current version that it found for each file. apply looks
 * that plan up by its token, compares all chosen files with it, and only then changes anything. An
 * undo runs as an organizing task of its own, which is afterwards linked to the one it undoes.
 */
import { randomUUID } from 'node:crypto';
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  CaseFile,
  FileRef,
  Matter,
  OrganizationChange,
  OrganizationTask,
  RestorePreview,
  RestoreResult,
} from '../../../../common/case.ts';
import { hasCode } from '../../../../base/has-code.ts';
import { resolveExistingWorkspacePath } from '../../../../base/workspace-paths.ts';
import { patiently } from '../../../../base/patiently.ts';
import { folderProblem } from '../available-path.ts';
import { destinationConflict, errorText, present, sourceMissing } from '../folder-entries.ts';
import type { FileTrail } from './file-trail.ts';
import { changeTask, type FileHistoryState } from './history-state.ts';
import { findTask, organize, projectFolder } from './organize-files.ts';
import { type ExpectedFile, newPreview } from './restore-plan-list.ts';

/**
 * Bringing back an old version and undoing a task. The lawyer sees first what would happen, and it happens only while
 * every file is still as it was then.
 */

/** Puts a version's bytes back as the working file and registers them anew. */
export type RestoreVersion = (ref: FileRef) => Promise<unknown>;

export async function previewFile(history: FileTrail, id: string, ref: FileRef): Promise<RestorePreview> {
  const { matter, root } = await projectFolder(history, id);
  const file = findFile(matter, ref.fileId);
  const path = file?.relativePath;
  if (!file || path === undefined || !file.versions.some((version) => version.id === ref.versionId)) {
    throw new Error('无法恢复：文件版本不属于当前项目');
  }
  const problem = await folderProblem(matter);
  if (problem !== undefined) throw new Error(problem);
  const lying = await present(root, path);
  // What lies there may be another file that was given the name of a deleted one.
  const conflict = file.missing && lying ? { conflict: '当前工作文件不存在，请先恢复其位置' } : {};
  const item = {
    fileId: file.id,
    name: file.name,
    fromPath: path,
    toPath: path,
    versionId: ref.versionId,
    ...conflict,
  };
  // If nothing lies at the path, the hash is stored as undefined, and apply then goes ahead only
  // while still nothing is there.
  return history.plans.store({
    matterId: id,
    preview: newPreview('file', `恢复 ${file.name} 的历史内容`, [item]),
    ref,
    expected: new Map([[file.id, { path, hash: lying?.hash, versionId: file.currentVersionId }]]),
  });
}

export async function previewUndo(history: FileTrail, id: string, taskId: string): Promise<RestorePreview> {
  const state = await history.load(id);
  const task = findTask(state, taskId);
  // Only completed moves are read below, so a preview of a running task would miss those that
  // finish later.
  if (task.status === 'running') throw new Error('整理任务仍在执行，请等待结束或取消后再撤销');
  const { matter, root } = await projectFolder(history, id);
  const items: RestorePreview['items'] = [];
  const expected = new Map<string, ExpectedFile>();
  for (const journey of journeysOf(task)) {
    const file = findFile(matter, journey.fileId);
    const blocked = journeyConflict(journey, file, state, taskId);
    // The disk is asked only when the records alone raise no objection. A conflict doesn't end the
    // preview; it is shown with its file, and the others can still be chosen.
    const conflict = blocked ?? (await moveConflict(root, file, journey));
    items.push({
      fileId: journey.fileId,
      name: file?.name ?? journey.to,
      fromPath: journey.to,
      toPath: journey.from,
      ...(conflict !== undefined && { conflict }),
    });
    // A file that can't be read here gets no entry in the expected map, and apply refuses a chosen
    // file without one.
    const working = blocked === undefined ? await present(root, journey.to).catch(() => undefined) : undefined;
    if (file && working) {
      expected.set(file.id, { path: journey.to, hash: working.hash, versionId: file.currentVersionId });
    }
  }
  if (items.length === 0) throw new Error('此任务没有已完成的文件移动可撤销');
  const preview = newPreview('task', `撤销整理：${task.title}`, items);
  return history.plans.store({ matterId: id, preview, taskId, expected });
}

/** Another file may lie where a deleted one was. */
async function moveConflict(
  root: string,
  file: CaseFile | undefined,
  { from, to }: Journey,
): Promise<string | undefined> {
  return file?.missing ? sourceMissing : destinationConflict(root, to, from).catch(errorText);
}

/** All that a task did to one file, from where it lay first to where the task left it. */
interface Journey {
  fileId: string;
  from: string;
  to: string;
  /** Somebody else moved the file between two moves of the task. */
  isInterleaved: boolean;
}

/**
 * Joins the completed moves of each file into one. Moves from A to B and from B to C become A to
 * C, so the undo goes straight from C to A. Moves from A to B and from D to C also become A to C,
 * but count as interleaved because B isn't D, and they stay so whatever follows.
 */
function journeysOf(task: OrganizationTask): Journey[] {
  const journeys = new Map<string, Journey>();
  for (const { fileId, fromPath, toPath } of task.changes.filter(
    ({ status }: OrganizationChange) => status === 'completed',
  )) {
    const earlier = journeys.get(fileId);
    journeys.set(fileId, {
      fileId,
      from: earlier?.from ?? fromPath,
      to: toPath,
      isInterleaved: earlier !== undefined && (earlier.isInterleaved || earlier.to !== fromPath),
    });
  }
  return [...journeys.values()];
}

function journeyConflict(
  { fileId, to, isInterleaved }: Journey,
  file: CaseFile | undefined,
  state: FileHistoryState,
  taskId: string,
): string | undefined {
  if (isInterleaved) return '此任务的两次移动之间存在其他位置变更，不能自动撤销';
  const lastMove = state.entries.findLast((entry) => entry.fileId === fileId && entry.kind === 'moved');
  // The path alone wouldn't show a file that was moved away later and then back to the same place.
  // The last recorded move must therefore belong to this task; with no recorded move, only the
  // path decides.
  const wasMovedSince = lastMove !== undefined && lastMove.taskId !== taskId;
  if (!file || file.relativePath !== to || wasMovedSince) return '文件在此任务之后又被移动，不能自动撤销';
  return undefined;
}

export async function apply(
  history: FileTrail,
  id: string,
  token: string,
  fileIds: readonly string[] | undefined,
  restore: RestoreVersion,
): Promise<RestoreResult> {
  const plan = history.plans.find(id, token);
  const { items, title } = plan.preview;
  // Without a selection all items are taken, so a single conflict stops the whole restore. An
  // empty selection is refused below, as is an id that the preview doesn't hold.
  const chosen = fileIds ? items.filter(({ fileId }) => fileIds.includes(fileId)) : items;
  const isKnown = (fileId: string) => items.some((item) => item.fileId === fileId);
  if (chosen.length === 0 || !(fileIds ?? []).every(isKnown)) throw new Error('请选择预览中的文件');
  if (chosen.some(({ conflict }) => conflict !== undefined)) {
    throw new Error('选择中包含冲突文件，请只选择可恢复的项目');
  }
  const { matter, root } = await projectFolder(history, id);
  // All chosen files are checked before the first one is touched, so a file that has changed stops
  // the restore while nothing has been moved or overwritten.
  for (const item of chosen) {
    const expected = plan.expected.get(item.fileId);
    const file = findFile(matter, item.fileId);
    const isAsPreviewed =
      expected !== undefined &&
      file?.relativePath === expected.path &&
      file.currentVersionId === expected.versionId &&
      (await present(root, expected.path))?.hash === expected.hash;
    if (!isAsPreviewed) throw new Error('文件在预览后已变化，请重新预览；当前内容未覆盖');
    // A version goes back to the path where its file lies already, so only moves need a free
    // destination.
    if (plan.preview.kind === 'file') continue;
    const conflict = await destinationConflict(root, item.fromPath!, item.toPath!);
    if (conflict) throw new Error(`${item.name}：${conflict}，请重新预览`);
  }
  // Dropped only after the checks, so a refused selection can be corrected under the same token.
  // An undo that throws after this needs a new preview.
  history.plans.remove(token);

  if ('ref' in plan) {
    try {
      await restore(plan.ref);
    } catch (error) {
      // Open in Word, for instance: once it is closed there, what was previewed can be confirmed again.
      history.plans.store(plan);
      // The plan is back under its old token with its old expiry time, so a failed try doesn't
      // lengthen the ten minutes.
      throw error;
    }
    return { completedFileIds: [plan.ref.fileId], conflicts: [] };
  }
  const moves = chosen.map(({ fileId, toPath }) => ({ fileId, toPath: toPath! }));
  const undo = await organize(history, id, moves, { commandId: randomUUID(), title, origin: 'user' });
  const state = await history.update(id, (state) =>
    changeTask(state, undo.id, (task) => ({ ...task, undoOf: plan.taskId })),
  );
  await removeEmptyFolders(root, findTask(state, plan.taskId).createdDirectories);
  const isDone = ({ status }: OrganizationChange) => status === 'completed';
  // Moves that didn't complete are reported, not thrown: if two of three files moved, the answer
  // holds two completed ids and one conflict.
  return {
    taskId: undo.id,
    completedFileIds: undo.changes.filter(isDone).map(({ fileId }) => fileId),
    conflicts: undo.changes
      .filter((change) => !isDone(change))
      .map(({ fileId, error }) => ({ fileId, message: error ?? '文件未移动，请刷新后重试' })),
  };
}

/** Folders that the undone task made go with it, as far as nobody put anything into them. */
async function removeEmptyFolders(root: string, folders: readonly string[]): Promise<void> {
  // Goes from last to first: if the list reads a, then a/b, the inner folder goes before the outer
  // one, which rmdir would otherwise refuse as not empty.
  for (const folder of folders.toReversed()) {
    try {
      const path = await resolveExistingWorkspacePath(root, folder);
      await removeLeftNames(path);
      await rmdir(path);
    } catch (error) {
      // A folder that is gone or still holds something is passed over. Any other error ends the
      // tidying without a throw, since the files have been moved by then.
      if (!hasCode(error, 'ENOENT', 'ENOTEMPTY', 'EEXIST')) return;
    }
  }
}

/** What moves leave behind are second names of files that lie elsewhere now. A last name is never removed. */
async function removeLeftNames(folder: string): Promise<void> {
  const names = await readdir(folder);
  // A single other name in the folder keeps all of them, and rmdir then leaves the folder
  // standing.
  if (!names.every((name) => /^\.corvelane-.+\.move$/.test(name))) return;
  for (const path of names.map((name) => join(folder, name))) {
    // The link count tells how many names a file has. At 2 this one can go and the content stays
    // reachable; at 1 it stays, and its folder with it.
    if ((await lstat(path)).nlink > 1) await patiently(() => unlink(path));
  }
}

function findFile(matter: Matter, fileId: string): CaseFile | undefined {
  return matter.files?.find((file) => file.id === fileId);
}

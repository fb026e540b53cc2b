import { executionPolicy, type Matter } from '../../../common/case.ts';
import type { CaseGraphSnapshot, CaseGraphState, NodeData, NodeRevision } from '../../../common/graph-records.ts';
import type { StoredCase } from '../../../case-graph-worker/messages.ts';
import { GraphPermissionError } from '../../../common/case-graph/errors.ts';
import { graphAt } from '../../../common/case-graph/graph-at.ts';
import {
  refusedUntilReleased,
  plannedStages,
  refusalOf,
  stagesTouched,
  type Touch,
} from '../../../common/case-graph/stages.ts';

/** What the case's way of working lets agents change in its graph. */

export function requireHostWritePolicy(matter: Matter): void {
  if (refusalOf(executionPolicy(matter))) {
    throw new GraphPermissionError('宿主执行策略已阻止图写入，请查看案件执行方式及待确认阶段。');
  }
}

/**
 * Refuses a save in which an agent changed parts of the graph that the case's way of working doesn't leave to it. What
 * only came from outside the program passes: the agent didn't write it.
 */
export function requireAgentSave({ matter, graph: before }: StoredCase, after: CaseGraphState): void {
  const edited = nodesEditedByAgent(before, after);
  if (edited.length === 0) return;
  requireHostWritePolicy(matter);
  requireActiveStage(matter, graphAt(before), edited);
}

/** In collaborative mode an agent works only in the stage that the lawyer has opened, and outside of all stages. */
export function requireActiveStage(matter: Matter, view: CaseGraphSnapshot, touches: readonly Touch[]): void {
  const plan = plannedStages(view);
  for (const stage of stagesTouched(view, touches)) {
    if (refusalOf(executionPolicy(matter), stage, plan)?.kind !== 'elsewhere') continue;
    throw new GraphPermissionError(
      refusedUntilReleased(`请调用 case_stage_enter 进入目标阶段“${stage.title}”并等待律师放行。`),
    );
  }
}

function nodesEditedByAgent(before: CaseGraphState, after: CaseGraphState): string[] {
  const changed = after.nodes.filter((node, index) => {
    const old = before.nodes[index];
    return old !== undefined && old.currentRevisionId !== node.currentRevisionId;
  });
  if (changed.length === 0) return [];
  const wanted = new Set(changed.map(({ currentRevisionId }) => currentRevisionId));
  const old = new Map(before.nodes.map(({ id, currentRevisionId }) => [id, currentRevisionId]));
  for (const { id } of changed) wanted.add(old.get(id)!);
  const revisions = new Map<string, NodeRevision>();
  for (const revision of after.nodeRevisions) if (wanted.has(revision.id)) revisions.set(revision.id, revision);
  const isEdited = ({ id, currentRevisionId }: (typeof changed)[number]) =>
    isAgentEdit(revisions.get(old.get(id)!)!.data, revisions.get(currentRevisionId)!.data);
  return changed.filter(isEdited).map(({ id }) => id);
}

function isAgentEdit(old: NodeData, next: NodeData): boolean {
  const record = next.legacyData as { version?: { origin?: string }; artifact?: { title?: string } } | undefined;
  if (old.file && next.file && next.file.versionId !== old.file.versionId) {
    const origin = record?.version?.origin;
    if (origin === 'agent') return true;
    if (origin === 'external' || origin === 'received') return false;
  }
  // A result that was written into a file takes the file's name.
  const isOnlyFiled = !old.file && next.file !== undefined && record?.artifact?.title === old.title;
  return authored(old) !== authored(isOnlyFiled ? { ...next, title: old.title } : next);
}

function authored(data: NodeData): string {
  const { title, body, notes, origin, status, date, completionCriteria, progressOverride } = data;
  return JSON.stringify({ title, body, notes, origin, status, date, completionCriteria, progressOverride });
}

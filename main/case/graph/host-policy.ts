import { executionPolicy, type Matter } from '../../../common/case.ts';
import {
  type CaseGraphChangeRequest,
  type CaseGraphSnapshot,
  type CaseGraphState,
  type GraphRelation,
  type NodeData,
  type NodeRevision,
  provenanceKinds,
} from '../../../common/graph-records.ts';
import type { StoredCase } from '../../../case-graph-worker/messages.ts';
import { GraphPermissionError } from '../../../common/case-graph/errors.ts';
import { graphAt } from '../../../common/case-graph/graph-at.ts';
import { findById } from '../../../common/case-graph/growing-lists.ts';
import { relationsOf } from '../../../common/case-graph/relations-of.ts';

/** What the case's way of working lets agents change in its graph. */

export interface Stage {
  id: string;
  title: string;
}

export function requireHostWritePolicy(matter: Matter): void {
  const { mode, commandPermission, activeStage, pendingStage } = executionPolicy(matter);
  const isWaiting = mode === 'collaborative' && (!activeStage || pendingStage !== undefined);
  if (commandPermission !== 'any' || isWaiting) {
    throw new GraphPermissionError('宿主执行策略已阻止图写入，请查看案件执行方式及待确认阶段。');
  }
}

/** The nearest stage that a node belongs to, which may be the node itself. Archived ones are passed through. */
export function stageInSnapshot(snapshot: CaseGraphSnapshot, nodeId: string): Stage | undefined {
  const seen = new Set([nodeId]);
  for (const id of seen) {
    const node = findById(snapshot.nodes, id);
    if (node?.kind === 'stage' && !node.revision.archived) return { id, title: node.revision.data.title };
    // A set goes on with what is added on the way.
    for (const { kind, from, revision } of relationsOf(snapshot, 'to', id)) {
      if (kind === 'contains' && !revision.archived) seen.add(from);
    }
  }
  return undefined;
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
function requireActiveStage(matter: Matter, snapshot: CaseGraphSnapshot, nodeIds: readonly string[]): void {
  const { mode, activeStage } = executionPolicy(matter);
  if (mode !== 'collaborative') return;
  for (const nodeId of nodeIds) {
    const stage = stageInSnapshot(snapshot, nodeId);
    if (!stage || stage.id === activeStage?.id) continue;
    throw new GraphPermissionError(`请调用 case_stage_enter 进入目标阶段“${stage.title}”并等待律师放行。`);
  }
}

/** Refuses an agent's request that touches a node of another stage than the open one. */
export function requireHostChangeStages(
  matter: Matter,
  graph: CaseGraphState,
  { changes }: Pick<CaseGraphChangeRequest, 'changes'>,
): void {
  const endsOf = ({ kind, from, to }: Pick<GraphRelation, 'kind' | 'from' | 'to'>) =>
    // A node may rest on something of another stage.
    provenanceKinds.has(kind) ? [from] : [from, to];
  const touched = changes.flatMap((change) => {
    switch (change.op) {
      case 'createNode':
        return change.parentId ? [change.parentId] : [];
      case 'createRelation':
        return endsOf(change);
      case 'updateRelation':
      case 'archiveRelation': {
        const relation = findById(graph.relations, change.relationId);
        return relation ? endsOf(relation) : [];
      }
      default:
        return [change.nodeId];
    }
  });
  requireActiveStage(matter, graphAt(graph), touched);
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

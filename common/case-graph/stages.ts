import type { ExecutionPolicy } from '../case.ts';
import { type CaseGraphChange, type CaseGraphSnapshot, type GraphRelation, provenanceKinds } from '../graph-records.ts';
import { findById, ofKinds } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';

export interface Stage {
  readonly id: string;
  readonly title: string;
}

/** The stages that a case is planned in. Without any, agents name their own. */
export function plannedStages({ nodes }: Pick<CaseGraphSnapshot, 'nodes'>): Stage[] {
  return ofKinds(nodes, 'stage').flatMap(({ id, revision }) =>
    revision.archived ? [] : { id, title: revision.data.title },
  );
}

/** The stage that is meant: the one with this id, else the only one with this title. */
export function findStage(plan: readonly Stage[], { id, title }: Stage): Stage | undefined {
  const [named, ...others] = plan.filter((stage) => bare(stage.title) === bare(title));
  return plan.find((stage) => stage.id === id) ?? (others.length === 0 ? named : undefined);
}

const bare = (title: string) => title.trim().toLowerCase();

export type Refusal =
  | { readonly kind: 'read-only' | 'no-stage' }
  /** `waiting` has to be released first; `elsewhere` is where the work lies that isn't open. */
  | { readonly kind: 'waiting' | 'elsewhere'; readonly stage: Stage };

/** A refusal that a release lifts: or a model takes "stopped" for "saved". */
export function refusedUntilReleased(reason: string): string {
  return `${reason}被拒绝的操作没有执行，内容也没有保存，放行后须重新调用。`;
}

/**
 * Why an agent may not go on with its work, if it may not. `place` is the stage of what is to be changed, where it lies in
 * one: whoever entered a stage before it was planned is in the planned one.
 */
export function refusalOf(
  { mode, commandPermission, activeStage, pendingStage }: ExecutionPolicy,
  place?: Stage,
  plan: readonly Stage[] = [],
): Refusal | undefined {
  if (commandPermission === 'read-only') return { kind: 'read-only' };
  if (mode === 'yolo') return undefined;
  if (pendingStage) return { kind: 'waiting', stage: pendingStage };
  if (!activeStage) return { kind: 'no-stage' };
  const open = findStage(plan, activeStage) ?? activeStage;
  return !place || place.id === open.id ? undefined : { kind: 'elsewhere', stage: place };
}

/** The nearest stage that a node belongs to, which may be the node itself. Archived ones are passed through. */
function stageOfNode(view: CaseGraphSnapshot, nodeId: string): Stage | undefined {
  const seen = new Set([nodeId]);
  for (const id of seen) {
    const node = findById(view.nodes, id);
    if (node?.kind === 'stage' && !node.revision.archived) return { id, title: node.revision.data.title };
    // A set goes on with what is added on the way.
    for (const { kind, from, revision } of relationsOf(view, 'to', id)) {
      if (kind === 'contains' && !revision.archived) seen.add(from);
    }
  }
  return undefined;
}

/** A change of the graph, or the id of a node that is to be changed in some other way. */
export type Touch = string | CaseGraphChange;

/** The stages of all that is touched, each once. The last one touched comes last. */
export function stagesTouched(view: CaseGraphSnapshot, touches: readonly Touch[]): Stage[] {
  const stages = new Map<string, Stage>();
  for (const nodeId of nodesTouched(view, touches)) {
    const stage = stageOfNode(view, nodeId);
    if (!stage) continue;
    stages.delete(stage.id);
    stages.set(stage.id, stage);
  }
  return [...stages.values()];
}

function nodesTouched({ relations }: CaseGraphSnapshot, touches: readonly Touch[]): string[] {
  const endsOf = ({ kind, from, to }: Pick<GraphRelation, 'kind' | 'from' | 'to'>) =>
    // A node may rest on something of another stage.
    provenanceKinds.has(kind) ? [from] : [from, to];
  return touches.flatMap((change) => {
    if (typeof change === 'string') return [change];
    switch (change.op) {
      case 'createNode':
        return change.parentId ? [change.parentId] : [];
      case 'createRelation':
        return endsOf(change);
      case 'updateRelation':
      case 'archiveRelation': {
        const relation = findById(relations, change.relationId);
        return relation ? endsOf(relation) : [];
      }
      case 'updateNode':
      case 'archiveNode':
      case 'confirmNode':
      case 'setProgress':
      case 'milestone':
        return [change.nodeId];
    }
  });
}

import type { CaseGraphNode, CaseGraphSnapshot, CompletionCriterion, NodeProgress } from '../graph-records.ts';
import { ofKinds } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';
import { activeNode } from './view-structure.ts';

type View = Pick<CaseGraphSnapshot, 'nodes' | 'relations' | 'historicalMilestones'>;

/** How far the case, its stages and its tasks are. */
export function computeProgress(view: View): Record<string, NodeProgress> {
  const criteriaOf = (node: CaseGraphNode) => node.revision.data.completionCriteria ?? [];
  const isMet = (criterion: CompletionCriterion): boolean => {
    const node = activeNode(view, criterion.nodeId);
    if (!node) return false;
    switch (criterion.kind) {
      case 'taskDone':
        return isTaskComplete(node.id);
      case 'reviewConfirmed':
        return node.revision.review.status === 'confirmed' && !node.needsReview;
      case 'milestone':
        return hasMilestone(view, node.id, criterion);
    }
  };
  const isTaskComplete = settled({
    needs: (id) => [
      ...prerequisitesOf(view, id),
      ...criteriaOf(activeNode(view, id)!).flatMap(({ kind, nodeId }) => (kind === 'taskDone' ? nodeId : [])),
    ],
    isReady(id) {
      const node = activeNode(view, id);
      const status = node?.kind === 'task' && node.revision.data.status;
      const isDone = status === 'done' || status === 'skipped';
      return isDone && criteriaOf(node!).every((criterion) => criterion.kind === 'taskDone' || isMet(criterion));
    },
  });

  const counted = ofKinds(view.nodes, 'case', 'stage', 'task').filter(({ revision }) => !revision.archived);
  /** Whether each task is complete, by everything that it lies in. */
  const tasks = new Map<string, boolean[]>(counted.map(({ id }) => [id, []]));
  for (const { id, kind } of counted) {
    if (kind === 'task') for (const owner of ownersOf(view, id)) tasks.get(owner)?.push(isTaskComplete(id));
  }
  const progress = new Map<string, NodeProgress>();
  for (const node of counted) {
    const { id, kind, revision } = node;
    const criteria = kind === 'task' ? [] : criteriaOf(node);
    const own = kind === 'task' ? [isTaskComplete(id)] : tasks.get(id)!;
    const results = criteria.length > 0 ? criteria.map(isMet) : own;
    const total = results.length;
    const completed = results.filter(Boolean).length;
    const { progressOverride: override } = revision.data;
    const automatic = percentOf(completed, total);
    const displayed = override?.percent ?? automatic;
    progress.set(id, { automatic, displayed, completed, total, ...(override && { override }) });
  }

  const isStageFinished = settled({
    needs: (id) => prerequisitesOf(view, id),
    isReady(id) {
      const { completed, total } = progress.get(id) ?? { completed: 0, total: 0 };
      return activeNode(view, id)?.kind === 'stage' && total > 0 && completed === total;
    },
  });
  for (const { id, kind } of counted) {
    const blockedBy = kind === 'stage' ? prerequisitesOf(view, id).filter((stage) => !isStageFinished(stage)) : [];
    if (blockedBy.length === 0) continue;
    const known = progress.get(id)!;
    progress.set(id, { ...known, automatic: 0, displayed: known.override?.percent ?? 0, blockedBy });
  }
  return Object.fromEntries(progress);
}

function prerequisitesOf(view: View, id: string): string[] {
  const relations = relationsOf(view, 'from', id);
  return relations.flatMap(({ kind, to, revision }) => (kind === 'dependsOn' && !revision.archived ? to : []));
}

/** Everything that a task lies in, however deep. What lies only in something archived doesn't count. */
function ownersOf(view: View, taskId: string): ReadonlySet<string> {
  const owners = new Set<string>();
  const add = (id: string) => {
    for (const { kind, from, revision } of relationsOf(view, 'to', id)) {
      if (kind === 'contains' && !revision.archived && activeNode(view, from)) owners.add(from);
    }
  };
  add(taskId);
  // A set goes on with what is added on the way.
  for (const id of owners) add(id);
  return owners;
}

function hasMilestone(
  { historicalMilestones }: View,
  nodeId: string,
  { milestone }: Extract<CompletionCriterion, { kind: 'milestone' }>,
): boolean {
  return Object.hasOwn(historicalMilestones, nodeId) && historicalMilestones[nodeId]!.includes(milestone);
}

/** What isn't finished never shows 100. */
function percentOf(completed: number, total: number): number {
  if (total === 0) return 0;
  return completed === total ? 100 : Math.min(99, Math.round((completed / total) * 100));
}

interface Order {
  /** What has to be settled first. */
  needs: (id: string) => readonly string[];
  /** Whether it is done when everything before it is. */
  isReady: (id: string) => boolean;
}

/**
 * Asks each node once and without recursion: a chain can be as long as a case is old. One that waits for itself isn't
 * done.
 */
function settled({ needs, isReady }: Order): (id: string) => boolean {
  const results = new Map<string, boolean>();
  const open: string[] = [];
  const begin = (id: string) => {
    // What is still open counts as undone, and so does whatever waits for it.
    results.set(id, false);
    if (isReady(id)) open.push(id);
  };
  return (asked) => {
    if (!results.has(asked)) begin(asked);
    for (let id = open.at(-1); id !== undefined; id = open.at(-1)) {
      const before = needs(id);
      const next = before.find((need) => !results.has(need));
      if (next !== undefined) begin(next);
      else {
        open.pop();
        results.set(
          id,
          before.every((need) => results.get(need)),
        );
      }
    }
    return results.get(asked)!;
  };
}

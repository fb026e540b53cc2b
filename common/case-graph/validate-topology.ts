import type { CaseGraphState } from '../graph-records.ts';
import { headOf, isActiveNode, relationHeadOf } from './current-node.ts';
import { GraphValidationError, requireValue } from './errors.ts';
import { findById } from './growing-lists.ts';
import type { GraphRecords } from './checked-records.ts';

type Edges = Map<string, string[]>;

/** What has to be done first, and what belongs to what: neither may lead back to itself. */
export function validateTopology(state: CaseGraphState): void {
  const prerequisites: Edges = new Map();
  const containment: Edges = new Map();
  for (const { kind, from, to, currentRevisionId } of state.relations) {
    if (kind !== 'dependsOn' && kind !== 'contains') continue;
    if (findById(state.relationRevisions, currentRevisionId)!.archived) continue;
    if (!isActiveNode(state, from) || !isActiveNode(state, to)) continue;
    if (kind === 'contains') {
      edge(containment, from, to);
      continue;
    }
    const kinds = `${findById(state.nodes, from)!.kind} ${findById(state.nodes, to)!.kind}`;
    const isSame = kinds === 'task task' || kinds === 'stage stage';
    requireValue(isSame, '前置依赖必须连接两个任务或两个阶段，不能跨类型连接。');
    edge(prerequisites, from, to);
  }
  for (const { id, kind } of state.nodes) {
    for (const criterion of headOf(state, id)!.data.completionCriteria ?? []) {
      const target = findById(state.nodes, criterion.nodeId);
      requireValue(target, '完成条件指向不存在的节点。');
      if (criterion.kind !== 'taskDone') continue;
      requireValue(target.kind === 'task' && target.id !== id, '任务完成条件须指向其他任务。');
      if (kind === 'task') edge(prerequisites, id, target.id);
    }
  }
  refuseCycle(prerequisites, '办理前置依赖');
  refuseCycle(containment, '流程归属');
}

/**
 * Whether a change can have broken a rule of the structure, so that all of it has to be looked at. Nearly every change
 * only hangs new nodes into the graph.
 */
export function mayHaveCycle(before: CaseGraphState, state: CaseGraphState, changed: GraphRecords): boolean {
  const hasNewOrder = changed.nodes.some(({ id }) => {
    const [old, next] = [headOf(before, id), headOf(state, id)!];
    const isBack = old?.archived === true && !next.archived;
    return isBack || next.data.completionCriteria !== old?.data.completionCriteria;
  });
  if (hasNewOrder) return true;
  const added: Edges = new Map();
  for (const { id, kind, from, to } of changed.relations) {
    if (kind !== 'dependsOn' && kind !== 'contains') continue;
    if (relationHeadOf(state, id)!.archived || relationHeadOf(before, id)?.archived === false) continue;
    if (kind === 'dependsOn' || findById(before.nodes, to)) return true;
    edge(added, from, to);
  }
  // Nothing old leads to a new node but what was added just now, so a cycle would lie in that alone.
  return findCycle(added) !== undefined;
}

export function edge(edges: Edges, from: string, to: string): void {
  const known = edges.get(from);
  if (known) known.push(to);
  else edges.set(from, [to]);
}

function refuseCycle(edges: Edges, label: string): void {
  const cycle = findCycle(edges);
  if (cycle) throw new GraphValidationError(`${label}形成循环：${cycle.join(' → ')}`);
}

/** The way to the cycle and once around it. Without recursion: a chain can be as long as a case is old. */
function findCycle(edges: Edges): string[] | undefined {
  const visits = new Map<string, 'open' | 'finished'>();
  for (const start of edges.keys()) {
    if (visits.has(start)) continue;
    const path = [{ id: start, next: 0 }];
    visits.set(start, 'open');
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const neighbour = edges.get(top.id)?.[top.next++];
      if (neighbour === undefined) {
        visits.set(top.id, 'finished');
        path.pop();
        continue;
      }
      const visit = visits.get(neighbour);
      if (visit === 'open') return [...path.map(({ id }) => id), neighbour];
      if (visit === 'finished') continue;
      visits.set(neighbour, 'open');
      path.push({ id: neighbour, next: 0 });
    }
  }
  return undefined;
}

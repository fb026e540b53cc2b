import {
  type CaseGraphNode,
  type CaseGraphRelation,
  type CaseGraphSnapshot,
  provenanceKinds,
} from '../graph-records.ts';
import { findById } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';

/** How the nodes of a view hang together. What is archived has no part in it. */

/** Shown on the canvas as long as nothing is looked for. */
export const mainKinds: ReadonlySet<string> = new Set(['stage', 'task', 'artifact']);

export function activeNode({ nodes }: Pick<CaseGraphSnapshot, 'nodes'>, id: string): CaseGraphNode | undefined {
  const node = findById(nodes, id);
  return node?.revision.archived ? undefined : node;
}

/** The relations between active nodes. */
function activeRelations(snapshot: CaseGraphSnapshot, end: 'from' | 'to', id: string): CaseGraphRelation[] {
  const isActive = ({ from, to, revision }: CaseGraphRelation) =>
    !revision.archived && activeNode(snapshot, end === 'from' ? to : from) !== undefined;
  return activeNode(snapshot, id) ? relationsOf(snapshot, end, id).filter(isActive) : [];
}

/** Everything that the nodes lead to through what contains them, or what they contain. */
function contained(snapshot: CaseGraphSnapshot, end: 'from' | 'to', starts: readonly string[]): Set<string> {
  const found = new Set<string>();
  const add = (id: string) => {
    for (const { kind, from, to } of activeRelations(snapshot, end, id)) {
      if (kind === 'contains') found.add(end === 'from' ? to : from);
    }
  };
  starts.forEach(add);
  // A set goes on with what is added on the way.
  for (const id of found) add(id);
  return found;
}

export const ancestorsOf = (snapshot: CaseGraphSnapshot, id: string) => contained(snapshot, 'to', [id]);

/** Everything inside the collapsed nodes, but not they themselves. */
export const below = (snapshot: CaseGraphSnapshot, collapsed: readonly string[]) =>
  contained(snapshot, 'from', collapsed);

/** What any relation joins to a node, in either direction. */
export function neighbours(snapshot: CaseGraphSnapshot, nodeId: string): ReadonlySet<string> {
  const after = activeRelations(snapshot, 'from', nodeId).map(({ to }) => to);
  return new Set([...after, ...activeRelations(snapshot, 'to', nodeId).map(({ from }) => from)]);
}

/** What the expanded nodes rest on, and what rests on them. Other stages, tasks and results are the end of the way. */
export function evidenceOf(snapshot: CaseGraphSnapshot, expanded: readonly string[]): Set<string> {
  const evidence = new Set<string>();
  /** From which expanded node each one was reached: they are evidence themselves only for one another. */
  const origins = new Map(expanded.map((id) => [id, id]));
  for (const [id, origin] of origins) {
    const joined = [
      ...activeRelations(snapshot, 'from', id).map(({ kind, to }) => ({ kind, next: to })),
      ...activeRelations(snapshot, 'to', id).map(({ kind, from }) => ({ kind, next: from })),
    ];
    for (const { kind, next } of joined) {
      const other = origins.get(next);
      if (!provenanceKinds.has(kind) || next === snapshot.caseId || other === origin) continue;
      if (other !== undefined) evidence.add(origin).add(other);
      else {
        evidence.add(next);
        if (!mainKinds.has(findById(snapshot.nodes, next)!.kind)) origins.set(next, origin);
      }
    }
  }
  return evidence;
}

/*
 * Compares the graph at two commits by the revision that a node or relation had at either. Both
 * views come from graphAt, which throws for an unknown commit. They are joined by id, and what has
 * the same revision on both sides drops out.
 */
import type { CaseGraphDiff, CaseGraphState } from '../graph-records.ts';
import { graphAt } from './graph-at.ts';
import { findById } from './growing-lists.ts';

/** What differs between two commits, which may come in either order. */
export function diffGraph(state: CaseGraphState, fromCommit: number, toCommit: number): CaseGraphDiff {
  const [before, after] = [graphAt(state, fromCommit), graphAt(state, toCommit)];
  return {
    fromCommit,
    toCommit,
    nodes: differences(before.nodes, after.nodes).map(({ id, ...sides }) => {
      // The kind is that of the stored record, which for a file can differ from the one that
      // nodeAt derives from its role.
      return { nodeId: id, kind: findById(state.nodes, id)!.kind, ...sides };
    }),
    relations: differences(before.relations, after.relations).map(({ id, ...sides }) => ({ relationId: id, ...sides })),
  };
}

interface Viewed<Revision> {
  readonly id: string;
  readonly revision: Revision;
}

function differences<Revision extends { readonly id: string }>(
  before: readonly Viewed<Revision>[],
  after: readonly Viewed<Revision>[],
): { id: string; before?: Revision; after?: Revision }[] {
  const sides = new Map<string, { before?: Revision; after?: Revision }>();
  for (const { id, revision } of before) sides.set(id, { before: revision });
  // What was made in between has only an after; with the commits swapped it has only a before.
  for (const { id, revision } of after) sides.set(id, { ...sides.get(id), after: revision });
  const isChanged = ([, side]: [string, { before?: Revision; after?: Revision }]) => side.before?.id !== side.after?.id;
  return [...sides].filter(isChanged).map(([id, side]) => ({ id, ...side }));
}

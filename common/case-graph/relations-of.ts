/*
 * Finds the relations at either end of a node through an index of list positions, so that a lookup
 * needn't scan the whole list.
 */
import type { GraphRelation } from '../graph-records.ts';
import { ListIndex } from './growing-lists.ts';

type Positions = Map<string, number[]>;

const ends = new ListIndex<GraphRelation, Record<'from' | 'to', Positions>>(
  () => ({ from: new Map(), to: new Map() }),
  (known, relation, position) => {
    for (const end of ['from', 'to'] as const) {
      const positions = known[end].get(relation[end]);
      if (positions) positions.push(position);
      else known[end].set(relation[end], [position]);
    }
  },
);

const none: readonly number[] = [];

/** The relations that start or end at a node, in the order of the graph. */
export function relationsOf<Relation extends GraphRelation>(
  { relations }: { readonly relations: readonly Relation[] },
  end: 'from' | 'to',
  nodeId: string,
): Relation[] {
  const found: Relation[] = [];
  for (const position of ends.of(relations)[end].get(nodeId) ?? none) {
    // The index may hold positions past the end of the list that was handed in; those are left
    // out.
    if (position < relations.length) found.push(relations[position]!);
  }
  return found;
}

import type { GraphNode, GraphRelation, NodeRevision, RelationRevision } from '../graph-records.ts';

/** The records of a graph that are to be checked: all, or those that a change made. */
export interface GraphRecords {
  readonly nodes: readonly GraphNode[];
  readonly nodeRevisions: readonly NodeRevision[];
  readonly relations: readonly GraphRelation[];
  readonly relationRevisions: readonly RelationRevision[];
}

import type { GraphNode, GraphRelation, Grant } from '../common/graph-records.ts';

/**
 * What the process remembers of a stored case to judge the next write: nobody else writes the file. Maps keep the order in
 * which records were stored. Of revisions, commits and audit lines only identifiers are kept, since those records never
 * change.
 */
export interface KnownCase {
  /** The last command that wrote the case. */
  command: string;
  currentCommit: number;
  baselineAt: string;
  nodes: Map<string, GraphNode>;
  /** The node of each revision. */
  nodeRevisions: Map<string, string>;
  relations: Map<string, GraphRelation>;
  relationRevisions: Map<string, string>;
  commits: Map<string, string>;
  audit: Map<string, string>;
  grants: Map<string, Grant>;
  /** The text of the case's record, padded as it is stored. */
  record: Uint8Array;
}

/** What the lawyer looks at in the case graph when a turn begins. */
export interface GraphView {
  /** A past state: it may be talked about, not worked on. */
  isReadonly: boolean;
  caseCommit?: number;
  selectedNode?: { nodeId: string; revisionId?: string };
  /** What the model is told of it. */
  description: object;
}

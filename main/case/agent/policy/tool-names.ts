/** The graph's tools, in the order in which the model sees them. */
export const graphToolNames = ['case_graph_read', 'case_node_read', 'case_trace_sources', 'case_graph_apply'] as const;

/** The runtime driver's own tools that an agent of a case may use beside the case tools. */
export const nativeCaseToolNames = ['read', 'bash', 'edit', 'write', 'grep', 'find', 'ls'] as const;

/** The tools that change nothing. Every other name, those of extensions too, counts as writing. */
const readTools: ReadonlySet<string> = new Set([
  'read',
  'grep',
  'find',
  'ls',
  'case_search',
  'read_source',
  'read_artifact',
  'read_case_file',
  'case_graph_read',
  'case_node_read',
  'case_trace_sources',
]);

export function isReadOnlyCaseTool(name: string): boolean {
  return readTools.has(name);
}

/** Each name once, at its first place; those of the graph's tools only while the case has a graph. */
export function availableCaseToolNames(names: readonly string[], graphAvailable: boolean): string[] {
  const ofGraph: ReadonlySet<string> = new Set(graphToolNames);
  return [...new Set(names)].filter((name) => graphAvailable || !ofGraph.has(name));
}

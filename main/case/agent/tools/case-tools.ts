import type { ArtifactKind } from '../../../../common/case.ts';
import { behindGate, type CaseTool, type GuardedTool } from './case-tool.ts';
import { createGraphTools } from './graph-tools.ts';
import { readArtifactTool, readCaseFileTool, readSourceTool, searchTool } from './reading-tools.ts';
import type { CaseToolContext } from './tool-context.ts';

/** The tools by which an agent reads and changes one case. */
export function createCaseTools(
  getContext: () => Promise<CaseToolContext>,
  cancelled: () => boolean = () => false,
  _onSaved: (kind: ArtifactKind) => void = () => undefined,
  { includeGraphTools = false }: { includeGraphTools?: boolean } = {},
): GuardedTool[] {
  const tools: CaseTool[] = [searchTool, readSourceTool, readArtifactTool, readCaseFileTool];
  return [
    ...tools.map((tool) => behindGate(tool, getContext, cancelled)),
    ...(includeGraphTools ? createGraphTools(getContext, cancelled) : []),
  ];
}

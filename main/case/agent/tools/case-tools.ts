/*
 * Puts together the tools that an agent gets for one case. Those listed here are wrapped by
 * `behindGate`, so a tool's own `run` starts only after the checks for cancellation, policy and a
 * read-only graph. The context comes as a function because the gate asks for it anew at each call.
 */
import type { ArtifactKind } from '../../../../common/case.ts';
import { behindGate, type CaseTool, type GuardedTool } from './case-tool.ts';
import { editFileTool, organizeFilesTool, saveWorkpaperTool } from './file-tools.ts';
import { createGraphTools } from './graph-tools.ts';
import { linkResultTool } from './link-result.ts';
import { readArtifactTool, readCaseFileTool, readSourceTool, searchTool } from './reading-tools.ts';
import { saveResultTool } from './save-result.ts';
import { enterStageTool } from './stage-tool.ts';
import type { CaseToolContext } from './tool-context.ts';

/**
 * The tools by which an agent reads and changes one case. `onSaved` is told the kind of each result once its file
 * exists.
 */
export function createCaseTools(
  getContext: () => Promise<CaseToolContext>,
  cancelled: () => boolean = () => false,
  onSaved: (kind: ArtifactKind) => void = () => undefined,
  { includeGraphTools = false }: { includeGraphTools?: boolean } = {},
): GuardedTool[] {
  const tools: CaseTool[] = [
    enterStageTool,
    linkResultTool,
    searchTool,
    readSourceTool,
    readArtifactTool,
    saveResultTool(onSaved),
    readCaseFileTool,
    organizeFilesTool,
    editFileTool,
    saveWorkpaperTool,
  ];
  // The graph tools aren't wrapped here; their factory takes the context and the cancellation
  // itself.
  return [
    ...tools.map((tool) => behindGate(tool, getContext, cancelled)),
    ...(includeGraphTools ? createGraphTools(getContext, cancelled) : []),
  ];
}

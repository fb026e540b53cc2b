import { behindGate, type CaseTool, type GuardedTool } from './case-tool.ts';
import type { CaseToolContext } from './tool-context.ts';

const tools: readonly CaseTool[] = [];

/** The tools by which an agent reads and changes a case's graph. */
export function createGraphTools(
  getContext: () => Promise<CaseToolContext>,
  cancelled: () => boolean = () => false,
): GuardedTool[] {
  return tools.map((tool) => behindGate(tool, getContext, cancelled));
}

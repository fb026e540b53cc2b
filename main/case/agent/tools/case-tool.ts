import type { Actor } from '../../../../common/case.ts';
import type { CaseToolName } from '../../../../common/case-tools.ts';
import { hasCode } from '../../../../base/has-code.ts';
import type { ToolDefinition } from '../../../../runtime-driver/src/types.ts';
import { writeFailure } from '../../files/write-failure.ts';
import { AgentExecutionPolicyService, isReadingTool, StageConfirmationRequired } from '../policy/execution-policy.ts';
import { type CaseToolContext, type CaseToolResult, textResult } from './tool-context.ts';

export interface CaseTool<Arguments = unknown> extends Omit<ToolDefinition, 'name' | 'execute' | 'checkArguments'> {
  name: CaseToolName;
  /** Runs after the gate let the call pass. The driver has checked the arguments. */
  run(call: CaseToolCall<Arguments>): Promise<CaseToolResult>;
}

export interface CaseToolCall<Arguments = unknown> {
  id: string;
  input: Arguments;
  context: CaseToolContext;
  caseId: string;
  policy: AgentExecutionPolicyService;
  actor: Actor;
  cancelled: () => boolean;
}

/** A tool as the driver runs it, of whose offers to a call it needs only the first two. */
export interface GuardedTool extends ToolDefinition {
  execute(callId: string, input: unknown): Promise<CaseToolResult>;
}

/** Who is named as the one that asked for a stage. */
export function requesterOf({ context }: CaseToolCall): string {
  return context.actor?.sessionId ?? context.actor?.id ?? 'case-agent';
}

/** The one gate before every tool of a case. Its order counts: what is refused must not have been begun. */
export function behindGate(
  tool: CaseTool,
  getContext: () => Promise<CaseToolContext>,
  cancelled: () => boolean,
): GuardedTool {
  return {
    ...tool,
    async execute(id, input) {
      const context = await getContext();
      if (cancelled()) throw new Error('任务已取消');
      const { store, publish, snapshot } = context;
      const policy = context.policy ?? new AgentExecutionPolicyService(store, publish);
      try {
        await policy.assertTool(snapshot.id, tool.name);
        if (context.graphReadonly && !isReadingTool(tool.name)) {
          throw new Error('当前对话引用历史案件图，仅供查看；请回到当前工作版后再修改');
        }
        const actor = context.actor ?? nameless(context);
        const call: CaseToolCall = { id, input, context, caseId: snapshot.id, policy, actor, cancelled };
        return await store.withActor(actor, () => tool.run(call));
      } catch (error) {
        // The agent hands it on to the lawyer.
        if (hasCode(error, 'ENOSPC', 'EDQUOT')) throw new Error(writeFailure(error), { cause: error });
        if (!(error instanceof StageConfirmationRequired)) throw error;
        return { ...textResult(error.message, { stagePaused: true }), terminate: true };
      }
    },
  };
}

function nameless({ graph }: CaseToolContext): Actor {
  return { kind: 'agent', id: 'corvelane-case-agent', ...(graph && { accountId: graph.ownerId }) };
}

import { findStage, refusedUntilReleased, type Stage, type Touch } from '../../../../common/case-graph/stages.ts';
import { stageName, StageConfirmationRequired } from '../policy/execution-policy.ts';
import { type CaseTool, type CaseToolCall, requesterOf } from './case-tool.ts';
import { graphCapabilityContext } from './graph-capability.ts';
import { jsonResult } from './tool-context.ts';

export const enterStageTool: CaseTool<{ stageId: string; title: string }> = {
  name: 'case_stage_enter',
  label: '进入办案阶段',
  description: [
    '协作模式下，每个办案阶段开始时调用，在执行策略中记录当前阶段，如“证据梳理”“文书起草”。YOLO 模式下不必调用。',
    '案件信息中有 graph.stages 时只能进入其中的阶段；计划之外的工作在当前阶段内完成，不另立阶段。',
    '第一个阶段直接开始；进入之后的阶段会结束本轮，等待律师在界面放行，因此先写好小结和文件链接。',
    '它只记录阶段：不启用办理图，不创建或修改图节点，也不代替律师复核，不代替律师在界面启用功能或完成迁移。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      stageId: {
        type: 'string',
        description: 'graph.stages 中的 id；没有计划时自定，同一阶段始终用同一个，最多 160 个字符。',
      },
      title: { type: 'string', description: '律师看到的阶段名称，最多 300 个字符。' },
    },
    required: ['stageId', 'title'],
  },
  async run(call) {
    const { caseId, context, input } = call;
    const plan = (await context.graph?.stages(caseId)) ?? [];
    const { id, title } = await stageMeant(call, { id: input.stageId, title: input.title }, plan);
    const policy = await call.policy.enterStage(caseId, requesterOf(call), id, title, plan);
    return jsonResult({
      stage: policy.activeStage,
      executionMode: policy.mode,
      lawyerReviewed: false,
      operation: 'stage_enter',
      stageRecorded: true,
      graphChanged: false,
      graphActivated: false,
      graph: graphCapabilityContext(call.context.graph !== undefined),
    });
  },
};

/** One of the plan. Without a plan, and where nobody waits for a release, agents name stages as they like. */
async function stageMeant({ caseId, policy }: CaseToolCall, stage: Stage, plan: readonly Stage[]): Promise<Stage> {
  const planned = findStage(plan, stage);
  if (planned) return { id: planned.id, title: stageName(planned.title) };
  const { mode, commandPermission } = await policy.policyOf(caseId);
  if (plan.length === 0 || (mode === 'yolo' && commandPermission === 'any')) return stage;
  const all = plan.map(({ id, title }) => `${title}（${id}）`).join('、');
  throw new Error(`办理图中没有这个阶段，或有几个同名的阶段。请用其中一个的 stageId：${all}`);
}

/**
 * In collaborative mode a call may touch one stage alone: the release of one closes the other, so that it would wait for both
 * in turn for ever. `instead` says what to do.
 */
export async function requireOneStage(call: CaseToolCall, touches: readonly Touch[], instead: string): Promise<void> {
  const { caseId, context, policy } = call;
  const stages = (await context.graph?.stagesTouched(caseId, touches)) ?? [];
  if (stages.length > 1 && (await policy.policyOf(caseId)).mode === 'collaborative') throw new Error(instead);
}

/** Moves the agent's work into the stages of what is to be changed, one after the other. */
export async function enterStagesOf(call: CaseToolCall, touches: readonly Touch[]): Promise<void> {
  const { caseId, context, policy } = call;
  const { graph } = context;
  if (!graph) return;
  const plan = await graph.stages(caseId);
  try {
    for (const { id, title } of await graph.stagesTouched(caseId, touches)) {
      await policy.enterStage(caseId, requesterOf(call), id, stageName(title), plan);
    }
  } catch (error) {
    if (!(error instanceof StageConfirmationRequired)) throw error;
    throw new StageConfirmationRequired(refusedUntilReleased(error.message), { cause: error });
  }
}

import { stageName } from '../policy/execution-policy.ts';
import { type CaseTool, type CaseToolCall, requesterOf } from './case-tool.ts';
import { graphCapabilityContext } from './graph-capability.ts';
import { jsonResult } from './tool-context.ts';

export const enterStageTool: CaseTool<{ stageId: string; title: string }> = {
  name: 'case_stage_enter',
  label: '进入办案阶段',
  description: [
    '协作模式下，每个办案阶段开始时调用，在执行策略中记录当前阶段，如“证据梳理”“文书起草”。YOLO 模式下不必调用。',
    '第一个阶段直接开始；进入之后的阶段会结束本轮，等待律师在界面放行，因此先写好小结和文件链接。',
    '它只记录阶段：不启用办理图，不创建或修改图节点，也不代替律师复核，不代替律师在界面启用功能或完成迁移。',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: {
      stageId: { type: 'string', description: '阶段标识；同一阶段始终用同一个，最多 160 个字符。' },
      title: { type: 'string', description: '律师看到的阶段名称，最多 300 个字符。' },
    },
    required: ['stageId', 'title'],
  },
  async run(call) {
    const { stageId, title } = call.input;
    const policy = await call.policy.enterStage(call.caseId, requesterOf(call), stageId, title);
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

/** Moves the agent's work into the stages that these nodes of the graph lie in, one after the other. */
export async function enterStagesOf(call: CaseToolCall, nodeIds: readonly string[]): Promise<void> {
  const { caseId, context, policy } = call;
  const stages = new Map<string, string>();
  for (const nodeId of nodeIds) {
    const stage = await context.graph?.stageForNode(caseId, nodeId);
    if (!stage) continue;
    // The work ends in the stage of the last change.
    stages.delete(stage.id);
    stages.set(stage.id, stage.title);
  }
  // The release of one stage closes the other, so that the call would wait for both in turn for ever.
  if (stages.size > 1 && (await policy.isCollaborative(caseId))) {
    throw new Error(
      '协作模式下，一次只能修改一个阶段的节点。请按阶段分开提交，先提交当前阶段的，其他阶段由律师放行。两个阶段之间的先后关系，请律师在界面中修改。',
    );
  }
  for (const [id, title] of stages) {
    await policy.enterStage(caseId, requesterOf(call), id, stageName(title));
  }
}

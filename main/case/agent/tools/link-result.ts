/*
 * Ties papers already saved in a case to a task in its graph, by "produces" relations that run
 * from the task to the artifact. The tool hands its input to linkResults, which checks the task,
 * the stages and the policy before it reads one snapshot of the graph. Each file version is
 * resolved to its node, and linkTo compares that node with the snapshot. The changes for all files
 * are gathered first and sent in one request, so a file that is refused stops the call before any
 * link is written.
 */
import type { FileRef } from '../../../../common/case.ts';
import type { CaseGraphChange, CaseGraphNode, CaseGraphSnapshot } from '../../../../common/graph-records.ts';
import type { CaseTool, CaseToolCall } from './case-tool.ts';
import { enterStagesOf, requireOneStage } from './stage-tool.ts';
import { jsonResult } from './tool-context.ts';

export const linkResultTool: CaseTool<{ taskId: string; files: FileRef[] }> = {
  name: 'case_link_result',
  label: '关联已保存成果',
  description:
    '把已有的文书或工作底稿关联到办理图中的任务：计划之前写成的，或 save_result 报告关联失败的（files 照抄那次返回的 outputs）。关联不代表任务执行完成，也不代表律师已复核。',
  parameters: {
    type: 'object',
    properties: {
      taskId: { type: 'string' },
      files: {
        type: 'array',
        minItems: 1,
        items: {
          type: 'object',
          properties: { fileId: { type: 'string' }, versionId: { type: 'string' } },
          required: ['fileId', 'versionId'],
        },
      },
    },
    required: ['taskId', 'files'],
  },
  async run(call) {
    const { taskId, files } = call.input;
    await linkResults(call, taskId, files);
    return jsonResult(
      { saved: true, linked: true, taskId, executionCompleted: false, lawyerReviewed: false },
      { operation: 'result_link' },
    );
  },
};

/** Nothing that the agent could do would ever join what lies in two stages. */
export const linkedByLawyer =
  '协作模式下，一次只能涉及一个阶段，而这些文书与任务分属不同阶段。保存文书时 taskId 填 ""，各阶段的分开保存；与其他阶段的任务关联，请律师在界面中完成。本次没有保存任何内容。';

/** Makes the task produce exactly these versions. What is linked already stays as it is. */
export async function linkResults(call: CaseToolCall, taskId: string, files: readonly FileRef[]): Promise<void> {
  const { context, caseId, policy, actor, cancelled } = call;
  const { graph } = context;
  if (!graph) throw new Error('案件图未启用，成果已保存但未关联任务');
  const task = await graph.node(caseId, taskId);
  if (task.kind !== 'task') throw new Error('成果只能关联办理任务');
  await requireOneStage(call, [taskId, ...files.map(({ fileId }) => fileId)], linkedByLawyer);
  await enterStagesOf(call, [taskId]);
  await policy.assertTool(caseId, 'case_link_result');

  const surroundings = await graph.snapshot(caseId, undefined, taskId);
  const changes: CaseGraphChange[] = [];
  for (const { fileId, versionId } of files) {
    const result = await graph.revisionForFile(caseId, fileId, versionId);
    if (result.kind !== 'artifact') throw new Error('任务成果必须是已保存的工作底稿或文书');
    changes.push(...linkTo(result, taskId, surroundings));
  }
  // When every file is linked at the right revision, no change is sent, so the same call can be
  // repeated.
  if (changes.length > 0) {
    const reason = '将已保存成果关联办理任务';
    // The changes were worked out from this snapshot, so the request names its commit as the state
    // they apply to.
    const request = { expectedCaseCommit: surroundings.commit, reason, changes };
    await graph.change(caseId, request, actor, cancelled, true);
  }
  context.publish(await context.store.get(caseId));
}

function linkTo(result: CaseGraphNode, taskId: string, { relations }: CaseGraphSnapshot): CaseGraphChange[] {
  const targetRevisionId = result.revision.id;
  // Looked up by node, not by revision: if the relation targets r1 and the file version resolves
  // to r2, that relation is updated, and no second one is created beside it.
  const link = relations.find(({ kind, from, to }) => kind === 'produces' && from === taskId && to === result.id);
  if (!link) return [{ op: 'createRelation', kind: 'produces', from: taskId, to: result.id, targetRevisionId }];
  if (link.revision.targetRevisionId === targetRevisionId) return [];
  return [{ op: 'updateRelation', relationId: link.id, targetRevisionId }];
}

import type { ExecutionPolicy } from '../../../../common/case.ts';
import type { Stage } from '../../../../common/case-graph/stages.ts';
import { graphToolNames } from '../../../../common/case-tools.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';

export interface GraphCapability {
  available: boolean;
  tools: readonly string[];
  instruction: string;
}

const loaded = [
  '办理图工具已在本会话加载。',
  '先用 case_graph_read 读取真实的提交号和节点，再在宿主许可内用 case_graph_apply 修改；只有工具返回成功才说明图已改变。',
  'case_stage_enter 只记录执行阶段，不创建图节点，也不改变任何功能开关。',
].join('');

const notLoaded = [
  '本会话没有加载办理图功能。须先由律师在界面启用办理图，并完成重启或迁移。',
  'case_stage_enter 只记录执行阶段，它成功不代表办理图已启用。',
  '不得用命令、配置文件、环境变量或迁移标记绕过界面启用。',
].join('');

/** Tells the model whether the case has a graph, and what to do about it. */
export function graphCapabilityContext(available: boolean): GraphCapability {
  return { available, tools: available ? graphToolNames : [], instruction: available ? loaded : notLoaded };
}

/** The stages that an agent has to know, since it stops before each further one; without a plan it names its own. */
export async function stagesToEnter(
  graph: CaseGraphOperations | undefined,
  caseId: string,
  { mode }: Pick<ExecutionPolicy, 'mode'>,
): Promise<readonly Stage[] | undefined> {
  const stages = mode === 'collaborative' ? await graph?.stages(caseId) : undefined;
  return stages?.length ? stages : undefined;
}

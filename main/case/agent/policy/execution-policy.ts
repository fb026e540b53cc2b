import { type ExecutionPolicy, executionPolicy, type Matter } from '../../../../common/case.ts';
import { changesOfTool } from '../../../../common/case-tools.ts';
import { now } from '../../../../base/now.ts';
import type { ExtensionFactory, ExtensionHooks } from '../../../../runtime-driver/src/types.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';

/** The agent must stop until the lawyer releases a stage. The message is what the model is told. */
export class StageConfirmationRequired extends Error {}

/** What the lawyer lets the agent do in each case, and the stage that the agent's work is in. */
export class AgentExecutionPolicyService {
  private readonly store: MatterStore;
  private readonly publish: ReportMatter;
  /** How to stop the agents that work on a case now, by case and run. */
  private readonly runs = new Map<string, Map<string, () => unknown>>();

  constructor(store: MatterStore, publish: ReportMatter) {
    this.store = store;
    this.publish = publish;
  }

  /** Announces an agent's run, which a tightening of the policy aborts. Call the answer when the run has ended. */
  register(caseId: string, runId: string, abort: () => unknown): () => void {
    const runs = this.runs.get(caseId) ?? new Map<string, () => unknown>();
    this.runs.set(caseId, runs.set(runId, abort));
    return () => {
      if (runs.get(runId) !== abort) return;
      runs.delete(runId);
      if (runs.size === 0 && this.runs.get(caseId) === runs) this.runs.delete(caseId);
    };
  }

  async update(
    caseId: string,
    { mode, commandPermission }: Pick<ExecutionPolicy, 'mode' | 'commandPermission'>,
  ): Promise<Matter> {
    const isKnown = ['yolo', 'collaborative'].includes(mode) && ['any', 'read-only'].includes(commandPermission);
    if (!isKnown) throw new Error('执行策略无效');
    let isTighter = false;
    const matter = await this.store.mutate(caseId, (matter) => {
      const { pendingStage, ...before } = executionPolicy(matter);
      isTighter =
        (before.commandPermission === 'any' && commandPermission === 'read-only') ||
        (before.mode === 'yolo' && mode === 'collaborative');
      matter.executionPolicy = {
        ...before,
        mode,
        commandPermission,
        revision: before.revision + 1,
        ...(pendingStage && mode === 'collaborative' && { pendingStage }),
      };
    });
    this.publish(matter);
    if (isTighter) this.abortRuns(caseId);
    return matter;
  }

  /** Fails when the tool may not run now. The last saved policy counts, so a change holds for the very next call. */
  async assertTool(caseId: string, toolName: string, addedBy?: ToolOrigin): Promise<void> {
    const policy = executionPolicy(await this.store.get(caseId));
    if (isReadingTool(toolName, addedBy) || (changesOfTool(toolName) === 'stage' && addedBy !== 'extension')) return;
    if (policy.commandPermission === 'read-only') throw new Error('当前案件只允许读取，命令及写入已由宿主阻止。');
    if (policy.mode === 'yolo') return;
    if (policy.pendingStage) {
      throw new StageConfirmationRequired(
        `等待律师放行阶段：${policy.pendingStage.title}。已保存成果保留，尚未完成后续任务。`,
      );
    }
    if (!policy.activeStage) throw new Error('协作模式须先调用 case_stage_enter 声明本轮办案阶段。');
  }

  /** Moves the agent's work into a stage, or asks the lawyer for it. */
  async enterStage(caseId: string, runId: string, stageId: string, title: string): Promise<ExecutionPolicy> {
    if (!isName(stageId, 160) || !isName(title, 300)) throw new Error('阶段标识或名称无效');
    const matter = await this.store.mutate(caseId, (matter) => {
      const policy = executionPolicy(matter);
      if (policy.pendingStage || policy.activeStage?.id === stageId) return;
      const mustWait = policy.mode === 'collaborative' && policy.activeStage !== undefined;
      const stage = { id: stageId, title };
      matter.executionPolicy = {
        ...policy,
        revision: policy.revision + 1,
        ...(mustWait ? { pendingStage: { ...stage, requestedBy: runId, requestedAt: now() } } : { activeStage: stage }),
      };
    });
    this.publish(matter);
    const policy = executionPolicy(matter);
    // An earlier stage may still be waiting: then that one is named.
    if (policy.pendingStage) {
      throw new StageConfirmationRequired(
        `阶段“${policy.pendingStage.title}”待律师放行；停止执行，在界面确认后由律师继续任务。放行不代表复核。`,
      );
    }
    return policy;
  }

  /** The lawyer's release of the stage that waits. It resumes nothing and reviews nothing. */
  async approveStage(caseId: string, stageId: string): Promise<Matter> {
    const matter = await this.store.mutate(caseId, (matter) => {
      const { pendingStage, ...policy } = executionPolicy(matter);
      if (!pendingStage || pendingStage.id !== stageId) throw new Error('待确认阶段已变化，请刷新后重试');
      const activeStage = { id: pendingStage.id, title: pendingStage.title };
      matter.executionPolicy = { ...policy, activeStage, revision: policy.revision + 1 };
    });
    this.publish(matter);
    return matter;
  }

  /** Applies the case's policy to every tool of a session that works on nothing but this case. */
  extension(caseId: string): ExtensionFactory {
    return (api) => {
      api.on('tool_call', async ({ toolName, addedBy }) => {
        try {
          await this.assertTool(caseId, toolName, addedBy);
          return undefined;
        } catch (error) {
          return { block: true, reason: refusalText(error) };
        }
      });
      api.on('tool_result', ({ details }) => (failedCaseToolResult(details) ? { isError: true } : undefined));
    };
  }

  private abortRuns(caseId: string): void {
    for (const abort of this.runs.get(caseId)?.values() ?? []) {
      // Each on a turn of its own: one that fails or takes long keeps no other from being stopped.
      setImmediate(() => void new Promise((resolve) => resolve(abort())).catch(() => undefined));
    }
  }
}

export type ToolOrigin = Parameters<ExtensionHooks['tool_call']>[0]['addedBy'];

/** Only the program's own tools are known to change nothing: one of an extension may bear the name of any of them. */
export function isReadingTool(name: string, addedBy: ToolOrigin = 'application'): boolean {
  return addedBy === 'application' && changesOfTool(name) === 'nothing';
}

/** What the model is told when a call was refused. */
export function refusalText(error: unknown): string {
  return (error instanceof Error && error.message) || '宿主执行策略阻止调用';
}

/** True when a tool did only part of its work, though it answered. */
export function failedCaseToolResult(details: unknown): boolean {
  return typeof details === 'object' && details !== null && 'failed' in details && details.failed === true;
}

function isName(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= limit;
}

import { isDeepStrictEqual } from 'node:util';
import { type ExecutionPolicy, executionPolicy, type Matter } from '../../../../common/case.ts';
import { findStage, refusedUntilReleased, refusalOf, type Stage } from '../../../../common/case-graph/stages.ts';
import { changesOfTool } from '../../../../common/case-tools.ts';
import { now } from '../../../../base/now.ts';
import type { ExtensionFactory, ExtensionHooks } from '../../../../runtime-driver/src/types.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import type { MatterStore, ReportMatter } from '../../record/matter-store.ts';

/** The agent must stop until the lawyer releases a stage. The message is what the model is told. */
export class StageConfirmationRequired extends Error {}

/** Names the cases whose choice also holds for a case: a copy may do no more than its project. */
type CasesAbove = (caseId: string) => Promise<readonly string[]>;

interface Run {
  abort: () => unknown;
  above: CasesAbove;
}

class Known {
  /** How to stop the agents that work on a case now, by case and run. */
  readonly runs = new Map<string, Map<string, Run>>();
  /** The policies in force, by case. An agent's commands could change the stored ones: those are believed only once. */
  readonly inForce = new Map<string, ExecutionPolicy>();
}

type Choice = Pick<ExecutionPolicy, 'mode' | 'commandPermission'>;

/** What the lawyer lets the agent do in each case, and the stage that the agent's work is in. */
export class AgentExecutionPolicyService {
  private readonly store: MatterStore;
  private readonly publish: ReportMatter;
  private readonly above: CasesAbove;
  private readonly known: Known;

  constructor(
    store: MatterStore,
    publish: ReportMatter,
    above: CasesAbove = () => Promise.resolve([]),
    known = new Known(),
  ) {
    this.store = store;
    this.publish = publish;
    this.above = above;
    this.known = known;
  }

  /** The same for an agent that may do no more than those who work on these cases. */
  heldAlsoBy(caseIds: readonly string[]): AgentExecutionPolicyService {
    const above = async (id: string) => [...(await this.above(id)), ...caseIds];
    return new AgentExecutionPolicyService(this.store, this.publish, above, this.known);
  }

  /** Announces an agent's run, which a tightening of the policy aborts. Call the answer when the run has ended. */
  register(caseId: string, runId: string, abort: () => unknown): () => void {
    const { runs: all } = this.known;
    const runs = all.get(caseId) ?? new Map<string, Run>();
    const run = { abort, above: this.above };
    all.set(caseId, runs.set(runId, run));
    return () => {
      // Its last command may have changed the record.
      this.policyOf(caseId).catch(() => undefined);
      if (runs.get(runId) !== run) return;
      runs.delete(runId);
      if (runs.size === 0 && all.get(caseId) === runs) all.delete(caseId);
    };
  }

  async update(caseId: string, { mode, commandPermission }: Choice): Promise<Matter> {
    const isKnown = ['yolo', 'collaborative'].includes(mode) && ['any', 'read-only'].includes(commandPermission);
    if (!isKnown) throw new Error('执行策略无效');
    const choice = { mode, commandPermission };
    const above = await this.policiesAbove(caseId);
    if (isTighter(above.reduce<Choice>(stricter, choice), choice)) {
      throw new Error('工作副本的执行方式不能比主目录宽松，请先在主目录的对话中更改。');
    }
    const before = await this.ownPolicy(caseId);
    const matter = await this.change(caseId, ({ pendingStage, ...policy }) => ({
      ...policy,
      ...choice,
      revision: policy.revision + 1,
      ...(pendingStage && mode === 'collaborative' && { pendingStage }),
    }));
    if (isTighter(choice, before)) await this.abortRuns(caseId);
    return matter;
  }

  /** Writes down in a copy's case what its project holds it to: its windows show that, and it stays without the project. */
  async takeOver(matter: Matter): Promise<Matter> {
    const own = await this.ownPolicy(matter.id);
    const held = await this.policyOf(matter.id);
    if (!isTighter(held, own)) return matter;
    return this.change(matter.id, (policy) => ({ ...stricter(policy, held), revision: policy.revision + 1 }));
  }

  /** Fails when the tool may not run now. A change holds for the very next call. */
  async assertTool(caseId: string, toolName: string, addedBy?: ToolOrigin): Promise<void> {
    const refusal = refusalOf(await this.policyOf(caseId));
    if (isReadingTool(toolName, addedBy) || (changesOfTool(toolName) === 'stage' && addedBy !== 'extension')) return;
    switch (refusal?.kind) {
      case 'read-only':
        throw new Error(onlyReading);
      case 'no-stage':
        throw new Error('协作模式须先调用 case_stage_enter 声明本轮办案阶段。');
      case 'waiting':
        throw new StageConfirmationRequired(
          refusedUntilReleased(`等待律师放行阶段：${refusal.stage.title}。已保存成果保留，尚未完成后续任务。`),
        );
      case 'elsewhere':
      case undefined:
    }
  }

  /** For what the lawyer has ordered himself, and not an agent: no stage has to be open for it. */
  async assertOrdered(caseId: string): Promise<void> {
    if (refusalOf(await this.policyOf(caseId))?.kind === 'read-only') throw new Error(onlyReading);
  }

  /** Moves the agent's work into a stage, or asks the lawyer for it. `plan` is what the case is planned in, if it is. */
  async enterStage(
    caseId: string,
    runId: string,
    stageId: string,
    title: string,
    plan: readonly Stage[] = [],
  ): Promise<ExecutionPolicy> {
    if (!isName(stageId, 160) || !isName(title, longestTitle)) throw new Error('阶段标识或名称无效');
    const { mode } = await this.policyOf(caseId);
    const matter = await this.change(caseId, (policy) => {
      const { activeStage, pendingStage } = policy;
      if (pendingStage || activeStage?.id === stageId) return policy;
      // One that was entered before it was planned only gets its place in the plan.
      const isOpen = activeStage !== undefined && findStage(plan, activeStage)?.id === stageId;
      const mustWait = mode === 'collaborative' && activeStage !== undefined && !isOpen;
      const stage = { id: stageId, title };
      return {
        ...policy,
        revision: policy.revision + 1,
        ...(mustWait ? { pendingStage: { ...stage, requestedBy: runId, requestedAt: now() } } : { activeStage: stage }),
      };
    });
    const policy = executionPolicy(matter);
    // An earlier stage may still be waiting: then that one is named.
    if (policy.pendingStage) {
      throw new StageConfirmationRequired(
        `阶段“${policy.pendingStage.title}”待律师放行；停止执行，在界面确认后由律师继续任务。放行不代表复核。`,
      );
    }
    return policy;
  }

  /** The lawyer has changed the case graph, and perhaps renamed the stage that waits there, or put it away. */
  async followStage(caseId: string, graph: Pick<CaseGraphOperations, 'node'>): Promise<void> {
    const { pendingStage } = await this.ownPolicy(caseId);
    // Agents also name stages that stand in no graph.
    const node = pendingStage && (await graph.node(caseId, pendingStage.id).catch(() => undefined));
    if (!node) return;
    const { archived, data } = node.revision;
    const title = stageName(data.title);
    if (!archived && title === pendingStage.title) return;
    await this.change(caseId, (policy) => {
      const { pendingStage: waiting, ...others } = policy;
      if (waiting?.id !== node.id) return policy;
      return { ...others, revision: policy.revision + 1, ...(!archived && { pendingStage: { ...waiting, title } }) };
    });
  }

  /** The lawyer's release of the stage that waits. It resumes nothing and reviews nothing. */
  approveStage(caseId: string, stageId: string): Promise<Matter> {
    return this.change(caseId, ({ pendingStage, ...policy }) => {
      if (!pendingStage || pendingStage.id !== stageId) throw new Error('待确认阶段已变化，请刷新后重试');
      const activeStage = { id: pendingStage.id, title: pendingStage.title };
      return { ...policy, activeStage, revision: policy.revision + 1 };
    });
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

  /** What holds for the case, whoever has said it. The stages are its own. */
  async policyOf(caseId: string): Promise<ExecutionPolicy> {
    return (await this.policiesAbove(caseId)).reduce(stricter, await this.ownPolicy(caseId));
  }

  private async policiesAbove(caseId: string): Promise<ExecutionPolicy[]> {
    return Promise.all((await this.above(caseId)).map((id) => this.ownPolicy(id)));
  }

  private async ownPolicy(caseId: string): Promise<ExecutionPolicy> {
    const { inForce } = this.known;
    const stored = executionPolicy(await this.store.get(caseId));
    const held = inForce.get(caseId);
    if (!held) inForce.set(caseId, stored);
    // Somebody has changed the record behind the lawyer's back.
    else if (!isDeepStrictEqual(stored, held)) await this.change(caseId, (policy) => policy);
    return inForce.get(caseId)!;
  }

  private async change(caseId: string, next: (policy: ExecutionPolicy) => ExecutionPolicy): Promise<Matter> {
    const { inForce } = this.known;
    let [before, changed]: (ExecutionPolicy | undefined)[] = [];
    try {
      const matter = await this.store.mutate(caseId, (matter) => {
        before = inForce.get(caseId);
        changed = next(before ?? executionPolicy(matter));
        matter.executionPolicy = changed;
        inForce.set(caseId, changed);
      });
      this.publish(matter);
      return matter;
    } catch (error) {
      // What couldn't be saved doesn't hold.
      if (inForce.get(caseId) === changed) inForce.delete(caseId);
      if (before && !inForce.has(caseId)) inForce.set(caseId, before);
      throw error;
    }
  }

  private async abortRuns(caseId: string): Promise<void> {
    for (const [id, runs] of this.known.runs) {
      for (const { abort, above } of runs.values()) {
        if (id !== caseId && !(await above(id).catch((): string[] => [])).includes(caseId)) continue;
        // Each on a turn of its own: one that fails or takes long keeps no other from being stopped.
        setImmediate(() => void new Promise((resolve) => resolve(abort())).catch(() => undefined));
      }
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

function stricter<Policy extends Choice>(one: Policy, other: Choice): Policy {
  return {
    ...one,
    mode: other.mode === 'collaborative' ? other.mode : one.mode,
    commandPermission: other.commandPermission === 'read-only' ? other.commandPermission : one.commandPermission,
  };
}

function isTighter(next: Choice, before: Choice): boolean {
  return (
    (before.commandPermission === 'any' && next.commandPermission === 'read-only') ||
    (before.mode === 'yolo' && next.mode === 'collaborative')
  );
}

const onlyReading = '当前案件只允许读取，命令及写入已由宿主阻止。';

const longestTitle = 300;

/** The graph allows longer names. */
export function stageName(title: string): string {
  return title.length > longestTitle ? `${title.slice(0, longestTitle - 1)}…` : title;
}

function isName(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= limit;
}

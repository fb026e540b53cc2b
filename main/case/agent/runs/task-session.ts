import { join } from 'node:path';
import type { Matter } from '../../../../common/case.ts';
import { executionPolicy } from '../../../../common/case.ts';
import { changesOfTool, nativeCaseToolNames } from '../../../../common/case-tools.ts';
import type { TaskSession } from '../../../../runtime-driver/src/task-session.ts';
import type { ToolDefinition } from '../../../../runtime-driver/src/types.ts';
import type { CaseGraphOperations } from '../../record/case-graph.ts';
import { CASE_RULES, EXECUTION_INSTRUCTIONS, LEGAL_SYSTEM } from '../policy/instructions.ts';
import { writtenText } from '../written-text.ts';
import { graphCapabilityContext, stagesToEnter } from '../tools/graph-capability.ts';
import type { WorkflowServices } from './workflow-services.ts';

interface TaskOptions {
  runId: string;
  /** The working folder. */
  cwd: string;
  /** The case that it is done for: a firm may keep it to a model in the house. */
  matter: Matter;
  systemPrompt?: string;
  /** With them it works in the case, by its policy and with the agent's own tools. Without them it only answers. */
  tools?: readonly ToolDefinition[];
  /**
   * It makes one thing that the lawyer has ordered, and reads for that: of the agent's own tools it gets those that change
   * nothing, and no rules for work that it can't do. No stage has to be open for it.
   */
  isOrdered?: boolean;
}

/** One piece of work for a model. Whoever creates it disposes of it. */
export async function createSession(
  { store, graph, driver, account, policy, selection }: WorkflowServices,
  { runId, cwd, matter, systemPrompt = LEGAL_SYSTEM, tools, isOrdered = false }: TaskOptions,
): Promise<{ session: TaskSession }> {
  const choices = (await account.modelOptions(runId)) ?? (await selection(matter));
  if (!tools) {
    const workspace = { workspaceId: runId, path: cwd };
    const sessionsFolder = join(cwd, 'sessions');
    return driver.createTaskSession({ workspace, sessionsFolder, systemPrompt, tools: [], ...choices });
  }
  const names = tools.map(({ name }) => name);
  const own = nativeCaseToolNames.filter((name) => !isOrdered || changesOfTool(name) === 'nothing');
  return driver.createTaskSession({
    workspace: { workspaceId: matter.id, displayName: matter.name, path: cwd },
    sessionsFolder: join(store.directory(matter.id), 'sessions'),
    systemPrompt: isOrdered ? systemPrompt : await withCaseRules(systemPrompt, matter, graph),
    extensionFactories: isOrdered ? [] : [policy.extension(matter.id)],
    customTools: tools,
    tools: [...own, ...names],
    ...choices,
  });
}

async function withCaseRules(
  systemPrompt: string,
  matter: Matter,
  graph: CaseGraphOperations | undefined,
): Promise<string> {
  const policy = executionPolicy(matter);
  const state = {
    ...graphCapabilityContext(graph !== undefined),
    stages: await stagesToEnter(graph, matter.id, policy),
  };
  return [
    systemPrompt,
    CASE_RULES,
    EXECUTION_INSTRUCTIONS,
    `宿主当前的执行策略：${JSON.stringify(policy)}`,
    `办理图当前能力（graph）：${JSON.stringify(state)}`,
  ].join('\n');
}

/** Fails when the last answer didn't come to its end. */
export function checkOutcome({ messages }: Pick<TaskSession, 'messages'>): void {
  const last = messages.findLast(({ role }) => role === 'assistant');
  if (last?.stopReason === 'error' || last?.stopReason === 'aborted') {
    throw new Error(last.errorMessage || '模型运行未完成');
  }
}

/** The text of the last answer. One that the model's length limit cut off would pass for a whole one. */
export function wholeAnswer(session: Pick<TaskSession, 'messages' | 'lastAssistantText'>): string | undefined {
  checkOutcome(session);
  if (session.messages.findLast(({ role }) => role === 'assistant')?.stopReason === 'length') {
    throw new Error('模型的回答达到长度上限，没有写完，因此未采用。请重试，或换用其他模型。');
  }
  const { lastAssistantText: text } = session;
  return text && writtenText(text);
}

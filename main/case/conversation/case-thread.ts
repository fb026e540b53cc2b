import { randomUUID } from 'node:crypto';
import { relative, resolve } from 'node:path';
import { graphToolNames, nativeCaseToolNames } from '../../../common/case-tools.ts';
import type { AgentMessage, ExtensionApi, ExtensionContext } from '../../../runtime-driver/src/types.ts';
import type { LegalBridge } from '../legal-bridge.ts';
import type { ProjectCaseContext } from '../owners/owner-context.ts';
import { portable } from '../record/file-identity.ts';
import { isReadingTool, refusalText, type ToolOrigin } from '../agent/policy/execution-policy.ts';
import type { CaseToolContext } from '../agent/tools/tool-context.ts';
import { withoutCutCitation } from '../agent/written-citations.ts';
import { checkCitations } from './check-citations.ts';
import { endSelection, type GraphView, readGraphView } from './graph-view.ts';
import { linkCaseFiles } from './link-case-files.ts';
import { promptWithCase, promptWithoutCase } from './system-prompt.ts';

/** What is settled when an agent's turn begins, and holds until it ends. */
interface Turn {
  readonly organizationRunId: string;
  /** Absent while the case is not found yet, and when it can't be: then no tool may run. */
  project?: ProjectCaseContext;
  graphView?: GraphView | undefined;
  /** The files that the agent's general tools write, by their paths in the folder. */
  readonly written: Set<string>;
  organizationTaskId?: string | undefined;
  isOver?: boolean;
  releasePolicyRun?: (() => void) | undefined;
}

/** What all threads have in common. */
export interface ThreadSurroundings {
  /** Nothing while the case side isn't there yet. */
  getBridge(): LegalBridge | undefined;
  /** Tells the lawyer what is the matter with the case's folder, once. */
  tellNotice(project: ProjectCaseContext, tell: (message: string) => void): void;
}

/** One agent session as a thread of a case. */
export class CaseThread {
  private readonly api: ExtensionApi;
  private readonly surroundings: ThreadSurroundings;
  private context: ExtensionContext | undefined;
  private turn: Turn = newTurn();
  /** The tools that the case adds; known once they are made. */
  toolNames: readonly string[] = [];

  constructor(api: ExtensionApi, surroundings: ThreadSurroundings) {
    this.api = api;
    this.surroundings = surroundings;
  }

  readonly isCancelled = (): boolean => this.context?.signal?.aborted ?? false;

  start(context: ExtensionContext): void {
    this.context = context;
    this.activateTools(false);
  }

  /** The system prompt of the turn that begins now. */
  async beginTurn(systemPrompt: string, context: ExtensionContext): Promise<string> {
    this.release();
    const turn = newTurn();
    this.turn = turn;
    this.start(context);
    const bridge = this.surroundings.getBridge();
    if (!bridge) return promptWithoutCase(systemPrompt, '案件服务尚未就绪，请等待应用完成初始化。');
    let project: ProjectCaseContext;
    try {
      project = await bridge.forPath(context.cwd, context.sessionId);
    } catch (error) {
      return promptWithoutCase(
        systemPrompt,
        (error instanceof Error && error.message) || '当前项目服务不可用，请在界面检查启用或迁移状态。',
      );
    }
    // Stopped meanwhile: nothing may be announced that no end would take back.
    if (this.turn !== turn || this.isCancelled()) return systemPrompt;
    turn.project = project;
    this.activateTools(project.graph !== undefined);
    turn.releasePolicyRun = project.policy.register(project.snapshot.id, context.sessionId, () => context.abort());
    turn.graphView = await readGraphView(project, context.sessionId);
    this.surroundings.tellNotice(project, (message) => context.ui.notify(message));
    return promptWithCase(systemPrompt, project, turn.graphView);
  }

  /** Why a tool may not run. */
  async refusalOf(toolName: string, addedBy: ToolOrigin): Promise<string | undefined> {
    const { project, graphView } = this.turn;
    if (!project) return '案件上下文尚未就绪';
    if (graphView?.isReadonly && !isReadingTool(toolName, addedBy)) {
      return '当前对话引用历史案件图，仅供查看；请回到当前工作版后再修改';
    }
    try {
      await project.policy.assertTool(project.snapshot.id, toolName, addedBy);
      return undefined;
    } catch (error) {
      return refusalText(error);
    }
  }

  /** What the agent's own tools write in the folder is the agent's, whether or not an answer names it. */
  noteWriting(toolName: string, input: unknown): void {
    const { project, written } = this.turn;
    if (!project || !this.context || (toolName !== 'write' && toolName !== 'edit')) return;
    const { path } = Object(input) as { path?: unknown };
    if (typeof path !== 'string') return;
    const { cwd } = this.context;
    const inFolder = portable(relative(cwd, resolve(cwd, path)));
    written.add(inFolder);
    project.files.agentFiles.note(project.snapshot.id, inFolder);
  }

  /** What the case tools work on at this moment. */
  async toolContext(): Promise<CaseToolContext> {
    const bridge = this.surroundings.getBridge();
    const { context, turn } = this;
    if (!bridge || !context) throw new Error('案件服务尚未就绪');
    const { project = await bridge.forPath(context.cwd, context.sessionId), graphView } = turn;
    const { sessionId } = context;
    return {
      ...project,
      actor: { kind: 'agent', id: sessionId, sessionId, accountId: bridge.account.ownerId },
      graphReadonly: graphView?.isReadonly,
      graphCaseCommit: graphView?.caseCommit,
      selectedGraphNode: graphView?.selectedNode,
      organization: {
        runId: turn.organizationRunId,
        taskId: turn.organizationTaskId,
        async onTask(taskId) {
          turn.organizationTaskId = taskId;
          // The agent was stopped while the files were moved.
          if (turn.isOver) await project.files.closeOrganization(project.snapshot.id, taskId, true);
        },
      },
    };
  }

  /** An answer with its files and sources as the lawyer can open them; nothing when it stays as it is. */
  async completed(message: AgentMessage): Promise<AgentMessage | undefined> {
    const { project } = this.turn;
    if (!project || !this.context || message.role !== 'assistant') return undefined;
    const texts = message.content.map((part) =>
      typeof part['text'] === 'string' && part.type === 'text' ? part['text'] : undefined,
    );
    const isCut = ['length', 'aborted', 'error'].includes(message.stopReason ?? '');
    const meant = isCut ? texts.map((text) => text && withoutCutCitation(text)) : texts;
    const linked = await linkCaseFiles(meant, project, this.context.cwd);
    const checked = await checkCitations(linked, project);
    if (checked.every((text, index) => text === texts[index])) return undefined;
    const content = message.content.map((part, index) =>
      checked[index] === undefined ? part : { ...part, text: checked[index] },
    );
    return { ...message, content };
  }

  async endTurn(isCancelled = this.isCancelled()): Promise<void> {
    const { project, graphView, organizationTaskId: taskId, written } = this.turn;
    this.turn.isOver = true;
    this.release();
    // Each open thread would keep the whole case as it stood at its last question.
    this.turn = newTurn();
    if (!project) return;
    const { files, snapshot } = project;
    if (graphView && !isCancelled) await endSelection(project, graphView).catch(console.error);
    try {
      if (written.size > 0) await files.syncAnyway(snapshot.id);
    } finally {
      // Whoever changes these files later is somebody else.
      files.agentFiles.forget(snapshot.id, written);
      if (taskId !== undefined) await files.closeOrganization(snapshot.id, taskId, isCancelled);
    }
  }

  private release(): void {
    this.turn.releasePolicyRun?.();
    this.turn.releasePolicyRun = undefined;
  }

  private activateTools(graphAvailable: boolean): void {
    const names = [...this.api.getActiveTools(), ...nativeCaseToolNames, ...this.toolNames];
    // Each once, at its first place.
    this.api.setActiveTools([...new Set(names)].filter((name) => graphAvailable || !graphToolNames.includes(name)));
  }
}

function newTurn(): Turn {
  return { organizationRunId: randomUUID(), written: new Set() };
}

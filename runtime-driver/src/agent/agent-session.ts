import { setTimeout as pause } from 'node:timers/promises';
import type { LanguageModelV3FunctionTool } from '@ai-sdk/provider';
import { helpOf } from '../caught-errors.ts';
import type { KeyGuard } from '../config/key-guard.ts';
import type { Dialogs } from '../extensions/dialogs.ts';
import { SessionExtensions } from '../extensions/session-extensions.ts';
import type { ExtensionHost } from '../extensions/session-extensions.ts';
import { withinTime } from '../extensions/within-time.ts';
import { ModelError } from '../internal.ts';
import type {
  ExtensionResource,
  ModelInfo,
  ModelRequest,
  ModelScope,
  ModelSelection,
  ModelSource,
  ResolvedModel,
  SessionResources,
} from '../internal.ts';
import { textOf } from '../sessions/entries.ts';
import type { AssistantMessage, ToolResultMessage } from '../sessions/entries.ts';
import type { Pictures } from '../sessions/pictures.ts';
import type { ReadingWork } from '../reading-work.ts';
import type { SessionFile } from '../sessions/session-file.ts';
import { remarkOn } from '../sessions/transcript.ts';
import { KnownTexts } from '../tools/known-texts.ts';
import { nativeTools } from '../tools/native-tools.ts';
import type {
  ExtensionCompatibilityIssue,
  ExtensionContext,
  HostUiRequest,
  ProviderConfig,
  ToolDefinition,
  WorkspaceRef,
} from '../types.ts';
import { AnswerLog } from './answer-log.ts';
import { emptyAnswer, receiveAnswer, saidIn } from './answer.ts';
import type { ArrivingAnswer } from './answer.ts';
import { contextOf, picturesIn, promptOf } from './conversation.ts';
import { ConversationRoom } from './room.ts';
import { withShortIds } from './short-ids.ts';
import { SteadyPrompt } from './steady-prompt.ts';
import { buildSystemPrompt } from './system-prompt.ts';
import { contextTokens } from './tokens.ts';
import { orAborted, runToolCalls } from './tool-calls.ts';
import type { OutcomeOfCalls, ToolCall } from './tool-calls.ts';

/** What happens in a session while it runs. */
export type AgentEvent =
  | { type: 'text'; text: string }
  | { type: 'textReplaced'; text: string }
  | { type: 'toolStarted'; call: ToolCall; input: unknown }
  | { type: 'toolUpdated'; call: ToolCall; text?: string; progress?: number }
  | { type: 'toolFinished'; result: ToolResultMessage }
  | { type: 'messageEnd'; message: AssistantMessage }
  | { type: 'hostUi'; request: HostUiRequest }
  | { type: 'issue'; issue: ExtensionCompatibilityIssue }
  | { type: 'configChanged' };

export interface AgentSessionOptions {
  workspace: WorkspaceRef;
  file: SessionFile;
  pictures: Pictures;
  keys: KeyGuard;
  reading: ReadingWork;
  models: ModelSource;
  resources: Pick<SessionResources, 'skills' | 'contextFiles' | 'trusted'>;
  extensions: readonly ExtensionResource[];
  dialogs: Dialogs;
  /** Stands in place of the usual system prompt. */
  systemPrompt?: string;
  customTools?: readonly ToolDefinition[];
  /** The tools to begin with; all there are when absent. */
  activeTools?: readonly string[];
  selection?: ModelSelection | undefined;
  thinkingLevel?: string | undefined;
  /** How often a request is repeated that failed for a reason that may pass. */
  retries: number;
  hasWindow: boolean;
  emit: (event: AgentEvent) => void;
  hasPendingMessages(): boolean;
  /** Sums up the conversation while no run is going on. */
  compact(customInstructions?: string): Promise<void>;
  close(): void;
}

export type RunOutcome = { status: 'completed' | 'cancelled' } | { status: 'failed'; error: Error };

const EMPTY_ANSWER = 'The model gave an empty answer. Try again, or choose another model.';
const INCOMPLETE = 'The answer above is incomplete: write "go on" to get the rest.';
const ONLY_THOUGHTS =
  'The model thought until its answer had reached the length limit. Choose a lower thinking level, or another model.';

/** Each attempt may be a long answer that is paid for. */
const MOST_MISTAKES = 4;
/** Waiting for something may take a while; a careless model would go on all night. */
const MOST_REPETITIONS = 25;
const SAME_STEP = `The agent did the same ${MOST_REPETITIONS} times in a row with the same result, so it was stopped. Ask for the work in smaller parts, or choose another model.`;
const SAME_MISTAKE = `The agent made the same mistake ${MOST_MISTAKES} times in a row, so it was stopped. Ask for the work in smaller parts, or choose another model.`;

/** Whoever stopped an answer wants it to end now. */
const LONGEST_REVISION_S = 1;

/** Whoever is asked to come back later than this is better told so. */
const LONGEST_WAIT_MS = 120_000;

/** The agent of one session: its model, its tools, its extensions, and the loop that lets them work together. */
export class AgentSession {
  /** Providers that only this session knows. */
  readonly providers = new Map<string, ProviderConfig>();
  selection: ModelSelection | undefined;
  thinkingLevel: string | undefined;
  extensions!: SessionExtensions;
  /** When the extensions have done what they do at the start, which may take a request over the network. */
  started: Promise<void> = Promise.resolve();
  /** The calls that are being carried out. */
  readonly runningCalls = new Set<string>();
  private arriving: ArrivingAnswer | undefined;
  /** Of an answer that broke off and is asked for again, the most that there was. */
  private longest = emptyAnswer();
  private readonly options: AgentSessionOptions;
  private readonly room: ConversationRoom;
  private readonly log: AnswerLog;
  private readonly steadyPrompt = new SteadyPrompt();
  private readonly knownTexts = new KnownTexts();
  private activeTools: readonly string[];
  private systemPrompt = '';
  private readonly current: { controller?: AbortController | undefined } = {};
  private lastModel: ModelInfo | undefined;

  private constructor(options: AgentSessionOptions) {
    this.options = options;
    this.room = new ConversationRoom(options.file, (message) => this.notify(message));
    this.log = new AnswerLog(options.file, options.emit);
    this.selection = options.selection;
    this.thinkingLevel = options.thinkingLevel;
    this.activeTools = options.activeTools ?? [...nativeTools, ...(options.customTools ?? [])].map((tool) => tool.name);
  }

  static async load(options: AgentSessionOptions): Promise<AgentSession> {
    const session = new AgentSession(options);
    session.extensions = await SessionExtensions.load(options.extensions, session.createHost());
    session.started = session.extensions.sessionStart();
    return session;
  }

  get scope(): ModelScope {
    return { workspace: this.options.workspace, providers: this.providers };
  }

  /** What has been said so far of an answer that is still arriving. */
  get arrivingText(): string {
    return this.arriving ? saidIn(this.arriving) : '';
  }

  /** What is worth keeping of it, should nothing more arrive. */
  get longestText(): string {
    const before = this.arriving ? saidIn(this.longest) : '';
    return before.length > this.arrivingText.length ? before : this.arrivingText;
  }

  async resolveModel(): Promise<ResolvedModel> {
    const model = this.room.measured(await this.options.models.resolve(this.selection, this.scope));
    const given = new Set(this.options.customTools?.map(({ name }) => name));
    return withShortIds(model, (tool) => given.has(tool) || this.extensions.isOfApplication(tool));
  }

  /** False when the session can't find the model. */
  selectModel(selection: ModelSelection): boolean {
    if (!this.options.models.find(selection, this.scope)) return false;
    this.selection = selection;
    this.options.emit({ type: 'configChanged' });
    return true;
  }

  selectThinkingLevel(level: string): void {
    this.thinkingLevel = level;
    this.options.emit({ type: 'configChanged' });
  }

  /**
   * Where nobody has chosen, the only service there is answers. The conversation stays with it: another one that is
   * connected later, or when this one stops, was never meant to read it.
   */
  private stayWith({ providerId, modelId }: ModelInfo): void {
    if (this.selection) return;
    this.selection = { provider: providerId, modelId };
    this.keepConfig();
    this.options.emit({ type: 'configChanged' });
  }

  /** Puts into the file which model and thinking level the conversation goes on with. */
  keepConfig(): void {
    const { selection, thinkingLevel } = this;
    const { file } = this.options;
    if (selection && (selection.provider !== file.model?.provider || selection.modelId !== file.model.modelId)) {
      file.append({ type: 'model_change', provider: selection.provider, modelId: selection.modelId });
    }
    if (thinkingLevel !== undefined && thinkingLevel !== file.thinkingLevel) {
      file.append({ type: 'thinking_level_change', level: thinkingLevel });
    }
  }

  /**
   * Answers what stands at the end of the conversation. `takeMessages` appends what the user said meanwhile and tells
   * whether there was anything.
   */
  async run(takeMessages: () => boolean, controller: AbortController): Promise<RunOutcome> {
    const { signal } = controller;
    this.current.controller = controller;
    try {
      await orAborted(this.started, signal);
      const base = this.options.systemPrompt ?? this.defaultSystemPrompt();
      this.systemPrompt = await orAborted(this.extensions.beforeAgentStart(base), signal);
      await this.converse(takeMessages, signal);
      return { status: 'completed' };
    } catch (error) {
      const failure = error instanceof Error ? error : new Error(String(error));
      await this.log.keepEnd(this.arriving, this.lastModel, endOfWork(signal, failure), (message) =>
        withinTime(this.extensions.messageEnd(message), LONGEST_REVISION_S, 'finish').catch(() => message),
      );
      this.arriving = undefined;
      return signal.aborted ? { status: 'cancelled' } : { status: 'failed', error: failure };
    } finally {
      // Handlers tell by the run's signal whether it was cancelled.
      await this.extensions.agentEnd();
      this.current.controller = undefined;
    }
  }

  private async converse(takeMessages: () => boolean, signal: AbortSignal): Promise<void> {
    let hasSpoken = false;
    let last = { step: '', count: 0 };
    for (;;) {
      takeMessages();
      const message = await this.answer(signal);
      hasSpoken ||= textOf(message).trim() !== '';
      const calls = message.content.filter((part) => part.type === 'toolCall');
      if (calls.length > 0) {
        const { hasEnded, step, isMistake } = await this.carryOut(calls, message.stopReason === 'length', signal);
        if (hasEnded) return;
        signal.throwIfAborted();
        last = { step, count: step === last.step ? last.count + 1 : 1 };
        if (isMistake && last.count === MOST_MISTAKES) throw new Error(SAME_MISTAKE);
        if (last.count === MOST_REPETITIONS) throw new Error(SAME_STEP);
      } else if (!takeMessages()) {
        if (!hasSpoken) throw new Error(message.stopReason === 'length' ? ONLY_THOUGHTS : EMPTY_ANSWER);
        const remark = remarkOn(message);
        if (remark) this.notify(remark);
        return;
      }
    }
  }

  /** One answer of the model, repeated where that may help, and kept in the session's file. */
  private async answer(signal: AbortSignal): Promise<AssistantMessage> {
    const { emit, retries, hasWindow } = this.options;
    this.longest = emptyAnswer();
    let shown = '';
    const show = (text: string) => {
      if (text !== shown) emit({ type: 'textReplaced', text });
      shown = text;
    };
    for (let failures = 0; ;) {
      const model = await orAborted(this.resolveModel(), signal);
      const arriving = emptyAnswer();
      this.arriving = arriving;
      this.lastModel = model.info;
      this.stayWith(model.info);
      let said = '';
      try {
        const request = await this.nextRequest(model, signal, failures === 0);
        await receiveAnswer(model, request, arriving, (text) => {
          said += text;
          if (said === text && shown) return show(text);
          shown += text;
          emit({ type: 'text', text });
        });
        const answer = await this.log.keep(arriving, shown, model.info, (message) =>
          orAborted(this.extensions.messageEnd(message), signal),
        );
        this.arriving = undefined;
        return answer;
      } catch (error) {
        if (saidIn(arriving).length >= saidIn(this.longest).length) this.longest = arriving;
        this.arriving = this.longest;
        show(saidIn(this.longest));
        if (signal.aborted || !(error instanceof ModelError)) throw error;
        if (error.kind === 'tooLong') {
          await this.room.makeMore(model, this.fixedPart(), signal, error);
        } else {
          if (error.kind !== 'temporary') throw error;
          // Where nobody sees the answer, nobody can ask for its rest.
          const isCutOff = hasWindow && shown.trim() !== '';
          const reason = isCutOff ? `${INCOMPLETE} ${error.message}` : error.message;
          const wait = error.retryAfterMs ?? 2000 * 2 ** failures;
          const isLong = failures < retries && wait > LONGEST_WAIT_MS;
          if (failures >= retries || isLong) {
            const words = isLong ? `${reason} Try again in ${durationOf(wait)}.` : reason;
            // Both say themselves what to do.
            const isSaid = error.help === 'again' && (isCutOff || isLong);
            throw new ModelError(error.kind, words, isSaid ? undefined : error.help);
          }
          failures++;
          const message = `${error.message} Trying again in ${Math.ceil(wait / 1000)} s.`;
          emit({ type: 'hostUi', request: { kind: 'notify', message, passes: true } });
          await pause(wait, undefined, { signal });
        }
      }
    }
  }

  /** What the model is asked next. */
  private async nextRequest(model: ResolvedModel, signal: AbortSignal, isFirst: boolean): Promise<ModelRequest> {
    const { file, pictures } = this.options;
    const { contextWindow, maxOutputTokens, supportsImages = true } = model.info;
    const tokens = await this.room.make(model, this.fixedPart(), signal);
    const context = contextOf(file.branch());
    const shown = supportsImages ? await orAborted(pictures.forRequest(picturesIn(context)), signal) : new Map();
    if (!supportsImages && isFirst) this.tellOfUnseenPictures(context, model);
    // Some servers refuse a request when what it holds and what it may answer exceed the window together.
    const left = Math.max(1000, Math.floor(contextWindow - tokens * 1.1));
    const { systemPrompt, notices } = this.steadyPrompt.at(context, this.systemPrompt);
    return {
      prompt: promptOf(systemPrompt, context, model.info, shown, notices),
      tools: this.offeredTools(),
      sessionId: file.header.id,
      signal,
      ...(left < maxOutputTokens ? { maxOutputTokens: left } : {}),
      ...(this.thinkingLevel === undefined ? {} : { thinkingLevel: this.thinkingLevel }),
    };
  }

  /** Whoever attaches photographs must not take the answer for one that knows them. */
  private tellOfUnseenPictures(context: ReturnType<typeof contextOf>, model: ResolvedModel): void {
    const last = context.at(-1);
    if (last?.type === 'message' && last.message.role === 'user' && picturesIn([last]).length > 0)
      this.notify(`The model "${model.info.modelId}" can't see pictures. Choose one that can.`);
  }

  private async carryOut(calls: readonly ToolCall[], isCutOff: boolean, signal: AbortSignal): Promise<OutcomeOfCalls> {
    const { file, pictures, keys, reading, emit } = this.options;
    for (const call of calls) this.runningCalls.add(call.id);
    try {
      return await runToolCalls(calls, {
        tools: this.toolsByName(),
        extensions: this.extensions,
        contextOf: (tool) => this.extensions.contextOf(tool),
        pictures,
        keys,
        reading,
        knownTexts: this.knownTexts,
        signal,
        isCutOff,
        onStart: (call, input) => emit({ type: 'toolStarted', call, input }),
        onUpdate: (call, update) => {
          if (this.runningCalls.has(call.id)) emit({ type: 'toolUpdated', call, ...update });
        },
        onEnd: (call, result) => {
          this.runningCalls.delete(call.id);
          file.append({ type: 'message', message: result });
          emit({ type: 'toolFinished', result });
        },
      });
    } finally {
      this.runningCalls.clear();
    }
  }

  /** Sums up the older part of the conversation. False when there is nothing to be gained. */
  async shorten(signal: AbortSignal, customInstructions?: string): Promise<boolean> {
    return this.room.shorten(await this.resolveModel(), this.fixedPart(), signal, { customInstructions });
  }

  private notify(message: string): void {
    this.options.emit({ type: 'hostUi', request: { kind: 'notify', message } });
  }

  private defaultSystemPrompt(): string {
    const { workspace, resources } = this.options;
    return buildSystemPrompt({
      cwd: workspace.path,
      tools: [...this.toolsByName().values()],
      resources,
      today: new Date(),
    });
  }

  /** In a fixed order: a provider remembers the beginning of a request only while it stays the same. */
  private toolsByName(): Map<string, ToolDefinition> {
    const all = [...nativeTools, ...(this.options.customTools ?? []), ...this.extensions.tools.values()];
    const byName = new Map(all.map((tool) => [tool.name, tool]));
    const active = new Set(this.activeTools);
    return new Map([...byName].filter(([name]) => active.has(name)));
  }

  /** What goes along with every request. */
  private fixedPart(): string {
    return this.systemPrompt + JSON.stringify(this.offeredTools());
  }

  private offeredTools(): LanguageModelV3FunctionTool[] {
    return [...this.toolsByName().values()].map(({ name, description, parameters }) => ({
      type: 'function',
      name,
      description,
      inputSchema: parameters,
      strict: false,
    }));
  }

  private createHost(): ExtensionHost {
    const { options } = this;
    const { workspace, file } = options;
    const { current } = this;
    const context: Omit<ExtensionContext, 'ui'> = {
      cwd: workspace.path,
      sessionId: file.header.id,
      sessionManager: { getSessionId: () => file.header.id, getCwd: () => workspace.path },
      hasUI: options.hasWindow,
      mode: options.hasWindow ? 'interactive' : 'json',
      isIdle: () => this.current.controller === undefined,
      isTrusted: () => options.resources.trusted,
      hasPendingMessages: () => options.hasPendingMessages(),
      getContextUsage: () => {
        if (!this.lastModel) return undefined;
        const { contextWindow } = this.lastModel;
        return { tokens: contextTokens(file.branch(), this.systemPrompt, contextWindow), contextWindow };
      },
      getSystemPrompt: () => this.systemPrompt || (options.systemPrompt ?? this.defaultSystemPrompt()),
      findModel: (provider, modelId) => options.models.find({ provider, modelId }, this.scope),
      get signal() {
        return current.controller?.signal;
      },
      abort: () => this.current.controller?.abort(),
      shutdown: () => options.close(),
      compact: async (customInstructions) => {
        if (this.current.controller) await this.shorten(this.current.controller.signal, customInstructions);
        else await options.compact(customInstructions);
      },
    };
    return {
      context,
      dialogs: options.dialogs,
      getActiveTools: () => [...this.activeTools],
      setActiveTools: (names) => void (this.activeTools = [...new Set(names)]),
      activateTool: (name) => void (this.activeTools = [...new Set([...this.activeTools, name])]),
      registerProvider: (name, config) => void this.providers.set(name, config),
      setModel: async (selection) => this.selectModel(selection),
      setThinkingLevel: (level) => this.selectThinkingLevel(level),
      send: (request) => options.emit({ type: 'hostUi', request }),
      reportIssue: (issue) => options.emit({ type: 'issue', issue }),
    };
  }
}

/** Why work is stopped that nobody waits for any more; any other stop only interrupts it. */
export const GIVEN_UP = new Error('given up');

function endOfWork({ aborted, reason }: AbortSignal, failure: Error) {
  if (aborted) return { stopReason: 'aborted' as const, ...(reason === GIVEN_UP && { isGivenUp: true as const }) };
  const help = helpOf(failure);
  return { stopReason: 'error' as const, errorMessage: failure.message, ...(help && { help }) };
}

function durationOf(ms: number): string {
  const minutes = Math.ceil(ms / 60_000);
  return minutes < 120 ? `${minutes} minutes` : `${Math.ceil(minutes / 60)} hours`;
}

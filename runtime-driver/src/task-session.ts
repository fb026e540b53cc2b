/*
 * Carries out one task with an agent of its own and writes it to a transcript file. A prompt is
 * appended to that file, then the agent works on it; the agent's events are translated into the
 * smaller set of task events and handed to the listeners. The outcome isn't returned but read back
 * from the file, through `messages` and `lastAssistantText`. One run goes on at a time, and its
 * abort controller is what both the caller and the agent's own close request use to stop it.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { AgentSession } from './agent/agent-session.ts';
import type { AgentEvent } from './agent/agent-session.ts';
import type { KeyGuard } from './config/key-guard.ts';
import { Dialogs } from './extensions/dialogs.ts';
import type { ExtensionResource, ModelSelection, ModelSource } from './internal.ts';
import { textOf } from './sessions/entries.ts';
import type { AssistantMessage, StoredMessage } from './sessions/entries.ts';
import type { ReadingWork } from './reading-work.ts';
import type { PictureWork } from './sessions/picture-work.ts';
import { Pictures } from './sessions/pictures.ts';
import { SessionFile } from './sessions/session-file.ts';
import type { AgentMessage, ExtensionFactory, ToolDefinition, ToolResult, WorkspaceRef } from './types.ts';

export interface TaskSessionOptions {
  /** The working folder; its id and name are what extensions see of the task. */
  workspace: WorkspaceRef;
  /** The folder that gets the task's transcript. */
  sessionsFolder: string;
  /** The whole system prompt: nothing is added to it. */
  systemPrompt: string;
  extensionFactories?: readonly ExtensionFactory[];
  customTools?: readonly ToolDefinition[];
  /** Names of the tools that may be used, native ones included. */
  tools: readonly string[];
  /** Models that only this task knows, in place of the configured ones. */
  modelRegistry?: ModelSource;
  /** The driver's own default when absent. */
  model?: ModelSelection;
  /**
   * Falls back to the configured default, but not when the task brings its own `modelRegistry`.
   */
  thinkingLevel?: string;
}

/**
 * What the task gets from its host and not from whoever orders it: options can't override the
 * trust or the key guard.
 */
interface TaskSurroundings {
  models: ModelSource;
  keys: KeyGuard;
  reading: ReadingWork;
  /** Whether the user trusts the working folder. */
  trusted: boolean;
  pictureWork: PictureWork | undefined;
}

export type TaskEvent =
  | { type: 'tool_execution_start'; toolName: string }
  | { type: 'tool_execution_end'; toolName: string; isError: boolean; result: ToolResult }
  /** More of the answer has come. */
  | { type: 'message_update' }
  | { type: 'message_end'; message: AgentMessage };

/**
 * `stopReason` and `errorMessage` are filled for assistant messages only; for the other roles just
 * the role is given.
 */
export interface TaskMessage {
  role: StoredMessage['role'];
  stopReason?: AssistantMessage['stopReason'];
  errorMessage?: string;
}

/** One piece of work for a model outside any thread: it has no queue, no window, and repeats nothing by itself. */
export class TaskSession {
  readonly sessionFile: string;
  private readonly file: SessionFile;
  private readonly pictures: Pictures;
  private readonly listeners = new Set<(event: TaskEvent) => void>();
  /**
   * Set by `create` and not by the constructor, because the agent's callbacks need the session
   * object first. Nobody outside gets the session before it is set.
   */
  private agent!: AgentSession;
  /**
   * Present exactly while a prompt is being worked on, so it serves as the lock against a second
   * one too.
   */
  private run: { controller: AbortController; done: Promise<void> } | undefined;

  private constructor(file: SessionFile, pictures: Pictures) {
    this.file = file;
    this.pictures = pictures;
    this.sessionFile = file.path;
  }

  static async create(
    options: TaskSessionOptions,
    { models, keys, reading, trusted, pictureWork }: TaskSurroundings,
  ): Promise<TaskSession> {
    const { workspace, sessionsFolder, extensionFactories = [] } = options;
    const id = randomUUID();
    // The same id names the file and stands in its header. The pictures folder next to it is
    // shared by the tasks of this sessions folder.
    const file = SessionFile.create(join(sessionsFolder, `${id}.jsonl`), { id, cwd: workspace.path });
    const session = new TaskSession(file, new Pictures(join(sessionsFolder, 'pictures'), pictureWork));
    // With its own registry a task doesn't ask for the configured defaults, since that registry
    // may not know the model they name. Without `options.model` the selection then stays
    // undefined.
    const defaults = options.modelRegistry ? {} : models.defaults(workspace);
    const loading = AgentSession.load({
      workspace,
      file,
      pictures: session.pictures,
      keys,
      reading,
      models: options.modelRegistry ?? models,
      resources: { skills: [], contextFiles: [], trusted },
      extensions: extensionFactories.map(toResource),
      dialogs: new Dialogs(
        () => {},
        () => false,
      ),
      systemPrompt: options.systemPrompt,
      customTools: options.customTools ?? [],
      activeTools: options.tools,
      selection: options.model ?? defaults.model,
      thinkingLevel: options.thinkingLevel ?? defaults.thinkingLevel,
      retries: 0,
      hasWindow: false,
      // Nobody can have subscribed while the agent is still loading, so events from that time
      // reach no listener.
      emit: (event) => session.pass(event),
      hasPendingMessages: () => false,
      compact: () => Promise.resolve(),
      // Outside a run there is nothing to abort, and the call does nothing.
      close: () => session.run?.controller.abort(),
    });
    // The file was created before the agent, so a failed load has to discard it, or each failure
    // would leave a transcript without a task.
    session.agent = await loading.catch((error: unknown) => {
      file.discard();
      throw error;
    });
    return session;
  }

  /** Comes back when the work has ended, well or not: `messages` tells how. */
  async prompt(text: string, options: { images?: readonly { data: string; mimeType: string }[] } = {}): Promise<void> {
    // There is no queue: a second prompt rejects and leaves the first one running.
    if (this.run) throw new Error('This task is being worked on already.');
    const controller = new AbortController();
    // `ask` starts at once, but the `finally` callback runs in a later microtask at the earliest.
    // So `run` is set below before it can be cleared, even if `ask` fails immediately.
    const done = this.ask(text, options.images ?? [], controller).finally(() => {
      this.run = undefined;
      this.file.release();
    });
    this.run = { controller, done };
    await done;
  }

  private async ask(
    text: string,
    images: readonly { data: string; mimeType: string }[],
    controller: AbortController,
  ): Promise<void> {
    // Pictures are taken in before the message is appended, because the entry holds what `take`
    // returns. If that fails, no user message is written and the prompt rejects.
    const attachments = images.length > 0 ? { attachments: await this.pictures.take(images) } : {};
    this.file.append({ type: 'message', message: { role: 'user', text, ...attachments } });
    await this.agent.run(() => false, controller);
  }

  subscribe(listener: (event: TaskEvent) => void): () => void {
    // The wrapper gives every subscription its own identity. A function subscribed twice is called
    // twice, and each returned function removes only its own subscription.
    const own = (event: TaskEvent) => listener(event);
    this.listeners.add(own);
    return () => void this.listeners.delete(own);
  }

  /**
   * Resolves once the run has ended and `run` is cleared, or at once when there is none. A failure
   * is swallowed here because the caller of `prompt` receives it.
   */
  async abort(): Promise<void> {
    this.run?.controller.abort();
    await this.run?.done.catch(() => {});
  }

  /**
   * The run is stopped first, so extensions aren't shut down under a working agent. Listeners go
   * last and can still hear what is emitted during the shutdown.
   */
  async dispose(): Promise<void> {
    await this.abort();
    await this.agent.extensions.shutdown();
    this.file.release();
    this.listeners.clear();
  }

  /**
   * Read afresh from the file's current branch at each access. An absent `errorMessage` is left
   * out as a key, not set to undefined.
   */
  get messages(): readonly TaskMessage[] {
    return this.file.branch().flatMap((entry): TaskMessage[] => {
      if (entry.type !== 'message') return [];
      if (entry.message.role !== 'assistant') return [{ role: entry.message.role }];
      const { role, stopReason, errorMessage } = entry.message;
      return [{ role, stopReason, ...(errorMessage === undefined ? {} : { errorMessage }) }];
    });
  }

  /**
   * Looks at the last assistant message even if that one failed; it doesn't go back to an earlier
   * answer. The second check of type and role is there to narrow the type.
   */
  get lastAssistantText(): string | undefined {
    const entry = this.file
      .branch()
      .findLast((other) => other.type === 'message' && other.message.role === 'assistant');
    return entry?.type === 'message' && entry.message.role === 'assistant' ? textOf(entry.message) : undefined;
  }

  /** The task's model, with what it can read as far as anybody knows; nothing while none is set up. */
  async model(): Promise<{ name: string; input: readonly ('text' | 'image')[] } | undefined> {
    const model = await this.agent.resolveModel().catch(() => undefined);
    if (!model) return undefined;
    // A model that doesn't say whether it reads images counts as one that does; only an explicit
    // false takes 'image' away.
    const { label, supportsImages = true } = model.info;
    return { name: label, input: supportsImages ? ['text', 'image'] : ['text'] };
  }

  private pass(event: AgentEvent): void {
    const passed = toTaskEvent(event);
    if (passed) for (const listener of this.listeners) listener(passed);
  }
}

/**
 * The path is just a label, as the factory is passed directly: index 0 gives "Task extension 1".
 */
function toResource(factory: ExtensionFactory, index: number): ExtensionResource {
  const name = `Task extension ${index + 1}`;
  return {
    path: name,
    displayName: name,
    factory,
    required: true,
    sourceInfo: { source: 'inline', scope: 'temporary', origin: 'top-level' },
  };
}

/**
 * Kinds of agent event not named here give undefined, and `pass` then tells nobody. Streamed text
 * becomes a bare `message_update` without its words; the content comes with `message_end`.
 */
function toTaskEvent(event: AgentEvent): TaskEvent | undefined {
  if (event.type === 'toolStarted') return { type: 'tool_execution_start', toolName: event.call.name };
  if (event.type === 'toolFinished') {
    const { toolName, isError, output } = event.result;
    return { type: 'tool_execution_end', toolName, isError, result: output };
  }
  if (event.type === 'text') return { type: 'message_update' };
  return event.type === 'messageEnd'
    ? { type: 'message_end', message: { role: 'assistant', content: event.message.content } }
    : undefined;
}

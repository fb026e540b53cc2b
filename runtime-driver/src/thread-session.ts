/*
 * Keeps one conversation open in this process and turns what happens in it into events for its
 * subscribers. A prompt loads the agent on first need, has its command expanded, and goes to
 * `ThreadRuns` as a function that writes the message once its turn has come; the runs reach back
 * through the object built in the constructor. Changes outside a run go through `change`, which
 * holds the file while it writes. The shared `loading` promise decides whether an agent is there:
 * `load` sets it, `unload` empties it. A move or a close must unload before it releases the file.
 */
import { AgentSession } from './agent/agent-session.ts';
import type { AgentEvent } from './agent/agent-session.ts';
import { navigate } from './agent/navigation.ts';
import type { NavigationOptions } from './agent/navigation.ts';
import { messageOf } from './caught-errors.ts';
import type { KeyGuard } from './config/key-guard.ts';
import { expandCommand, listCommands, readCommand } from './extensions/commands.ts';
import { Dialogs } from './extensions/dialogs.ts';
import type { ModelSelection, ModelSource, ResourceSource, SessionResources } from './internal.ts';
import type { ReadingWork } from './reading-work.ts';
import { FileHold } from './sessions/file-hold.ts';
import { checkLease, holderElsewhere } from './sessions/lease.ts';
import type { Pictures } from './sessions/pictures.ts';
import { asFollowUp } from './sessions/session-file.ts';
import type { SessionFile } from './sessions/session-file.ts';
import { previewOf, sayWhatIsMissing, transcriptOf } from './sessions/transcript.ts';
import { toThreadEvent } from './thread-events.ts';
import type { ThreadEvent } from './thread-events.ts';
import { ThreadMessages } from './thread-messages.ts';
import { observed, ThreadRuns } from './thread-runs.ts';
import type {
  DriverTranscriptItem,
  EndOfRun,
  HostUiRequest,
  PromptedSession,
  SessionCommand,
  SessionConfig,
  SessionEvent,
  SessionEventListener,
  SessionQueuedMessage,
  SessionRef,
  SessionSnapshot,
  SessionTreeNavigationResult,
  UserMessageInput,
  WorkspaceRef,
} from './types.ts';

/** What all threads of a driver have in common. */
export interface ThreadSurroundings {
  models: ModelSource;
  resources: ResourceSource;
  pictures: Pictures;
  keys: KeyGuard;
  reading: ReadingWork;
  surface: string;
  hasWindow: boolean;
  /**
   * A function that it returns is told later how the run ended: completed, cancelled or failed.
   */
  beforePrompt(session: PromptedSession): Promise<void | EndOfRun>;
  /** Called when what the list of threads says about this one is no longer true. */
  onChange(thread: ThreadSession): void;
}

/**
 * One thread while this process has it open: its file, its agent, its queue and everybody who listens. At most one
 * run goes on at a time; whatever arrives meanwhile joins it or waits for its end.
 */
export class ThreadSession {
  /**
   * Replaced by a move. Events carry the value of the moment at which they are sent, so nobody has
   * to subscribe again.
   */
  ref: SessionRef;
  workspace: WorkspaceRef;
  readonly file: SessionFile;
  private readonly surroundings: ThreadSurroundings;
  private readonly listeners = new Set<SessionEventListener>();
  private readonly dialogs: Dialogs;
  private readonly hold: FileHold;
  private readonly messages: ThreadMessages;
  /**
   * Stays set after the load has succeeded, and is emptied by a failure or by `unload`. Set
   * therefore means loading or loaded.
   */
  private loading: Promise<{ agent: AgentSession; resources: SessionResources }> | undefined;
  /**
   * Outlives `unload` on purpose: the next load takes the model and the thinking level from it.
   * That it is set doesn't mean its extensions still run.
   */
  private agent: AgentSession | undefined;
  private readonly runs: ThreadRuns;
  /**
   * A reload was asked for while the thread was busy; `betweenRuns` makes up for it.
   */
  private reloadWaits = false;

  constructor(
    surroundings: ThreadSurroundings,
    ref: SessionRef,
    workspace: WorkspaceRef,
    file: SessionFile,
    hasFailed = false,
  ) {
    this.surroundings = surroundings;
    this.ref = ref;
    this.workspace = workspace;
    this.file = file;
    // The callbacks here and below reach `runs`, which is assigned last, so they work only once
    // the constructor is through. Nobody waits for this cancel, hence the empty catch: a rejection
    // would otherwise go unhandled.
    const onLost = () => {
      this.cancel().catch(() => {});
      this.notify('Another program has taken over this conversation, so the work here was stopped.');
    };
    const onNews = () => this.emit({ type: 'sessionUpdated', snapshot: this.snapshot(), changedElsewhere: true });
    this.hold = new FileHold(file, surroundings.surface, onLost, onNews);
    this.messages = new ThreadMessages(file, surroundings.pictures, (event) => this.emit(event));
    // Whether anybody could answer is asked anew through the second function, because listeners
    // come and go while the dialogs object stays.
    this.dialogs = new Dialogs(
      (request) => this.emit({ type: 'hostUiRequest', request }),
      () => this.surroundings.hasWindow && this.listeners.size > 0,
    );
    this.runs = new ThreadRuns(
      {
        file,
        hold: this.hold,
        messages: this.messages,
        sessionId: ref.sessionId,
        // Read at each call, because a move replaces the workspace. The session id above is copied
        // once, so a move has to keep it.
        cwd: () => this.workspace.path,
        agent: async () => (await this.load()).agent,
        beforePrompt: (session) => surroundings.beforePrompt(session),
        snapshot: () => this.snapshot(),
        emit: (event) => this.emit(event),
        notify: (message) => this.notify(message),
        tellList: () => this.tellList(),
        // `ThreadRuns` calls this after it has cleared its run. `reload` then finds the thread
        // idle, does its work and clears the flag; the next run waits for it and gets the new
        // extensions.
        betweenRuns: async () => {
          if (this.reloadWaits) await this.reload();
        },
      },
      hasFailed,
    );
  }

  /**
   * Narrower than `isBusy`: upkeep doesn't count, nor does a run whose preparation hasn't been
   * announced yet.
   */
  get isRunning(): boolean {
    return this.runs.runningId !== undefined;
  }

  /** At work for the user or for itself. */
  get isBusy(): boolean {
    return this.runs.isBusy;
  }

  /** Somebody listens, or is about to. */
  get isUsed(): boolean {
    // A finished load counts too, since `loading` stays set: a thread with a loaded agent is in
    // use even if nobody listens.
    return this.listeners.size > 0 || this.loading !== undefined || this.hold.isTaken;
  }

  get hasFailed(): boolean {
    return this.runs.hasFailed;
  }

  /** The conversation as it stands, with what is being said at this moment. */
  async transcript(): Promise<DriverTranscriptItem[]> {
    await this.catchUp();
    this.hold.noteTold();
    const { file } = this;
    // The lease is looked at only while nothing goes on here. A torn last line counts as damage
    // unless somebody elsewhere is at work, who may just be writing it.
    const isElsewhere = !this.runs.isBusy && holderElsewhere(file.path) !== undefined;
    const damaged = new Set([...file.damagedBehind, ...(file.hasTornEnd && !isElsewhere ? [file.leafId] : [])]);
    const items = transcriptOf(file.branch(), this.surroundings.pictures, this.agent?.runningCalls, damaged);
    // What is missing is named only when nobody is at work, here or elsewhere; until then it may
    // still arrive.
    if (!this.runs.isBusy) return isElsewhere ? items : sayWhatIsMissing(items);
    const text = this.agent?.arrivingText;
    // Text of nothing but white space makes no item. Otherwise the unfinished answer is added
    // last, untrimmed and for this reading alone.
    if (!text?.trim()) return items;
    return [
      ...items,
      {
        kind: 'message',
        id: `${this.runs.runningId}:arriving`,
        role: 'assistant',
        text,
        createdAt: new Date().toISOString(),
      },
    ];
  }

  get config(): SessionConfig {
    // The agent's choice goes before the file's, which serves until an agent has been loaded. What
    // neither of them knows is left out of the result rather than given as undefined.
    const model = this.agent?.selection ?? this.file.model;
    const thinkingLevel = this.agent?.thinkingLevel ?? this.file.thinkingLevel;
    return {
      ...(model ? { provider: model.provider, modelId: model.modelId } : {}),
      ...(thinkingLevel ? { thinkingLevel } : {}),
    };
  }

  /**
   * Running goes before failed, and failed before idle. During upkeep there is no running id, so
   * the thread keeps showing how its last run ended.
   */
  snapshot(): SessionSnapshot {
    const { file } = this;
    const { runningId } = this.runs;
    const preview = previewOf(file.branch());
    return {
      ref: this.ref,
      status: runningId ? 'running' : this.hasFailed ? 'failed' : 'idle',
      ...(runningId ? { runningRunId: runningId } : {}),
      updatedAt: file.updatedAt,
      title: file.title,
      ...(file.archivedAt ? { archivedAt: file.archivedAt } : {}),
      ...(preview ? { preview } : {}),
      config: this.config,
      queuedMessages: this.queue,
    };
  }

  /** While nothing runs there is nothing to steer. */
  private get queue(): SessionQueuedMessage[] {
    const { queue } = this.messages;
    return this.runs.isBusy ? queue : queue.map(asFollowUp);
  }

  subscribe(listener: SessionEventListener): () => void {
    // The wrapper gives each subscription an identity of its own. The same function subscribed
    // twice is called twice, and ending one subscription leaves the other.
    const own: SessionEventListener = (event) => listener(event);
    this.listeners.add(own);
    return () => void this.listeners.delete(own);
  }

  /** Makes the thread ready for commands and prompts. Throws when another process is at work in it. */
  async open(): Promise<SessionSnapshot> {
    // If the file is already held here, there is no lease of others to check and nothing of theirs
    // to take over.
    if (!this.hold.isTaken) {
      checkLease(this.file.path);
      await this.catchUp();
    }
    // Has to be read before `load`, which sets the field at once. Of two calls at the same time
    // only the one that starts the load tells of the opening; after a failed load the next call
    // tries, and tells, again.
    const isNew = this.loading === undefined;
    // What an extension can't do is told when the thread is used; reading it must stay possible.
    await this.load().catch(() => {});
    const snapshot = this.snapshot();
    if (isNew) this.emit({ type: 'sessionOpened', snapshot });
    return snapshot;
  }

  async commands(): Promise<SessionCommand[]> {
    const { agent, resources } = await this.load();
    return listCommands(resources, agent.extensions.commands.values());
  }

  /** Changes the file outside a run, for as long as no other process works with it. */
  async change(write: () => void): Promise<void> {
    // Writing and flushing happen in one hold without a pause between them. If either throws, the
    // list and the listeners hear nothing.
    await this.hold.during(() => {
      write();
      this.file.flush();
    });
    this.tellList();
    this.emit({ type: 'sessionUpdated', snapshot: this.snapshot() });
  }

  async selectModel(model: ModelSelection): Promise<void> {
    const { agent } = await this.load();
    if (!this.surroundings.models.find(model, agent.scope)) {
      throw new Error(
        `The model ${model.provider}/${model.modelId} is not known. Choose another one, or set up its provider.`,
      );
    }
    // The agent is changed inside the hold, so a refusal because of another process leaves its
    // choice as it was.
    await this.change(() => {
      agent.selection = model;
      agent.keepConfig();
    });
  }

  async selectThinkingLevel(level: string): Promise<void> {
    const { agent } = await this.load();
    await this.change(() => {
      agent.thinkingLevel = level;
      agent.keepConfig();
    });
  }

  async beginUserMessage(message: UserMessageInput): Promise<{ completion: Promise<void> }> {
    const { agent, resources } = await this.load();
    const command = readCommand(message.text);
    const extensionCommand = command && agent.extensions.commands.get(command.name);
    // An extension's command is no run: it doesn't wait for one, and no run events tell of it. A
    // failure reaches whoever awaits `completion`.
    if (extensionCommand) return { completion: observed(extensionCommand.run(command.args)) };
    const expanded = await expandCommand(message.text, resources, () =>
      this.surroundings.resources.load(this.workspace),
    );
    // Expanding takes time and so comes first; `say` itself must be synchronous, because
    // `ThreadRuns` flushes the file right after it. If a run is going on, this comes back only
    // when the message has been taken in or refused.
    return this.runs.begin(() => this.messages.say(message, expanded));
  }

  async replaceQueue(messages: readonly SessionQueuedMessage[]): Promise<void> {
    // Taken before the change, and with the modes as shown. If the queue held A and comes back as
    // A and B, B has no earlier mode, so the runs are told; taking messages out or reordering them
    // doesn't wake anything.
    const before = new Map(this.queue.map((message) => [message.id, message.mode]));
    await this.change(() => this.messages.replaceQueue(messages));
    if (messages.some((message) => before.get(message.id) !== message.mode)) this.runs.takeQueue();
  }

  holdQueue(from: string | undefined): void {
    this.messages.heldFrom = from;
    if (from === undefined) this.runs.endHold();
  }

  cancel(reason?: Error): Promise<void> {
    return this.runs.cancel(reason);
  }

  answerDialog(response: Parameters<Dialogs['answer']>[0]): void {
    this.dialogs.answer(response);
  }

  /** Takes skills, prompts and extensions anew; during a run, as soon as it has ended. */
  async reload(): Promise<void> {
    this.reloadWaits = this.runs.isBusy;
    if (this.reloadWaits) return;
    await this.unload();
    // Sent between the old extensions' end and the new ones' start, so that whatever the new ones
    // ask for while loading comes after the reset.
    this.emit({ type: 'hostUiRequest', request: { kind: 'reset' } });
    await this.load();
    this.emit({ type: 'sessionUpdated', snapshot: this.snapshot() });
  }

  async compact(customInstructions?: string): Promise<void> {
    await this.runs.upkeep(async (agent, signal) => {
      const done = await agent.shorten(signal, customInstructions);
      if (!done) throw new Error('This conversation is still too short to be summed up.');
    });
  }

  async navigate(targetId: string, options: NavigationOptions): Promise<SessionTreeNavigationResult> {
    return this.runs.upkeep((agent, signal) => navigate(this.file, targetId, options, agent, signal));
  }

  /** Ends the run, the extensions and every subscription's flow of events. */
  async close(reason?: string): Promise<void> {
    // The order counts: the run ends while its agent and extensions are still there, then these
    // are shut down, then the file is released. Listeners thus hear of the run's end before they
    // hear of the closing.
    this.reloadWaits = false;
    await this.runs.close();
    await this.unload();
    this.file.release();
    this.emit({ type: 'sessionClosed', ...(reason === undefined ? {} : { reason }) });
  }

  /** The thread goes on in another workspace; whoever listens hears of it under its new name. */
  async relocate(move: () => Promise<{ ref: SessionRef; workspace: WorkspaceRef; path: string }>): Promise<void> {
    if (this.runs.isBusy) throw new Error('Wait until the agent has finished before moving this conversation.');
    checkLease(this.file.path);
    await this.unload();
    this.file.release();
    // Nothing here uses the old path any more when the move begins. If it throws, name, workspace
    // and path stay the old ones, and the agent is loaded again when it is next needed.
    const { ref, workspace, path } = await move();
    this.ref = ref;
    this.workspace = workspace;
    // The path changes on the same object, because the hold, the queue and the runs all refer to
    // it.
    this.file.path = path;
  }

  private load(): Promise<{ agent: AgentSession; resources: SessionResources }> {
    // Callers at the same time share one load. A failure empties the field, so that the next call
    // tries again instead of repeating the old error.
    this.loading ??= this.loadAgent().catch((error: unknown) => {
      this.loading = undefined;
      throw error;
    });
    return this.loading;
  }

  private async loadAgent(): Promise<{ agent: AgentSession; resources: SessionResources }> {
    const { models, resources: source, pictures, keys, reading, hasWindow } = this.surroundings;
    const resources = await source.load(this.workspace);
    const agent = await AgentSession.load({
      workspace: this.workspace,
      file: this.file,
      pictures,
      keys,
      reading,
      models,
      resources,
      extensions: resources.extensions,
      dialogs: this.dialogs,
      selection: this.agent?.selection ?? this.file.model,
      thinkingLevel: this.agent?.thinkingLevel ?? this.file.thinkingLevel,
      retries: 4,
      hasWindow,
      emit: (event) => this.pass(event),
      // Latecomers count as well: they were said during the run but aren't in the file's queue.
      hasPendingMessages: () => this.file.queue.length > 0 || this.runs.hasLatecomers,
      compact: (customInstructions) => this.compact(customInstructions),
      // Not awaited: `close` waits for the run to end, and a caller inside that run would be
      // waiting for itself.
      close: () => void this.close().catch((error: unknown) => this.notify(messageOf(error))),
    });
    this.agent = agent;
    for (const { message } of resources.problems) this.notify(message);
    return { agent, resources };
  }

  private async unload(): Promise<void> {
    this.dialogs.cancelAll();
    // A load that is still under way is awaited, or its extensions would start after the shutdown
    // and stay. One that failed has left nothing to shut down.
    const loaded = await this.loading?.catch(() => undefined);
    this.loading = undefined;
    await loaded?.agent.extensions.shutdown();
  }

  /** Takes over what other processes wrote, and what one that was killed had been saying. */
  private async catchUp(): Promise<void> {
    await this.file.refresh();
    // A cut-off answer is final only if nobody can still be writing it, neither a run here nor a
    // holder elsewhere.
    if (this.isRunning || !this.file.hasCutOffAnswer || holderElsewhere(this.file.path)) return;
    try {
      // Taking hold of the file is what keeps the answer.
      await this.hold.during(() => {});
      this.tellList();
    } catch {
      // On a full disk, or when another process was faster: the thread can still be read, and this is tried again.
    }
  }

  /** The list of threads only repeats what their files say: a failure to write it ends nothing. */
  private tellList(): void {
    try {
      this.surroundings.onChange(this);
    } catch (error) {
      this.notify(messageOf(error));
    }
  }

  private pass(event: AgentEvent): void {
    // The snapshot is handed over as a function, so it is built only for events that carry one.
    // Events that mean nothing to listeners end here.
    const told = toThreadEvent(event, () => this.snapshot());
    if (told) this.emit(told);
  }

  private notify(message: string): void {
    const request: HostUiRequest = { kind: 'notify', message };
    this.emit({ type: 'hostUiRequest', request });
  }

  private emit(event: ThreadEvent): void {
    const addressed = { ...event, sessionRef: this.ref, timestamp: new Date().toISOString() } as SessionEvent;
    // Listeners are called one after the other within this call. One that unsubscribes meanwhile
    // isn't reached any more, and one that throws doesn't keep the event from the rest.
    for (const listener of this.listeners) {
      try {
        listener(addressed);
      } catch (error) {
        console.error(`[runtime-driver] a listener failed at ${event.type}: ${messageOf(error)}`);
      }
    }
  }
}

import { randomUUID } from 'node:crypto';
import { AgentSession } from './agent/agent-session.ts';
import type { AgentEvent, RunOutcome } from './agent/agent-session.ts';
import { navigate } from './agent/navigation.ts';
import type { NavigationOptions } from './agent/navigation.ts';
import { orAborted } from './agent/tool-calls.ts';
import { messageOf } from './caught-errors.ts';
import type { KeyGuard } from './config/key-guard.ts';
import { expandCommand, listCommands, readCommand } from './extensions/commands.ts';
import { Dialogs } from './extensions/dialogs.ts';
import { withinTime } from './extensions/within-time.ts';
import type { ModelSelection, ModelSource, ResourceSource, SessionResources } from './internal.ts';
import { FileHold } from './sessions/file-hold.ts';
import { checkLease, holderElsewhere } from './sessions/lease.ts';
import type { Pictures } from './sessions/pictures.ts';
import { asFollowUp } from './sessions/session-file.ts';
import type { SessionFile } from './sessions/session-file.ts';
import { previewOf, sayWhatIsMissing, transcriptOf } from './sessions/transcript.ts';
import { toThreadEvent } from './thread-events.ts';
import type { ThreadEvent } from './thread-events.ts';
import { ThreadMessages } from './thread-messages.ts';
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
  surface: string;
  hasWindow: boolean;
  beforePrompt(session: PromptedSession): Promise<void | EndOfRun>;
  /** Called when what the list of threads says about this one is no longer true. */
  onChange(thread: ThreadSession): void;
}

interface Run {
  id: string;
  controller: AbortController;
  /** False while the run is prepared, and for upkeep that is no answer to anybody. */
  announced: boolean;
  /** The thread was closed while the run was prepared: it must not begin. */
  unwanted?: true;
  /** Messages were queued during upkeep: no answer will come to an end that they could wait for. */
  hasNewQueue?: true;
  completion: Promise<void>;
}

interface Latecomer {
  /** Puts the message into the conversation. */
  say: () => void;
  accept: (begun: { completion: Promise<void> }) => void;
  refuse: (error: unknown) => void;
}

const CLOSED = 'The thread was closed.';

/** Reading a new case folder takes a while. From then on the thread shows that it is at work, and can be stopped. */
const SHOWN_AFTER_MS = 300;

/** So much of an answer may be lost when the program is killed. */
const NOTE_EVERY_MS = 1000;

/**
 * One thread while this process has it open: its file, its agent, its queue and everybody who listens. At most one
 * run goes on at a time; whatever arrives meanwhile joins it or waits for its end.
 */
export class ThreadSession {
  ref: SessionRef;
  workspace: WorkspaceRef;
  readonly file: SessionFile;
  hasFailed: boolean;
  private readonly surroundings: ThreadSurroundings;
  private readonly listeners = new Set<SessionEventListener>();
  private readonly dialogs: Dialogs;
  private readonly hold: FileHold;
  private readonly messages: ThreadMessages;
  private loading: Promise<{ agent: AgentSession; resources: SessionResources }> | undefined;
  private agent: AgentSession | undefined;
  private run: Run | undefined;
  private latecomers: Latecomer[] = [];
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
    this.hasFailed = hasFailed;
    const onLost = () => {
      this.run?.controller.abort();
      this.notify('Another process has taken over this thread, so the work here was stopped.');
    };
    const onNews = () => this.emit({ type: 'sessionUpdated', snapshot: this.snapshot(), changedElsewhere: true });
    this.hold = new FileHold(file, surroundings.surface, onLost, onNews);
    this.messages = new ThreadMessages(file, surroundings.pictures, (event) => this.emit(event));
    this.dialogs = new Dialogs(
      (request) => this.emit({ type: 'hostUiRequest', request }),
      () => this.surroundings.hasWindow && this.listeners.size > 0,
    );
  }

  get isRunning(): boolean {
    return this.run?.announced === true;
  }

  /** The conversation as it stands, with what is being said at this moment. */
  async transcript(): Promise<DriverTranscriptItem[]> {
    await this.catchUp();
    this.hold.noteTold();
    const items = transcriptOf(this.file.branch(), this.surroundings.pictures, this.agent?.runningCalls);
    if (!this.run) return holderElsewhere(this.file.path) ? items : sayWhatIsMissing(items);
    const text = this.agent?.arrivingText;
    if (!text?.trim()) return items;
    return [
      ...items,
      { kind: 'message', id: `${this.run?.id}:arriving`, role: 'assistant', text, createdAt: new Date().toISOString() },
    ];
  }

  get config(): SessionConfig {
    const model = this.agent?.selection ?? this.file.model;
    const thinkingLevel = this.agent?.thinkingLevel ?? this.file.thinkingLevel;
    return {
      ...(model ? { provider: model.provider, modelId: model.modelId } : {}),
      ...(thinkingLevel ? { thinkingLevel } : {}),
    };
  }

  snapshot(): SessionSnapshot {
    const { file, run } = this;
    const preview = previewOf(file.branch());
    return {
      ref: this.ref,
      status: this.isRunning ? 'running' : this.hasFailed ? 'failed' : 'idle',
      ...(run?.announced ? { runningRunId: run.id } : {}),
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
    return this.run ? queue : queue.map(asFollowUp);
  }

  subscribe(listener: SessionEventListener): () => void {
    const own: SessionEventListener = (event) => listener(event);
    this.listeners.add(own);
    return () => void this.listeners.delete(own);
  }

  /** Makes the thread ready for commands and prompts. Throws when another process is at work in it. */
  async open(): Promise<SessionSnapshot> {
    if (!this.hold.isTaken) {
      checkLease(this.file.path);
      await this.catchUp();
    }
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
    await this.hold.during(() => {
      write();
      this.file.flush();
    });
    this.tellState();
  }

  async selectModel(model: ModelSelection): Promise<void> {
    const { agent } = await this.load();
    if (!this.surroundings.models.find(model, agent.scope)) {
      throw new Error(
        `The model ${model.provider}/${model.modelId} is not known. Choose another one, or set up its provider.`,
      );
    }
    await this.change(() => {
      agent.selection = model;
      this.keepConfig(agent);
    });
  }

  async selectThinkingLevel(level: string): Promise<void> {
    const { agent } = await this.load();
    await this.change(() => {
      agent.thinkingLevel = level;
      this.keepConfig(agent);
    });
  }

  async beginUserMessage(message: UserMessageInput): Promise<{ completion: Promise<void> }> {
    const { agent, resources } = await this.load();
    const command = readCommand(message.text);
    const extensionCommand = command && agent.extensions.commands.get(command.name);
    if (extensionCommand) return { completion: observed(extensionCommand.run(command.args)) };
    const expanded = await expandCommand(message.text, resources);
    const say = () => this.messages.say(message, expanded);
    if (this.run) return new Promise((accept, refuse) => this.latecomers.push({ say, accept, refuse }));
    return this.start(say);
  }

  async replaceQueue(messages: readonly SessionQueuedMessage[]): Promise<void> {
    const before = new Map(this.queue.map((message) => [message.id, message.mode]));
    await this.change(() => this.messages.replaceQueue(messages));
    // The run that these were meant for may have ended while they were on their way.
    const isNew = (message: SessionQueuedMessage) => before.get(message.id) !== message.mode;
    if (!messages.some(isNew)) return;
    if (this.run) this.run.hasNewQueue = true;
    else this.startQueued();
  }

  /** Ends what is going on; comes back when it has ended. */
  async cancel(): Promise<void> {
    const { run } = this;
    if (!run) return;
    run.controller.abort();
    await run.completion.catch(() => {});
    // One that was still being prepared ends only now.
    if (this.run === run) await run.completion.catch(() => {});
  }

  answerDialog(response: Parameters<Dialogs['answer']>[0]): void {
    this.dialogs.answer(response);
  }

  /** Takes skills, prompts and extensions anew; during a run, as soon as it has ended. */
  async reload(): Promise<void> {
    if (this.run) {
      this.reloadWaits = true;
      return;
    }
    await this.unload();
    this.emit({ type: 'hostUiRequest', request: { kind: 'reset' } });
    await this.load();
    this.emit({ type: 'sessionUpdated', snapshot: this.snapshot() });
  }

  async compact(customInstructions?: string): Promise<void> {
    await this.upkeep(async (agent, signal) => {
      const done = await agent.shorten(signal, customInstructions);
      if (!done) throw new Error('This thread is still too short to be summed up.');
    });
  }

  async navigate(targetId: string, options: NavigationOptions): Promise<SessionTreeNavigationResult> {
    return this.upkeep((agent, signal) => navigate(this.file, targetId, options, agent, signal));
  }

  /** Ends the run, the extensions and every subscription's flow of events. */
  async close(reason?: string): Promise<void> {
    this.latecomers.splice(0).forEach(({ refuse }) => refuse(new Error(CLOSED)));
    if (this.run) this.run.unwanted = true;
    this.reloadWaits = false;
    await this.cancel();
    await this.unload();
    this.file.release();
    this.emit({ type: 'sessionClosed', ...(reason === undefined ? {} : { reason }) });
  }

  /** The thread goes on in another workspace; whoever listens hears of it under its new name. */
  async relocate(move: () => Promise<{ ref: SessionRef; workspace: WorkspaceRef; path: string }>): Promise<void> {
    if (this.run) throw new Error('Wait until the agent has finished before moving this thread.');
    checkLease(this.file.path);
    await this.unload();
    this.file.release();
    const { ref, workspace, path } = await move();
    this.ref = ref;
    this.workspace = workspace;
    this.file.path = path;
  }

  private load(): Promise<{ agent: AgentSession; resources: SessionResources }> {
    this.loading ??= this.loadAgent().catch((error: unknown) => {
      this.loading = undefined;
      throw error;
    });
    return this.loading;
  }

  private async loadAgent(): Promise<{ agent: AgentSession; resources: SessionResources }> {
    const { models, resources: source, pictures, keys, hasWindow } = this.surroundings;
    const resources = await source.load(this.workspace);
    const agent = await AgentSession.load({
      workspace: this.workspace,
      file: this.file,
      pictures,
      keys,
      models,
      resources,
      extensions: resources.extensions,
      dialogs: this.dialogs,
      selection: this.agent?.selection ?? this.file.model,
      thinkingLevel: this.agent?.thinkingLevel ?? this.file.thinkingLevel,
      retries: 4,
      hasWindow,
      emit: (event) => this.pass(event),
      hasPendingMessages: () => this.file.queue.length > 0 || this.latecomers.length > 0,
      compact: (customInstructions) => this.compact(customInstructions),
      close: () => void this.close().catch((error: unknown) => this.notify(messageOf(error))),
    });
    this.agent = agent;
    for (const { message } of resources.problems) this.notify(message);
    return { agent, resources };
  }

  private async unload(): Promise<void> {
    this.dialogs.cancelAll();
    const loaded = await this.loading?.catch(() => undefined);
    this.loading = undefined;
    await loaded?.agent.extensions.shutdown();
  }

  /** `say` puts the message that is to be answered into the file. */
  private async start(say: () => void): Promise<{ completion: Promise<void> }> {
    const run: Run = {
      id: randomUUID(),
      controller: new AbortController(),
      announced: false,
      completion: Promise.resolve(),
    };
    this.run = run;
    const { hasFailed } = this;
    let endOfRun: EndOfRun | undefined;
    let agent: AgentSession;
    try {
      await this.hold.take();
      try {
        ({ agent } = await this.load());
        const preparing = this.prepare(run, agent);
        run.completion = observed(preparing.then(() => {}));
        endOfRun = await preparing;
        if (run.unwanted) throw new Error(CLOSED);
        this.keepConfig(agent);
        say();
        this.file.flush();
      } catch (error) {
        this.hold.letGo();
        await endOfRun?.('failed');
        throw error;
      }
    } catch (error) {
      this.run = undefined;
      this.hasFailed = hasFailed;
      if (run.announced && !run.unwanted) this.tellState();
      this.latecomers.splice(0).forEach(({ refuse }) => refuse(error));
      throw error;
    }
    this.announce(run);
    run.completion = observed(this.carryOn(run, agent, endOfRun));
    return { completion: run.completion };
  }

  /** What the application does before a prompt. Stopping ends the wait, and that work hears of it when it is done. */
  private async prepare(run: Run, agent: AgentSession): Promise<EndOfRun | undefined> {
    const { signal } = run.controller;
    const work = agent.started.then(() => this.surroundings.beforePrompt(this.describe(run, agent)));
    const showing = setTimeout(() => this.announce(run), SHOWN_AFTER_MS);
    try {
      return (await orAborted(work, signal)) ?? undefined;
    } catch (error) {
      if (!signal.aborted) throw error;
      work.then((end) => end?.('cancelled')).catch(() => {});
      return undefined;
    } finally {
      clearTimeout(showing);
    }
  }

  private announce(run: Run): void {
    run.announced = true;
    this.hasFailed = false;
    this.tellState();
  }

  private tellState(): void {
    this.tellChange();
    this.emit({ type: 'sessionUpdated', snapshot: this.snapshot() });
  }

  private async carryOn(run: Run, agent: AgentSession, endOfRun: EndOfRun | undefined): Promise<void> {
    const noting = setInterval(() => this.noteArriving(agent), NOTE_EVERY_MS);
    const outcome = await agent.run(() => this.takeMessages(run), run.controller).finally(() => clearInterval(noting));
    // Called at once, before anybody can start the next run; its own end needs no waiting for.
    const reported = withinTime((async () => endOfRun?.(outcome.status))(), 10, 'finish').catch((error: unknown) =>
      console.warn(`[runtime-driver] the end of a run could not be reported: ${messageOf(error)}`),
    );
    this.run = undefined;
    this.hasFailed = outcome.status === 'failed';
    try {
      this.hold.letGo();
    } catch (error) {
      // A full disk must not keep the end of the run from those who wait for it.
      this.notify(messageOf(error));
    }
    this.tellChange();
    if (outcome.status === 'failed') this.emit({ type: 'runFailed', error: { message: outcome.error.message } });
    else {
      const isCancelled = outcome.status === 'cancelled';
      this.emit({
        type: 'runCompleted',
        snapshot: this.snapshot(),
        runId: run.id,
        ...(isCancelled && { isCancelled }),
      });
    }
    void reported.then(() => this.goOn(outcome)).catch((error: unknown) => this.notify(messageOf(error)));
    if (outcome.status === 'failed') throw outcome.error;
  }

  private noteArriving(agent: AgentSession): void {
    try {
      this.file.noteArriving(agent.arrivingText);
    } catch {
      // The answer itself can't be saved then either, and its end will tell.
    }
  }

  /** After a run: what had to wait for its end. A stopped or failed run leaves the queue to the user. */
  private async goOn(outcome: RunOutcome): Promise<void> {
    if (this.reloadWaits && !this.run) {
      this.reloadWaits = false;
      await this.reload();
    }
    if (this.run) return;
    const latecomer = this.latecomers.shift();
    if (latecomer) await this.start(latecomer.say).then(latecomer.accept, latecomer.refuse);
    else if (outcome.status === 'completed') this.startQueued();
  }

  private startQueued(): void {
    const { next } = this.messages;
    if (!next) return;
    this.start(() => this.messages.deliver(next)).catch((error: unknown) => {
      this.hasFailed = true;
      this.tellChange();
      this.emit({ type: 'runFailed', error: { message: messageOf(error) } });
    });
  }

  /** Puts into the conversation what the user said during the run. */
  private takeMessages(run: Run): boolean {
    const latecomers = this.latecomers.splice(0);
    for (const { say, accept, refuse } of latecomers) {
      try {
        say();
        accept({ completion: run.completion });
      } catch (error) {
        refuse(error);
      }
    }
    const hasSteering = this.messages.deliverSteering();
    if (hasSteering) this.emit({ type: 'sessionUpdated', snapshot: this.snapshot() });
    return hasSteering || latecomers.length > 0;
  }

  /** Work on the file that needs the model but answers nobody: no run for those who listen. */
  private async upkeep<Result>(work: (agent: AgentSession, signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const { agent } = await this.load();
    if (this.run) throw new Error('Wait until the agent has finished, or stop it first.');
    const controller = new AbortController();
    const done = this.hold.during(() => work(agent, controller.signal));
    const run: Run = { id: randomUUID(), controller, announced: false, completion: observed(done.then(() => {})) };
    this.run = run;
    try {
      return await done;
    } catch (error) {
      throw controller.signal.aborted ? new Error('Stopped.') : error;
    } finally {
      this.run = undefined;
      this.tellState();
      void this.goOn({ status: run.hasNewQueue ? 'completed' : 'cancelled' }).catch((error: unknown) =>
        this.notify(messageOf(error)),
      );
    }
  }

  /** Takes over what other processes wrote, and what one that was killed had been saying. */
  private async catchUp(): Promise<void> {
    await this.file.refresh();
    if (this.isRunning || !this.file.hasCutOffAnswer || holderElsewhere(this.file.path)) return;
    try {
      // Taking hold of the file is what keeps the answer.
      await this.hold.during(() => {});
      this.tellChange();
    } catch {
      // On a full disk, or when another process was faster: the thread can still be read, and this is tried again.
    }
  }

  /** The list of threads only repeats what their files say: a failure to write it ends nothing. */
  private tellChange(): void {
    try {
      this.surroundings.onChange(this);
    } catch (error) {
      this.notify(messageOf(error));
    }
  }

  private describe(run: Run, agent: AgentSession): PromptedSession {
    return {
      sessionId: this.ref.sessionId,
      cwd: this.workspace.path,
      registerProvider: (name, config) => void agent.providers.set(name, config),
      setModel: async (model) => agent.selectModel(model),
      setThinkingLevel: (level) => agent.selectThinkingLevel(level),
      notify: (message) => {
        if (this.run === run) this.notify(message);
      },
    };
  }

  private keepConfig(agent: AgentSession): void {
    const { file } = this;
    const { selection, thinkingLevel } = agent;
    if (selection && (selection.provider !== file.model?.provider || selection.modelId !== file.model.modelId)) {
      file.append({ type: 'model_change', provider: selection.provider, modelId: selection.modelId });
    }
    if (thinkingLevel !== undefined && thinkingLevel !== file.thinkingLevel) {
      file.append({ type: 'thinking_level_change', level: thinkingLevel });
    }
  }

  private pass(event: AgentEvent): void {
    const told = toThreadEvent(event, () => this.snapshot());
    if (told) this.emit(told);
  }

  private notify(message: string): void {
    const request: HostUiRequest = { kind: 'notify', message };
    this.emit({ type: 'hostUiRequest', request });
  }

  private emit(event: ThreadEvent): void {
    const addressed = { ...event, sessionRef: this.ref, timestamp: new Date().toISOString() } as SessionEvent;
    for (const listener of this.listeners) {
      try {
        listener(addressed);
      } catch (error) {
        console.error(`[runtime-driver] a listener failed at ${event.type}: ${messageOf(error)}`);
      }
    }
  }
}

/** A failure that nobody waits for has been reported as an event already. */
function observed<T>(work: Promise<T>): Promise<T> {
  work.catch(() => {});
  return work;
}

import { randomUUID } from 'node:crypto';
import type { AgentSession, RunOutcome } from './agent/agent-session.ts';
import { orAborted } from './agent/tool-calls.ts';
import { codeOf, helpOf, messageOf } from './caught-errors.ts';
import { withinTime } from './extensions/within-time.ts';
import type { FileHold } from './sessions/file-hold.ts';
import type { SessionFile } from './sessions/session-file.ts';
import type { ThreadEvent } from './thread-events.ts';
import type { ThreadMessages } from './thread-messages.ts';
import type { EndOfRun, PromptedSession, RunFailure, SessionSnapshot } from './types.ts';

interface Run {
  id: string;
  controller: AbortController;
  /** False while the run is prepared, and for upkeep that is no answer to anybody. */
  announced: boolean;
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

/** What runs need of the thread they belong to. */
export interface RunningThread {
  readonly file: SessionFile;
  readonly hold: FileHold;
  readonly messages: ThreadMessages;
  agent(): Promise<AgentSession>;
  beforePrompt(session: PromptedSession): Promise<void | EndOfRun>;
  cwd(): string;
  sessionId: string;
  snapshot(): SessionSnapshot;
  emit(event: ThreadEvent): void;
  notify(message: string): void;
  /** The list of threads has to learn how this one stands. */
  tellList(): void;
  /** Called when a run has ended and before the next one begins. */
  betweenRuns(): Promise<void>;
}

const CLOSED = 'The conversation was closed.';

/** What waited was taken back, or is being corrected, since its run began to be prepared. */
class NothingToSay extends Error {}

/** Reading a new case folder takes a while. From then on the thread shows that it is at work, and can be stopped. */
const SHOWN_AFTER_MS = 300;

/** So much of an answer may be lost when the program is killed. */
const NOTE_EVERY_MS = 1000;

/** The runs of one thread: at most one at a time. Whatever is said meanwhile joins it or waits for its end. */
export class ThreadRuns {
  hasFailed: boolean;
  private readonly thread: RunningThread;
  private run: Run | undefined;
  private latecomers: Latecomer[] = [];
  /** A message would have been answered by now if it weren't held. */
  private isHeldBack = false;
  /** Nothing begins any more, neither what is being prepared nor what waits, until somebody asks anew. */
  private isClosed = false;

  constructor(thread: RunningThread, hasFailed: boolean) {
    this.thread = thread;
    this.hasFailed = hasFailed;
  }

  /** Also while a run is prepared, and during upkeep. */
  get isBusy(): boolean {
    return this.run !== undefined;
  }

  /** What those who listen know of. */
  get runningId(): string | undefined {
    return this.run?.announced ? this.run.id : undefined;
  }

  get hasLatecomers(): boolean {
    return this.latecomers.length > 0;
  }

  /** `say` puts the message that is to be answered into the file. */
  async begin(say: () => void): Promise<{ completion: Promise<void> }> {
    if (this.run) return new Promise((accept, refuse) => this.latecomers.push({ say, accept, refuse }));
    return this.start(say);
  }

  /** Messages were put into the queue; the run that they were meant for may have ended while they were on their way. */
  takeQueue(): void {
    if (this.run) this.run.hasNewQueue = true;
    else this.startQueued();
  }

  /** No message of the queue is held any more. */
  endHold(): void {
    if (this.isHeldBack && !this.run) this.startQueued();
  }

  /** Ends what is going on; comes back when it has ended. */
  async cancel(reason?: Error): Promise<void> {
    const { run } = this;
    if (!run) return;
    run.controller.abort(reason);
    await run.completion.catch(() => {});
    // One that was still being prepared ends only now.
    if (this.run === run) await run.completion.catch(() => {});
  }

  async close(): Promise<void> {
    this.isClosed = true;
    this.refuseLatecomers(new Error(CLOSED));
    await this.cancel();
  }

  /** Work on the file that needs the model but answers nobody: no run for those who listen. */
  async upkeep<Result>(work: (agent: AgentSession, signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const { thread } = this;
    const agent = await thread.agent();
    if (this.run) throw new Error('Wait until the agent has finished, or stop it first.');
    const controller = new AbortController();
    const done = thread.hold.during(() => work(agent, controller.signal));
    const run: Run = { id: randomUUID(), controller, announced: false, completion: observed(done.then(() => {})) };
    this.run = run;
    try {
      return await done;
    } catch (error) {
      throw controller.signal.aborted ? new Error('Stopped.') : error;
    } finally {
      this.run = undefined;
      this.tellState();
      this.goOn({ status: run.hasNewQueue ? 'completed' : 'cancelled' });
    }
  }

  private async start(say: () => void): Promise<{ completion: Promise<void> }> {
    const { file, hold } = this.thread;
    const run: Run = {
      id: randomUUID(),
      controller: new AbortController(),
      announced: false,
      completion: Promise.resolve(),
    };
    this.run = run;
    this.isHeldBack = false;
    this.isClosed = false;
    const { hasFailed } = this;
    let endOfRun: EndOfRun | undefined;
    let agent: AgentSession;
    try {
      await hold.take();
      try {
        agent = await this.thread.agent();
        const preparing = this.prepare(run, agent);
        run.completion = observed(preparing.then(() => {}));
        endOfRun = await preparing;
        if (this.isClosed) throw new Error(CLOSED);
        agent.keepConfig();
        say();
        file.flush();
      } catch (error) {
        hold.letGo();
        await endOfRun?.('failed');
        throw error;
      }
    } catch (error) {
      this.run = undefined;
      this.hasFailed = hasFailed;
      if (error instanceof NothingToSay) {
        this.tellState();
        this.goOn({ status: 'completed' });
        throw error;
      }
      // Whoever asked may look elsewhere by now, or have left it to the queue.
      if (!this.isClosed) this.tellRefusal(error);
      this.refuseLatecomers(error);
      throw error;
    }
    this.announce(run);
    run.completion = observed(this.carryOn(run, agent, endOfRun));
    return { completion: run.completion };
  }

  /** What the application does before a prompt. Stopping ends the wait, and that work hears of it when it is done. */
  private async prepare(run: Run, agent: AgentSession): Promise<EndOfRun | undefined> {
    const { signal } = run.controller;
    const work = agent.started.then(() => this.thread.beforePrompt(this.describe(run, agent)));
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

  private describe(run: Run, agent: AgentSession): PromptedSession {
    const { thread } = this;
    return {
      sessionId: thread.sessionId,
      cwd: thread.cwd(),
      registerProvider: (name, config) => void agent.providers.set(name, config),
      setModel: async (model) => agent.selectModel(model),
      setThinkingLevel: (level) => agent.selectThinkingLevel(level),
      notify: (message) => {
        if (this.run === run) thread.notify(message);
      },
    };
  }

  private announce(run: Run): void {
    run.announced = true;
    this.hasFailed = false;
    this.tellState();
  }

  private tellState(): void {
    this.thread.tellList();
    this.thread.emit({ type: 'sessionUpdated', snapshot: this.thread.snapshot() });
  }

  private async carryOn(run: Run, agent: AgentSession, endOfRun: EndOfRun | undefined): Promise<void> {
    const { thread } = this;
    const noting = setInterval(() => this.noteArriving(agent), NOTE_EVERY_MS);
    const outcome = await agent.run(() => this.takeMessages(run), run.controller).finally(() => clearInterval(noting));
    // Called at once, before anybody can start the next run; its own end needs no waiting for.
    const reported = withinTime((async () => endOfRun?.(outcome.status))(), 10, 'finish').catch((error: unknown) =>
      console.warn(`[runtime-driver] the end of a run could not be reported: ${messageOf(error)}`),
    );
    this.run = undefined;
    this.hasFailed = outcome.status === 'failed';
    try {
      thread.hold.letGo();
    } catch (error) {
      // A full disk must not keep the end of the run from those who wait for it.
      thread.notify(messageOf(error));
    }
    thread.tellList();
    if (outcome.status === 'failed') thread.emit({ type: 'runFailed', error: failureOf(outcome.error) });
    else {
      const isCancelled = outcome.status === 'cancelled';
      const ended = { type: 'runCompleted', snapshot: thread.snapshot(), runId: run.id } as const;
      thread.emit({ ...ended, ...(isCancelled && { isCancelled }) });
    }
    this.goOn(outcome, reported);
    if (outcome.status === 'failed') throw outcome.error;
  }

  private noteArriving(agent: AgentSession): void {
    try {
      this.thread.file.noteArriving(agent.longestText);
    } catch {
      // The answer itself can't be saved then either, and its end will tell.
    }
  }

  /** After a run: what had to wait for its end. A stopped or failed run leaves the queue to the user. */
  private goOn({ status }: Pick<RunOutcome, 'status'>, reported?: Promise<void>): void {
    const next = async () => {
      await reported;
      if (!this.run && !this.isClosed) await this.thread.betweenRuns();
      if (this.run) return;
      if (this.isClosed) {
        this.refuseLatecomers(new Error(CLOSED));
        return;
      }
      const latecomer = this.latecomers.shift();
      if (latecomer) await this.start(latecomer.say).then(latecomer.accept, latecomer.refuse);
      else if (status === 'completed') this.startQueued();
    };
    next().catch((error: unknown) => this.thread.notify(messageOf(error)));
  }

  private startQueued(): void {
    const { messages } = this.thread;
    this.isHeldBack = !messages.next && messages.queue.length > 0;
    if (!messages.next) return;
    const say = () => {
      const { next } = messages;
      if (!next) throw new NothingToSay();
      messages.deliver(next);
    };
    this.start(say).catch(() => {});
  }

  private refuseLatecomers(error: unknown): void {
    this.latecomers.splice(0).forEach(({ refuse }) => refuse(error));
  }

  private tellRefusal(error: unknown): void {
    this.hasFailed = true;
    this.thread.tellList();
    // The question waits for whatever its words ask for.
    this.thread.emit({ type: 'runFailed', error: { help: 'cause', ...failureOf(error) }, isRefusal: true });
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
    const hasSteering = this.thread.messages.deliverSteering();
    if (hasSteering) this.thread.emit({ type: 'sessionUpdated', snapshot: this.thread.snapshot() });
    return hasSteering || latecomers.length > 0;
  }
}

/** The code, if there is one, is for the application, which may know how the failure ends. */
function failureOf(error: unknown): RunFailure {
  const [code, help] = [codeOf(error), helpOf(error)];
  return { message: messageOf(error), ...(typeof code === 'string' && { code }), ...(help && { help }) };
}

/** A failure that nobody waits for has been reported as an event already. */
export function observed<T>(work: Promise<T>): Promise<T> {
  work.catch(() => {});
  return work;
}

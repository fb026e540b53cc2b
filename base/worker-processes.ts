import type { AnsweringWorker } from './answering-worker.ts';
import { workerProcess } from './worker-process.ts';

const MAX_SILENCE_MS = 60_000;
const MAX_IDLE_MS = 30_000;

interface WorkerProcessesOptions {
  /** How many there may be at once. */
  size: number;
  /** The name of a built file. */
  program: string;
  /** Why a piece of work was given up: its process took too much memory, took too long, or ended. */
  sentences: { tooLarge: string; tooLong: string; ended: string };
  /** How long a process may work without a word. */
  maxMs?: number;
}

interface Watching {
  /** Gets what comes before the answer. If it throws, the work is given up. */
  heard?: (part: unknown) => void;
  signal?: AbortSignal | undefined;
}

/**
 * Processes that each do one piece of work at a time. None of it can hold up the others for long, and what a hostile file
 * takes of the memory is free again when its process was ended. `Jobs` names what they can be asked.
 */
export class WorkerProcesses<Jobs extends Record<keyof Jobs, (input: never, tell: never) => unknown>> {
  private readonly options: WorkerProcessesOptions;
  private readonly idle: { worker: AnsweringWorker; end: NodeJS.Timeout }[] = [];
  private readonly queue: ((worker: AnsweringWorker) => void)[] = [];
  private busy = 0;

  constructor(options: WorkerProcessesOptions) {
    this.options = options;
  }

  async run<Method extends keyof Jobs & string>(
    method: Method,
    input: Parameters<Jobs[Method]>[0],
    { heard, signal }: Watching = {},
  ): Promise<Awaited<ReturnType<Jobs[Method]>>> {
    const { sentences, maxMs = MAX_SILENCE_MS } = this.options;
    const worker = await this.take();
    const stop = (reason: unknown) => void worker.stop(reason as Error).catch(console.error);
    const deadline = setTimeout(() => stop(new Error(sentences.tooLong)), maxMs);
    const abort = () => stop(signal?.reason);
    signal?.addEventListener('abort', abort);
    try {
      signal?.throwIfAborted();
      const answer = worker.request(method, input, (part) => {
        deadline.refresh();
        try {
          heard?.(part);
        } catch (error) {
          stop(error);
        }
      });
      return (await answer) as Awaited<ReturnType<Jobs[Method]>>;
    } finally {
      clearTimeout(deadline);
      signal?.removeEventListener('abort', abort);
      this.giveBack(worker);
    }
  }

  private async take(): Promise<AnsweringWorker> {
    const { size, program, sentences } = this.options;
    const idle = this.idle.pop();
    if (idle) clearTimeout(idle.end);
    else if (this.busy === size) return new Promise((resolve) => this.queue.push(resolve));
    this.busy++;
    // It ends itself when it takes too much memory.
    const describeExit = (signal: string | null) => (signal === 'SIGKILL' ? sentences.tooLarge : sentences.ended);
    return idle?.worker ?? workerProcess(program, describeExit);
  }

  private giveBack(worker: AnsweringWorker): void {
    const next = this.queue.shift();
    if (next) {
      next(worker);
      return;
    }
    this.busy--;
    // Each process may hold some hundred megabytes once it has worked.
    const end = setTimeout(() => {
      this.idle.splice(
        this.idle.findIndex((one) => one.worker === worker),
        1,
      );
      worker.stop(new Error(this.options.sentences.ended)).catch(console.error);
    }, MAX_IDLE_MS).unref();
    this.idle.push({ worker, end });
  }
}

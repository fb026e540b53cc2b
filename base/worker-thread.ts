import { Worker } from 'node:worker_threads';
import { built } from './built.ts';

export interface WorkerRequest {
  id: number;
  method: string;
  input: unknown;
}

export type WorkerReply = { id: number; result: unknown } | { id: number; error: string; code?: string };

/**
 * A thread that answers requests. It starts with the first one and again after it ended, and while nobody waits for an
 * answer it doesn't keep the application running.
 */
export class WorkerThread {
  private readonly program: string;
  private readonly describeExit: (code: number) => string;
  private readonly errorPrefix: string;
  private readonly waiting = new Map<number, { resolve: (result: unknown) => void; reject: (error: Error) => void }>();
  private worker: Worker | undefined;
  private lastId = 0;

  /** `program` is the name of a built file; `errorPrefix` comes before whatever the thread reports as an error. */
  constructor(program: string, describeExit: (code: number) => string, errorPrefix = '') {
    this.program = program;
    this.describeExit = describeExit;
    this.errorPrefix = errorPrefix;
  }

  request(method: string, input: unknown): Promise<unknown> {
    const worker = (this.worker ??= this.start());
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      worker.postMessage({ id, method, input } satisfies WorkerRequest);
      worker.ref();
      this.waiting.set(id, { resolve, reject });
    });
  }

  /** Ends the thread in the middle of whatever it does; who waits for it gets `reason`. */
  async stop(reason: Error): Promise<void> {
    const { worker } = this;
    if (!worker) return;
    this.forget(worker, reason);
    await worker.terminate();
  }

  private start(): Worker {
    const worker = new Worker(built(this.program));
    worker.unref();
    worker.on('message', (reply: WorkerReply) => {
      const request = this.waiting.get(reply.id);
      this.waiting.delete(reply.id);
      if (this.waiting.size === 0) worker.unref();
      if ('error' in reply) request?.reject(Object.assign(new Error(this.errorPrefix + reply.error), codeOf(reply)));
      else request?.resolve(reply.result);
    });
    worker.on('error', (error) => this.forget(worker, error instanceof Error ? error : new Error(String(error))));
    worker.on('exit', (code) => this.forget(worker, new Error(this.describeExit(code))));
    return worker;
  }

  /** Only the first word of a thread's end counts. */
  private forget(worker: Worker, reason: Error): void {
    if (this.worker !== worker) return;
    this.worker = undefined;
    const requests = [...this.waiting.values()];
    this.waiting.clear();
    for (const { reject } of requests) reject(reason);
  }
}

/** File errors keep their code, by which callers tell them apart. */
export function codeOf(error: unknown): { code?: string } {
  const isCoded = typeof error === 'object' && error !== null && 'code' in error && typeof error.code === 'string';
  return isCoded ? { code: error.code as string } : {};
}

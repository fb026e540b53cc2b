import { codeOf } from './coded-error.ts';

export interface WorkerRequest {
  id: number;
  method: string;
  input: unknown;
}

/** A long answer comes in parts, each of them a turn of its own for whoever receives them. */
export type WorkerReply =
  | { id: number; part: unknown }
  | { id: number; result: unknown }
  | { id: number; error: string; code?: string };

/** How a worker is reached, be it a thread or a process. */
export interface WorkerChannel {
  send(request: WorkerRequest): void;
  /** Keeps the application running while an answer is waited for. */
  hold(): void;
  release(): void;
  /** Ends the worker in the middle of whatever it does. */
  end(): Promise<unknown>;
}

export interface WorkerEvents {
  answered: (reply: WorkerReply) => void;
  /** Only the first word of a worker's end counts. */
  ended: (reason: Error) => void;
}

interface Waiting {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  heard: (part: unknown) => void;
}

/**
 * A worker that answers requests. It starts with the first one and again after it ended, and while nobody waits for an
 * answer it doesn't keep the application running.
 */
export class AnsweringWorker {
  private readonly open: (events: WorkerEvents) => WorkerChannel;
  private readonly errorPrefix: string;
  private readonly waiting = new Map<number, Waiting>();
  private channel: WorkerChannel | undefined;
  private lastId = 0;

  /** `errorPrefix` comes before whatever the worker reports as an error. */
  constructor(open: (events: WorkerEvents) => WorkerChannel, errorPrefix = '') {
    this.open = open;
    this.errorPrefix = errorPrefix;
  }

  /** `heard` gets the parts that come before the result. */
  request(method: string, input: unknown, heard: (part: unknown) => void = () => undefined): Promise<unknown> {
    const channel = (this.channel ??= this.start());
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      channel.send({ id, method, input });
      channel.hold();
      this.waiting.set(id, { resolve, reject, heard });
    });
  }

  /** Ends the worker in the middle of whatever it does; who waits for it gets `reason`. */
  async stop(reason: Error): Promise<void> {
    const { channel } = this;
    this.forget(reason);
    await channel?.end();
  }

  private start(): WorkerChannel {
    const channel: WorkerChannel = this.open({
      answered: (reply) => {
        const request = this.waiting.get(reply.id);
        if ('part' in reply) {
          request?.heard(reply.part);
          return;
        }
        this.waiting.delete(reply.id);
        if (this.waiting.size === 0) channel.release();
        // File errors keep their code, by which callers tell them apart.
        if ('error' in reply) request?.reject(Object.assign(new Error(this.errorPrefix + reply.error), codeOf(reply)));
        else request?.resolve(reply.result);
      },
      ended: (reason) => {
        if (this.channel === channel) this.forget(reason);
      },
    });
    return channel;
  }

  private forget(reason: Error): void {
    this.channel = undefined;
    const requests = [...this.waiting.values()];
    this.waiting.clear();
    for (const { reject } of requests) reject(reason);
  }
}

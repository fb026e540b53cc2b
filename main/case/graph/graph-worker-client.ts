import { type ServiceProcess, startService } from '@corvelane/desktop-shell';
import { built } from '../../../base/built.ts';
import type { GraphMethod, GraphRequests, GraphWorkerReply, Piece } from '../../../case-graph-worker/messages.ts';

/** Large things go ahead of a request or its answer, in pieces that hold nobody up. */
export interface Transfer {
  pieces?: AsyncIterable<readonly Piece[]>;
  onPieces?: (pieces: readonly Piece[]) => void;
}

interface WaitingCall {
  take: (pieces: readonly Piece[]) => void;
  resolve: (result: unknown) => void;
  fail: (error: unknown) => void;
}

const defaultTimeoutMs = 30_000;

/** Makes a transfer anew: a request may have to be sent twice. */
export type MakeTransfer = () => Transfer;

const noTransfer: MakeTransfer = () => ({});

class ProcessEnded extends Error {}

/**
 * The process that keeps one database file. It starts with the first call, and again after it ended. Whatever was asked
 * of one that ended is asked of the next, once: a write that was stored is known by its command. When a call fails without
 * an answer all the same, its receipt tells whether it was stored.
 */
export class GraphWorkerClient {
  private readonly databasePath: string;
  private readonly timeoutMs: number;
  private child: ServiceProcess | undefined;
  private readonly waiting = new Map<number, WaitingCall>();
  private lastId = 0;
  private closing: Promise<void> | undefined;
  /** Told when the database was damaged and came back from its copy, and from when that is. */
  onRestored: (from: Date) => void = () => undefined;

  constructor(databasePath: string, timeoutMs = defaultTimeoutMs) {
    this.databasePath = databasePath;
    this.timeoutMs = timeoutMs;
  }

  async call<Method extends GraphMethod>(
    method: Method,
    args: Parameters<GraphRequests[Method]>,
    transfer = noTransfer,
  ): Promise<ReturnType<GraphRequests[Method]>> {
    const ask = async () => {
      // Without a wait when nothing closes, so that a close that comes right after this call finds the process.
      while (this.closing) await this.closing;
      return this.request((this.child ??= this.start()), method, args, transfer());
    };
    try {
      return await ask();
    } catch (error) {
      if (!(error instanceof ProcessEnded)) throw error;
      console.error(`[case-graph] the process of the database has ended; "${method}" is asked again`);
      return ask();
    }
  }

  /** Ends the process when it has answered everything that was asked before. */
  close(): Promise<void> {
    const { child } = this;
    if (this.closing || !child) return this.closing ?? Promise.resolve();
    const end = async () => {
      try {
        await this.request(child, 'close', [], {});
      } finally {
        await child.stop();
        this.closing = undefined;
      }
    };
    return (this.closing = end());
  }

  private start(): ServiceProcess {
    const child = startService(built('case-graph-worker.js'), { arguments: [this.databasePath] });
    child.on('message', (message) => this.take(message as GraphWorkerReply));
    child.on('exit', () => {
      if (this.child !== child) return;
      this.child = undefined;
      const calls = [...this.waiting.values()];
      for (const call of calls) call.fail(new ProcessEnded('案件图进程已退出；提交结果需按命令标识确认'));
    });
    return child;
  }

  /** The identifier is never used twice, so an answer that comes too late finds nobody. */
  private take(reply: GraphWorkerReply): void {
    if ('restoredFrom' in reply) {
      this.onRestored(new Date(reply.restoredFrom));
      return;
    }
    const call = this.waiting.get(reply.id);
    if (!call) return;
    if ('error' in reply) call.fail(new Error(reply.error));
    else if ('pieces' in reply) call.take(reply.pieces);
    else call.resolve(reply.result);
  }

  private request<Method extends GraphMethod>(
    child: ServiceProcess,
    method: Method,
    args: Parameters<GraphRequests[Method]>,
    { pieces, onPieces }: Transfer,
  ): Promise<ReturnType<GraphRequests[Method]>> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      const end = () => {
        clearTimeout(timer);
        this.waiting.delete(id);
      };
      const fail = (error: unknown) => {
        end();
        reject(error instanceof Error ? error : new Error(String(error)));
      };
      const timer = setTimeout(() => fail(new Error('案件图命令超时；提交结果需按命令标识确认')), this.timeoutMs);
      this.waiting.set(id, {
        take(pieces) {
          try {
            onPieces?.(pieces);
          } catch (error) {
            fail(error);
          }
        },
        resolve(result) {
          end();
          resolve(result as ReturnType<GraphRequests[Method]>);
        },
        fail,
      });
      const send = async () => {
        if (pieces) for await (const some of pieces) child.send({ id, pieces: some });
        child.send({ id, method, args });
      };
      send().catch(fail);
    });
  }
}

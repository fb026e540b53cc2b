/*
 * Connects a worker thread to an `AnsweringWorker`: replies, errors and the exit go in through its
 * callbacks, requests and the end go out through the returned object.
 */
import { Worker } from 'node:worker_threads';
import { AnsweringWorker, type WorkerReply } from './answering-worker.ts';
import { built } from './built.ts';

/** A thread that answers requests. `program` is the name of a built file. */
export function workerThread(
  program: string,
  describeExit: (code: number) => string,
  errorPrefix?: string,
): AnsweringWorker {
  return new AnsweringWorker(({ answered, ended }) => {
    const worker = new Worker(built(program));
    // Unless held, the thread doesn't keep the program alive.
    worker.unref();
    worker.on('message', (reply: WorkerReply) => answered(reply));
    worker.on('error', (error) => ended(error instanceof Error ? error : new Error(String(error))));
    // After an uncaught error this calls `ended` a second time.
    worker.on('exit', (code) => ended(new Error(describeExit(code))));
    return {
      send: (request) => worker.postMessage(request),
      hold: () => worker.ref(),
      release: () => worker.unref(),
      end: () => worker.terminate(),
    };
  }, errorPrefix);
}

import { parentPort } from 'node:worker_threads';
import { codeOf, type WorkerReply, type WorkerRequest } from '../../../base/worker-thread.ts';

/** The other end of a `WorkerThread`: answers one request after another, in the order of their arrival. */
export function serveRequests(answer: (method: string, input: unknown) => unknown): void {
  let earlier = Promise.resolve();
  parentPort?.on('message', ({ id, method, input }: WorkerRequest) => {
    earlier = earlier.then(async () => {
      let reply: WorkerReply;
      try {
        reply = { id, result: await answer(method, input) };
      } catch (error) {
        reply = { id, error: error instanceof Error ? error.message : String(error), ...codeOf(error) };
      }
      parentPort?.postMessage(reply);
    });
  });
}

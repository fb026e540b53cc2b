import { parentPort } from 'node:worker_threads';
import type { WorkerReply, WorkerRequest } from './answering-worker.ts';
import { codeOf } from './coded-error.ts';

/**
 * The other end of an `AnsweringWorker`, in a thread or in a process: answers one request after another, in the order of
 * their arrival. `tell` sends parts of a long answer ahead.
 */
export function serveRequests(
  answer: (method: string, input: unknown, tell: (part: unknown) => void) => unknown,
): void {
  const reply = (message: WorkerReply) => {
    if (parentPort) parentPort.postMessage(message);
    else process.send?.(message);
  };
  let earlier = Promise.resolve();
  const receive = ({ id, method, input }: WorkerRequest) => {
    earlier = earlier.then(async () => {
      try {
        reply({ id, result: await answer(method, input, (part) => reply({ id, part })) });
      } catch (error) {
        reply({ id, error: error instanceof Error ? error.message : String(error), ...codeOf(error) });
      }
    });
  };
  if (parentPort) parentPort.on('message', receive);
  else process.on('message', (message) => receive(message as WorkerRequest));
}

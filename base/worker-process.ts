import { fork } from 'node:child_process';
import { once } from 'node:events';
import { AnsweringWorker, type WorkerReply } from './answering-worker.ts';
import { built } from './built.ts';

/**
 * A process that answers requests. Unlike a thread's, its memory is free again as soon as it ended, whatever it was doing.
 * `program` is the name of a built file.
 */
export function workerProcess(
  program: string,
  describeExit: (signal: NodeJS.Signals | null) => string,
): AnsweringWorker {
  return new AnsweringWorker(({ answered, ended }) => {
    // Values are cloned, not turned into JSON: bytes arrive as bytes. Without `windowsHide` it could get a black window.
    const options = { serialization: 'advanced' as const, execArgv: [], windowsHide: true };
    const child = fork(built(program), [], options);
    const release = () => {
      child.unref();
      child.channel?.unref();
    };
    release();
    child.on('message', (reply) => answered(reply as WorkerReply));
    child.on('error', ended);
    child.on('exit', (code, signal) => {
      // On Windows nothing but this number tells that a process has ended itself so.
      const isKilled = process.platform === 'win32' && code === 1;
      ended(new Error(describeExit(isKilled ? 'SIGKILL' : signal)));
    });
    return {
      // A process that has just ended says so by itself.
      send: (request) => void child.send(request, () => undefined),
      hold() {
        child.ref();
        child.channel?.ref();
      },
      release,
      async end() {
        if (child.exitCode !== null || child.signalCode !== null) return;
        child.ref();
        const exit = once(child, 'exit');
        child.kill('SIGKILL');
        await exit;
      },
    };
  });
}

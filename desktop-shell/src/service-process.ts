import { fork } from 'node:child_process';
import { createEvents } from './events.ts';
import type { ServiceEvents, ServiceOptions, ServiceProcess } from './types.ts';

/** How long a service may take to finish its work before it is told to end, and before it is made to. */
const patience = { toTell: 1000, toForce: 4000 };

export function startService(file: string, options: ServiceOptions = {}): ServiceProcess {
  const events = createEvents<ServiceEvents>();
  const settings = {
    // Values are cloned, not turned into JSON: bytes arrive as bytes.
    serialization: 'advanced',
    env: { ...process.env, ...options.environment },
    // A program that was started anew has no console, and each of its services would open a black one.
    windowsHide: true,
  } as const;
  const child = fork(file, options.arguments ?? [], settings);
  let stopping = false;
  const ended = new Promise<void>((resolve) => {
    const end = (code: number | null, signal: string | null) => {
      events.emit('exit', { code, signal, expected: stopping });
      resolve();
    };
    child.once('exit', end);
    // Also a message that comes too late for the process ends here.
    child.on('error', (error) => {
      console.error(`A service could not be started or reached: ${file}`, error);
      if (child.pid === undefined) end(null, null);
    });
  });
  child.on('message', (message) => events.emit('message', message));
  return {
    get pid() {
      return child.pid;
    },
    on: (name, listener) => events.on(name, listener),
    send(message) {
      if (child.connected) child.send(message as object);
    },
    async stop() {
      stopping = true;
      // Without its connection a service has nothing to wait for, and ends when its work is done.
      if (child.connected) child.disconnect();
      const tell = setTimeout(() => child.kill(), patience.toTell);
      const force = setTimeout(() => child.kill('SIGKILL'), patience.toForce);
      await ended;
      clearTimeout(tell);
      clearTimeout(force);
    },
  };
}

import { mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { atSocket, greetInstance, socketName } from './running-instance.mjs';

export interface InstanceLock {
  release(): void;
}

/** Another process holds the lock. */
export interface RunningInstance {
  /** Which build it is, as it says itself; empty when it says nothing. */
  runningBuild: string;
}

interface Instance {
  /** Told to whoever comes second. */
  build: string;
  onSecondInstance: () => void;
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

function listen(folder: string, { build, onSecondInstance }: Instance): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => undefined);
      socket.on('data', () => {
        onSecondInstance();
        socket.end(build);
      });
    });
    server.on('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    );
    atSocket(folder, (address) =>
      server.listen(address, () => {
        server.unref();
        resolve(server);
      }),
    );
  });
}

/**
 * Makes this process the only one that works with the folder. When another one does already, that one is told. With
 * `patience` it waits that long for the other one to end instead.
 */
export async function lockInstance(
  folder: string,
  instance: Instance,
  patience = 0,
): Promise<InstanceLock | RunningInstance> {
  const deadline = Date.now() + patience;
  // What lies here is for its owner's eyes.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (;;) {
    if (patience === 0 || Date.now() > deadline) {
      const runningBuild = await greetInstance(folder);
      if (runningBuild !== undefined) return { runningBuild };
    }
    const server = process.platform === 'win32' ? await listen(folder, instance) : await takeOver(folder, instance);
    if (server) {
      return {
        release() {
          // Closing removes the socket, by the address that it was given.
          atSocket(folder, () => server.close());
        },
      };
    }
    await pause(50);
  }
}

/**
 * A killed process leaves its socket behind. Only one process at a time may remove it: two that do so side by side would
 * both believe that they are the first.
 */
async function takeOver(folder: string, instance: Instance): Promise<Server | undefined> {
  const socket = join(folder, socketName);
  const claim = `${socket}.claim`;
  try {
    mkdirSync(claim);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    const age = Date.now() - (statSync(claim, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    // One that lies ahead was made before the clock was set back.
    if (Math.abs(age) > 5000) rmSync(claim, { recursive: true, force: true });
    return undefined;
  }
  try {
    const server = await listen(folder, instance);
    if (server || (await isAlive(folder))) return server;
    rmSync(socket, { force: true });
    return await listen(folder, instance);
  } finally {
    rmdirSync(claim);
  }
}

function isAlive(folder: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = atSocket(folder, connect);
    socket.on('connect', () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}

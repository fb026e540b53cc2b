import { mkdirSync, rmdirSync, rmSync, statSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { greetInstance, instanceAddress } from './running-instance.mjs';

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

function listen(address: string, { build, onSecondInstance }: Instance): Promise<Server | undefined> {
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
    server.listen(address, () => {
      server.unref();
      resolve(server);
    });
  });
}

/**
 * Makes this process the only one that works with the folder. When another one does already, that one is told. With `patience` it waits that long for the other one to end instead.
 */
export async function lockInstance(
  folder: string,
  instance: Instance,
  patience = 0,
): Promise<InstanceLock | RunningInstance> {
  const address = instanceAddress(folder);
  const claim = `${address}.claim`;
  const deadline = Date.now() + patience;
  // What lies here is for its owner's eyes.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (;;) {
    if (patience === 0 || Date.now() > deadline) {
      const runningBuild = await greetInstance(address);
      if (runningBuild !== undefined) return { runningBuild };
    }
    const server =
      process.platform === 'win32' ? await listen(address, instance) : await takeOver(address, claim, instance);
    if (server) {
      return {
        release() {
          server.close();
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
async function takeOver(address: string, claim: string, instance: Instance): Promise<Server | undefined> {
  try {
    mkdirSync(claim);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    const age = Date.now() - (statSync(claim, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    if (age > 5000) rmSync(claim, { recursive: true, force: true });
    return undefined;
  }
  try {
    const server = await listen(address, instance);
    if (server || (await isAlive(address))) return server;
    rmSync(address, { force: true });
    return await listen(address, instance);
  } finally {
    rmdirSync(claim);
  }
}

function isAlive(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.destroy();
      resolve(true);
    });
    socket.on('error', () => resolve(false));
  });
}

import { commands } from 'vitest/browser';
import type { onThisMachine as ask } from '../../tests/support/busy-machine.ts';

declare module 'vitest/browser' {
  interface BrowserCommands {
    onThisMachine: (...args: Parameters<typeof ask>) => Promise<number>;
  }
}

/** The same for tests of the page, which can't see how busy its machine is. */
export const onThisMachine = (milliseconds: number): Promise<number> => commands.onThisMachine(milliseconds);

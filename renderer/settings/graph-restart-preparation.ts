import { createContext } from 'react';

/** Saves the draft of a new thread before a restart that the case graph needs. Provided by the page root. */
export const GraphRestartPreparation = createContext<(ownerId: string, ready: boolean) => Promise<void>>(
  async () => {},
);

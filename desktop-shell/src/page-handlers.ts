/*
 * Keeps early calls from pages as closures and replays them in order once `set` brings the
 * handlers; callers should ask `current()` each time, as its answer changes.
 */
import type { PageMessageHandlers } from './types.ts';

/** Who hears the pages. What they say before the program listens waits for it. */
export function createPageHandlers(): {
  current: () => PageMessageHandlers;
  set: (handlers: PageMessageHandlers) => void;
} {
  const unheard: ((by: PageMessageHandlers) => void)[] = [];
  let handlers: PageMessageHandlers = {
    onMessage: (...told) => void unheard.push((by) => by.onMessage(...told)),
    onSyncMessage: (...asked) =>
      new Promise((resolve, reject) => {
        unheard.push((by) => void Promise.resolve(by.onSyncMessage(...asked)).then(resolve, reject));
      }),
    onKey: (...pressed) => void unheard.push((by) => by.onKey(...pressed)),
    onOutsideAddress: (...followed) => void unheard.push((by) => by.onOutsideAddress(...followed)),
  };
  return {
    current: () => handlers,
    set: (given) => {
      // Replaced before the replay, so calls that arrive during it go straight to the new
      // handlers.
      handlers = given;
      for (const tell of unheard.splice(0)) tell(given);
    },
  };
}

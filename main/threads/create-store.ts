import { startUp } from '../store/start-up.ts';
import { DesktopAppStore, type DesktopAppStoreOptions } from '../store/store.ts';
import { handleSessionEvent } from './session-events.ts';

/** The application's state, with what happens when it starts and when a session tells something. */
export function createStore(options: DesktopAppStoreOptions): DesktopAppStore {
  return new DesktopAppStore(options, { startUp, handleSessionEvent });
}

import type { ShellWindow } from '@corvelane/desktop-shell';
import { desktopRequestMessages } from '../../bridge/messages.ts';
import { flattenSessionTree } from '../../bridge/session-tree.ts';
import type { DesktopAppState, SessionRef } from '../../common/state.ts';
import { settingActions } from '../store/requests.ts';
import { getSessionTree } from '../store/session-tree.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { composerActions, threadActions } from '../threads/requests.ts';
import type { Desktop } from './desktop.ts';
import { fileActions } from './file-requests.ts';
import { runWindowScopedForWindow } from './request-runner.ts';
import type { Rule } from './pages.ts';
import { serviceActions, updaterActions } from './service-requests.ts';
import { windowActions } from './window-requests.ts';
import { threadMeant } from './window-views.ts';

/** Answers every request of the desktop's tables from now on, each table by the rule of its subject. */
export function registerDesktopRequests(desktop: Desktop): void {
  const { pages, store } = desktop;
  const messages = desktopRequestMessages;
  const queued = (window: ShellWindow, action: () => unknown) =>
    runWindowScopedForWindow(desktop, window, action as () => Promise<DesktopAppState>);

  // What changes the store waits for its turn and then sees the application as its window does.
  const changing = { ...settingActions, ...threadActions };
  pages.serve<[DesktopAppStore]>(messages, changing, ({ window }, run) => queued(window, () => run(store)));
  pages.serve<[DesktopAppStore, SessionRef | undefined]>(messages, composerActions, ({ window }, run) => {
    const meant = threadMeant(desktop, window);
    return queued(window, () => run(store, meant()));
  });
  // The others are answered at once, whatever waits in the queue.
  pages.serve<[Desktop]>(messages, fileActions, (_request, run) => run(desktop));
  const forWindow: Rule<[Desktop, ShellWindow]> = ({ window }, run) => run(desktop, window);
  pages.serve(messages, { ...serviceActions, ...windowActions }, forWindow);
  pages.serve(messages, updaterActions, forWindow, 'Untrusted update caller');
  pages.handle(messages.getSessionTree, async (_window, session) =>
    flattenSessionTree(await getSessionTree(store, session as SessionRef)),
  );
}

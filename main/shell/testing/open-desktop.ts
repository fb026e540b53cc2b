/*
 * Builds a whole desktop for tests and plays the page's side of the bridge. The store comes first,
 * then the Desktop around it, then the requests and the handlers for what pages send; after that,
 * windows can be opened. Each opened window gets clients whose calls travel through the same
 * receive method as any page message. Both directions are put off with setImmediate, so a test has
 * to wait for effects it isn't handed as an answer.
 */
import { connect, type Port } from '../../../bridge/connection.ts';
import { createCorvelaneApp, createLegalApp } from '../../../bridge/page-objects.ts';
import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import type { LegalApp } from '../../../common/requests/case.ts';
import type { SessionRef } from '../../../common/state.ts';
import { createFakeShell, type FakeShell, type FakeWindow } from '@corvelane/desktop-shell';
import type { FakeDriver } from '../../store/testing/fake-driver.ts';
import { createThreadStore } from '../../threads/testing/open-store.ts';
import { installApplicationMenu } from '../application-menu.ts';
import { registerDesktopRequests } from '../desktop-requests.ts';
import { Desktop } from '../desktop.ts';
import { enqueueWindowScopedAction } from '../request-runner.ts';
import { isSessionVisibleInAnotherWindow } from '../window-views.ts';
import { createAppWindow } from '../windows.ts';

export interface OpenPage {
  window: FakeWindow;
  app: CorvelaneApp;
  legal: LegalApp;
}

export interface OpenDesktop {
  desktop: Desktop;
  shell: FakeShell;
  driver: FakeDriver;
  /** Threads "one", "two" and "three" of the project "case". */
  threads: readonly [SessionRef, SessionRef, SessionRef];
  /** Opens a window whose page has loaded. */
  open: (showing?: SessionRef) => Promise<OpenPage>;
}

/** The application over a fake shell and a fake driver, with the real store, requests and page bridge between them. */
export async function openDesktop(): Promise<OpenDesktop> {
  const shell = createFakeShell();
  const { store, driver, folder } = await createThreadStore({
    // These callbacks use desktop before its declaration further down. That works as long as they
    // run after it has been assigned; a call while the store is being created would throw.
    getWindow: () => desktop.mainWindow,
    shouldKeepSessionDialogs: (session) => isSessionVisibleInAnotherWindow(desktop, session),
    runQueued: (action) => enqueueWindowScopedAction(desktop, action),
  });
  const desktop = new Desktop(shell, () => store);
  const { workspaceId } = driver.addWorkspace(folder, { workspaceId: 'case' });
  const add = (id: string) => driver.addSession(workspaceId, { id, title: id });
  const threads = [add('one'), add('two'), add('three')] as const;
  // By now the driver holds the project and its three threads.
  await store.initialize();
  installApplicationMenu(desktop);
  registerDesktopRequests(desktop);
  shell.setPageMessageHandlers({
    onMessage: (sender, message) => desktop.pages.receive(sender, message),
    onSyncMessage: (sender, message) => desktop.pages.receiveSync(sender, message),
    // A key without a registered action is ignored.
    onKey: (window, name) => desktop.keyActions.get(name)?.(window),
    onOutsideAddress: () => undefined,
  });
  return {
    desktop,
    shell,
    driver,
    threads,
    async open(showing) {
      // Without a thread to show, this is undefined and the choice is left to createAppWindow.
      const view = showing && { selectedWorkspaceId: showing.workspaceId, selectedSessionId: showing.sessionId };
      const window = (await createAppWindow(desktop, view)) as FakeWindow;
      return { window, ...loadPage(window) };
    },
  };
}

/** Who listens in a window's page now: a page that loads replaces the one before it. */
const listeners = new WeakMap<FakeWindow['page'], (message: string) => void>();

/** What the bridge script does in a page that loads. Messages arrive later, as they do from another process. */
export function loadPage(window: FakeWindow): { app: CorvelaneApp; legal: LegalApp } {
  const { page } = window;
  // send is wrapped once for each page, and a later load only swaps the listener. Wrapped again at
  // every load, it would deliver each message several times.
  if (!listeners.has(page)) {
    const send = page.send.bind(page);
    page.send = (message, attachments) => {
      const taken = new Promise<void>((resolve) => {
        setImmediate(() => {
          // Looked up on delivery and not on sending, so a message under way reaches the page that
          // is loaded by then.
          listeners.get(page)?.(message);
          resolve();
        });
      });
      // Settles only after the listener has run, so whoever awaits a send knows that the page has
      // had the message.
      return send(message, attachments).then(() => taken);
    };
  }
  const port: Port = {
    send: (message) => setImmediate(() => page.receive(message)),
    // Answers every synchronous question with null on the spot; none of them reaches receiveSync.
    sendSync: () => JSON.stringify({ value: null }),
    onMessage: (listener) => void listeners.set(page, listener),
    getPathForFile: async () => '',
    constants: { platform: 'linux', versions: {} },
  };
  const connection = connect(port);
  return { app: createCorvelaneApp(connection, port), legal: createLegalApp(connection) };
}

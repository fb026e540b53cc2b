/*
 * Passes a page's requests about terminals, notification permission and updates on to the services
 * that the desktop holds. A handler gets the desktop first, then the asking window, then the
 * request's own arguments, and the window's page tells the terminal service who is asking. One
 * union type divides the request names between the two tables: the first leaves those names out,
 * the second picks them.
 */
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Actions } from '../../common/requests/request.ts';
import type { serviceRequests } from '../../common/requests/services.ts';
import { updateActions } from '../../common/services.ts';
import type { Desktop } from './desktop.ts';
import { getTerminalService, updateChecker } from './running-services.ts';

/** Requests to the terminals and the notifications. */
export const serviceActions = {
  ensureTerminalPanel: async (desktop, { page }, workspaceId, scopeId, size) =>
    getTerminalService(desktop).ensurePanel(page, workspaceId, scopeId, size),
  createTerminalSession: async (desktop, { page }, workspaceId, scopeId, size) =>
    getTerminalService(desktop).createSession(page, workspaceId, scopeId, size),
  setActiveTerminalSession: async (desktop, { page }, workspaceId, scopeId, terminalId) =>
    getTerminalService(desktop).setActiveSession(page, workspaceId, scopeId, terminalId),
  // Reads the field directly, so while desktop.terminalService is undefined, as it is after the
  // shutdown has disposed of it, the input is dropped and the answer is undefined.
  writeTerminal: (desktop, { page }, terminalId, data) => desktop.terminalService?.write(page, terminalId, data),
  resizeTerminal: (desktop, { page }, terminalId, size) => desktop.terminalService?.resize(page, terminalId, size),
  restartTerminalSession: async (desktop, { page }, terminalId, size) =>
    getTerminalService(desktop).restart(page, terminalId, size),
  closeTerminalSession: async (desktop, { page }, terminalId) => getTerminalService(desktop).close(page, terminalId),
  setTerminalTitle: (desktop, { page }, terminalId, title) =>
    desktop.terminalService?.setTitle(page, terminalId, title),
  setTerminalFocused: (desktop, { page }, focused) => desktop.shell.setTerminalFocused(page, focused),

  // The fallback is applied to the call's result before it is awaited. As that is a promise,
  // 'unknown' is answered only when the service is absent, and a failed reading rejects the
  // request.
  getNotificationPermissionStatus: async ({ services }) =>
    services.notificationPermission?.getCurrentStatus() ?? 'unknown',
  requestNotificationPermission: async ({ services }) =>
    services.notificationPermission?.requestPermission() ?? 'unknown',
  openSystemNotificationSettings: ({ services }) => services.notificationPermission?.openSystemSettings(),
} satisfies Actions<Omit<typeof serviceRequests, UpdateRequest>, [Desktop, ShellWindow]>;

type UpdateRequest = 'getUpdateState' | 'updateAction';

export const updaterActions = {
  getUpdateState: (desktop) => updateChecker(desktop).state,
  async updateAction(desktop, _window, action) {
    // Types prove nothing about what a page sends at run time, so an unlisted name is turned away
    // before it reaches the checker.
    if (!updateActions.includes(action)) throw new Error('Invalid update action');
    return updateChecker(desktop).action(action);
  },
} satisfies Actions<Pick<typeof serviceRequests, UpdateRequest>, [Desktop, ShellWindow]>;

import type { DesktopRequests } from '../../common/desktop-requests.ts';
import { updateActions } from '../../common/services.ts';
import type { Desktop } from './desktop.ts';
import type { RequestHandlers } from './pages.ts';
import { getTerminalService, updateChecker } from './running-services.ts';

/** Requests to the terminals, the notifications and the updates. */
export function createServiceHandlers(desktop: Desktop) {
  const { shell, services } = desktop;
  return {
    ensureTerminalPanel: async ({ page }, workspaceId, scopeId, size) =>
      getTerminalService(desktop).ensurePanel(page, workspaceId, scopeId, size),
    createTerminalSession: async ({ page }, workspaceId, scopeId, size) =>
      getTerminalService(desktop).createSession(page, workspaceId, scopeId, size),
    setActiveTerminalSession: async ({ page }, workspaceId, scopeId, terminalId) =>
      getTerminalService(desktop).setActiveSession(page, workspaceId, scopeId, terminalId),
    writeTerminal: ({ page }, terminalId, data) => desktop.terminalService?.write(page, terminalId, data),
    resizeTerminal: ({ page }, terminalId, size) => desktop.terminalService?.resize(page, terminalId, size),
    restartTerminalSession: async ({ page }, terminalId, size) =>
      getTerminalService(desktop).restart(page, terminalId, size),
    closeTerminalSession: async ({ page }, terminalId) => getTerminalService(desktop).close(page, terminalId),
    setTerminalTitle: ({ page }, terminalId, title) => desktop.terminalService?.setTitle(page, terminalId, title),
    setTerminalFocused: ({ page }, focused) => shell.setTerminalFocused(page, focused),

    getNotificationPermissionStatus: async () => services.notificationPermission?.getCurrentStatus() ?? 'unknown',
    requestNotificationPermission: async () => services.notificationPermission?.requestPermission() ?? 'unknown',
    openSystemNotificationSettings: () => services.notificationPermission?.openSystemSettings(),
    getUpdateState: () => updateChecker(desktop).state,
    async updateAction(_window, action) {
      if (!updateActions.includes(action)) throw new Error('Invalid update action');
      return updateChecker(desktop).action(action);
    },
  } satisfies Partial<RequestHandlers<DesktopRequests>>;
}

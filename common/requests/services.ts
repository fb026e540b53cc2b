import type {
  NotificationPermissionStatus,
  TerminalRootSnapshot,
  TerminalSize,
  UpdateAction,
  UpdateState,
} from '../services.ts';
import { oneWay, reply } from './request.ts';

/** Terminals, notifications and updates. */
export const serviceRequests = {
  ensureTerminalPanel:
    reply<(workspaceId: string, terminalScopeId: string, size: TerminalSize) => TerminalRootSnapshot>(),
  createTerminalSession:
    reply<(workspaceId: string, terminalScopeId: string, size: TerminalSize) => TerminalRootSnapshot>(),
  setActiveTerminalSession:
    reply<(workspaceId: string, terminalScopeId: string, terminalId: string) => TerminalRootSnapshot>(),
  writeTerminal: reply<(terminalId: string, data: string) => void>(),
  resizeTerminal: reply<(terminalId: string, size: TerminalSize) => void>(),
  restartTerminalSession: reply<(terminalId: string, size?: TerminalSize) => TerminalRootSnapshot>(),
  closeTerminalSession: reply<(terminalId: string) => TerminalRootSnapshot | null>(),
  setTerminalTitle: reply<(terminalId: string, title: string) => void>(),
  setTerminalFocused: oneWay<(focused: boolean) => void>(),
  getNotificationPermissionStatus: reply<() => NotificationPermissionStatus>(),
  requestNotificationPermission: reply<() => NotificationPermissionStatus>(),
  openSystemNotificationSettings: reply<() => void>(),
  getUpdateState: reply<() => UpdateState>(),
  updateAction: reply<(action: UpdateAction) => UpdateState>(),
};

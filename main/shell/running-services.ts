import type { Desktop } from './desktop.ts';
import type { GitChanges, TerminalService, UpdateChecker } from './desktop-services.ts';

/** The one terminal service, made when it is first needed. */
export function getTerminalService(desktop: Desktop): TerminalService {
  const { store, services } = desktop;
  if (!services.createTerminals) throw new Error('The terminal is not available in this version.');
  desktop.terminalService ??= services.createTerminals({
    getWorkspacePath: (workspaceId) => store.getWorkspacePath(workspaceId),
    getIntegratedTerminalShell: () => store.state.integratedTerminalShell,
  });
  return desktop.terminalService;
}

export function gitChanges({ services }: Desktop): GitChanges {
  if (!services.gitChanges) throw new Error('Git changes are not available in this version.');
  return services.gitChanges;
}

export function updateChecker({ services }: Desktop): UpdateChecker {
  if (!services.updates) throw new Error('Updates are not available in this version.');
  return services.updates;
}

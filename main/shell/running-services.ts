/*
 * Hands out two services kept with the desktop: the terminal service is built by the first call
 * and reused after that, while the update checker must already have been started, or asking for it
 * throws.
 */
import { readBuildSettings } from '../build-settings.ts';
import { TerminalService } from '../services/terminal-service.ts';
import type { UpdateChecker } from '../services/update-checker.ts';
import type { Desktop } from './desktop.ts';

/** The one terminal service, made when it is first needed. */
export function getTerminalService(desktop: Desktop): TerminalService {
  const { store, pages } = desktop;
  desktop.terminalService ??= new TerminalService({
    isPackaged: readBuildSettings().packaged,
    getWorkspacePath: (workspaceId) => store.getWorkspacePath(workspaceId),
    // Read at each call, so a shell chosen later counts without a new service.
    getIntegratedTerminalShell: () => store.state.integratedTerminalShell,
    send: (pageId, event, payload) => pages.deliver(pageId, event, payload),
  });
  return desktop.terminalService;
}

export function updateChecker({ services }: Desktop): UpdateChecker {
  if (!services.updates) throw new Error('Updates have not been started.');
  return services.updates;
}

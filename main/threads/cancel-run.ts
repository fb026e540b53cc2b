import type { DesktopAppState } from '../../common/state.ts';
import type { DesktopAppStore } from '../store/store.ts';
import { clearActiveAssistantMessage } from '../store/timeline.ts';

export async function cancelCurrentRun(store: DesktopAppStore): Promise<DesktopAppState> {
  await store.initialize();
  const session = store.selectedSessionRef();
  if (!session) return store.emit();
  return store.withErrorHandling(async () => {
    await store.driver.cancelCurrentRun(session);
    clearActiveAssistantMessage(store.sessionState, session);
    store.clearSessionError(session);
    store.changeState({ lastError: undefined });
    store.schedulePersistUiState();
    return store.emit();
  });
}

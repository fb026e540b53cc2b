import { performance } from 'node:perf_hooks';
import { createFakeShell } from '../desktop-shell/src/index.ts';
import { Desktop } from '../main/shell/desktop.ts';
import { createAppWindow } from '../main/shell/windows.ts';
import { startLargeStore } from './large-store.ts';
import { emitTestSessionEvent } from '../main/threads/session-events.ts';

const PIECES = 200;
/** More than a frame: each piece is a message of its own. */
const PAUSE_MS = 20;

/** What one piece of an answer costs on its way to a window, with 200 projects, 2,000 threads and 5,000 rows. */
export async function measureStreamedPiece(): Promise<{ ms: number; bytes: number }> {
  const { store, long, end } = await startLargeStore();
  const shell = createFakeShell();
  const desktop = new Desktop(shell, () => store);
  shell.setPageMessageHandlers({
    onMessage: (sender, message) => desktop.pages.receive(sender, message),
    onSyncMessage: async () => '',
    onKey: () => undefined,
    onOutsideAddress: () => undefined,
  });
  await createAppWindow(desktop, { selectedWorkspaceId: long.workspaceId, selectedSessionId: long.sessionId });
  const [window] = shell.windows;
  if (!window) throw new Error('There is no window.');
  window.page.receive(JSON.stringify({ hello: 'bench' }));
  await emitTestSessionEvent(store, { type: 'assistantDelta', sessionRef: long, timestamp: now(), text: 'It begins' });
  await pause(200);

  const { sent } = window.page;
  const before = sent.length;
  const busy = performance.eventLoopUtilization();
  for (let piece = 0; piece < PIECES; piece++) {
    await emitTestSessionEvent(store, {
      type: 'assistantDelta',
      sessionRef: long,
      timestamp: now(),
      text: ' and goes on',
    });
    await pause(PAUSE_MS);
  }
  const { active } = performance.eventLoopUtilization(busy);
  // On its way to the browser each message is a text inside another one.
  const bytes = sent.slice(before).reduce((sum, one) => sum + Buffer.byteLength(JSON.stringify(one.message)), 0);
  window.destroy();
  await end();
  return { ms: active / PIECES, bytes: bytes / PIECES };
}

const now = () => new Date().toISOString();
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

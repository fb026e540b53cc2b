import { randomUUID } from 'node:crypto';
import type { ShellWindow } from '@corvelane/desktop-shell';
import type { Desktop, DraftFlush } from './desktop.ts';

/**
 * Ends when the page has saved what was typed last; fails with the page's error or at the deadline. Who asks while a
 * flush is under way joins it.
 */
export function flushWindowComposerDraft(desktop: Desktop, window: ShellWindow, deadlineMs: number): Promise<void> {
  const { page } = window;
  const running = desktop.draftFlushes.get(page.id);
  if (running) return running.completion;
  // A page that is gone, has crashed or is still loading holds no draft.
  if (window.isDestroyed() || page.isDestroyed() || page.isCrashed() || !desktop.pages.isListening(window)) {
    return Promise.resolve();
  }

  const requestId = randomUUID();
  let finish: DraftFlush['finish'] = () => undefined;
  const completion = new Promise<void>((resolve, reject) => {
    const timer = setTimeout(
      () => finish('Renderer did not acknowledge its draft flush before the close deadline.'),
      deadlineMs,
    );
    const stopListening = [page.on('destroyed', () => finish()), page.on('crashed', () => finish())];
    finish = (error) => {
      if (desktop.draftFlushes.get(page.id)?.requestId !== requestId) return;
      desktop.draftFlushes.delete(page.id);
      clearTimeout(timer);
      for (const stop of stopListening) stop();
      if (error === undefined) resolve();
      else reject(new Error(error));
    };
  });
  desktop.draftFlushes.set(page.id, { requestId, completion, finish });
  desktop.pages.send(window, 'onComposerDraftFlushRequested', requestId);
  return completion;
}

/** Asks all windows at once. Ends when every page has answered or run out of time. */
export function flushAllComposerDrafts(desktop: Desktop, deadlineMs: number): Promise<PromiseSettledResult<void>[]> {
  return Promise.allSettled(
    [...desktop.appWindows].map((window) => flushWindowComposerDraft(desktop, window, deadlineMs)),
  );
}

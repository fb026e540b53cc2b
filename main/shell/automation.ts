/*
 * Gives automated tests a handle on the running program through one global object. Its hooks emit
 * session events, activate the main window, ask for text, run orchestration tools and settle
 * thread titles by hand. A title request parks its promise in the shared titles object, where a
 * hook later resolves or rejects it.
 */
import type { SessionEvent } from '../../runtime-driver/src/types.ts';
import {
  type OrchestrationRuntimeBridge,
  runOrchestrationRuntimeToolForTest,
  type TestToolInput,
} from '../threads/orchestration-tools.ts';
import type { Desktop } from './desktop.ts';
import { promptForText } from './provider-sign-in-prompts.ts';
import { applyWindowActivation } from './window-views.ts';
import { emitTestSessionEvent } from '../threads/session-events.ts';

/** A title request that waits until a test answers it. */
export class DeferredThreadTitles {
  private isOn = false;
  private latest: { resolve(title: string): void; reject(error: Error): void } | undefined;

  readonly hooks = {
    setDeferredThreadTitleMode: () => void (this.isOn = true),
    hasDeferredThreadTitle: () => this.latest !== undefined,
    resolveDeferredThreadTitle: (title: string) => this.take().resolve(title),
    rejectDeferredThreadTitle: () => this.take().reject(new Error('Deferred thread-title rejected by test')),
  };

  request(): Promise<string> | undefined {
    // Undefined rather than a promise means that titles are not deferred. Once on, the mode stays
    // on for this object.
    if (!this.isOn) return undefined;
    return new Promise((resolve, reject) => {
      // The promise's two ends are kept, so that a hook can settle it from outside.
      this.latest = { resolve, reject };
    });
  }

  private take() {
    const { latest } = this;
    if (!latest) throw new Error('Deferred thread-title request is unavailable');
    // Cleared before the answer, so a second answer to the same request throws.
    this.latest = undefined;
    return latest;
  }
}

interface TestHookOptions {
  desktop: Desktop;
  titles: DeferredThreadTitles;
  orchestration: OrchestrationRuntimeBridge;
}

/** What tests may do beyond what a user can; absent unless the program was started for them. */
export function offerTestHooks({ desktop, titles, orchestration }: TestHookOptions): void {
  // Any text that isn't empty counts, even "0".
  if (!process.env['CORVELANE_TEST_MODE']) return;
  const hooks = {
    ...titles.hooks,
    emitSessionEvent: (event: SessionEvent) => emitTestSessionEvent(desktop.store, event),
    handleWindowActivation() {
      if (desktop.mainWindow) applyWindowActivation(desktop, desktop.mainWindow);
    },
    promptForText: (message: string, placeholder?: string, allowEmpty?: boolean) =>
      promptForText(desktop, desktop.mainWindow, message, placeholder, allowEmpty),
    runOrchestrationRuntimeTool: (input: TestToolInput) =>
      runOrchestrationRuntimeToolForTest(desktop.store, orchestration, input),
  };
  // Defined without flags, the property can't be reassigned or deleted, and defining it again with
  // other hooks throws.
  Object.defineProperty(globalThis, '__CORVELANE_TEST_HOOKS', { value: hooks });
}

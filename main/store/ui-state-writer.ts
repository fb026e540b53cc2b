import { writeFileAtomicQueued } from '../../base/atomic-json.ts';

/** The longest that a change waits to be saved, and so the most that is lost when the program is killed. */
const SAVE_DELAY_MS = 250;

/** Writes the UI state file, and only when it would change. */
export class UiStateWriter {
  private text: string | undefined;
  private written: Promise<void> = Promise.resolve();
  private timer: NodeJS.Timeout | undefined;

  /** A write that was planned for later is done with this one. */
  save(path: string, text: string): Promise<void> {
    this.cancelTimer();
    if (text !== this.text) {
      this.text = text;
      this.written = writeFileAtomicQueued(path, text).catch((error: unknown) => {
        if (this.text === text) this.text = undefined;
        throw error;
      });
    }
    return this.written;
  }

  /**
   * Calls `save` soon. Further calls don't put it off: a thread that streams for minutes must not keep what the user
   * types meanwhile from being saved.
   */
  schedule(save: () => Promise<void>): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      save().catch((error: unknown) => console.error('[app-store] failed to save the UI state', error));
    }, SAVE_DELAY_MS);
  }

  private cancelTimer(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
  }
}

/** Steps that run one after another, failed or not. A failure stays until the step, or a later one, succeeds. */
export class LifecycleSteps {
  /** How many steps were ever added: whoever kept the number sees that something happened since. */
  count = 0;
  private end: Promise<void> = Promise.resolve();
  private failed: { step: () => Promise<void>; error: unknown } | undefined;
  private retry: Promise<void> | undefined;

  add(step: () => Promise<void>): void {
    this.count++;
    this.append(step);
  }

  /** Waits for all steps, those included that are added meanwhile. */
  async settled(): Promise<void> {
    for (let end: Promise<void> | undefined; end !== this.end;) {
      end = this.end;
      await end;
    }
  }

  /** Waits until nothing is left to be done. A step that failed is tried once more, for all who wait. */
  async completed(): Promise<void> {
    await this.settled();
    if (!this.failed) return;
    this.retry ??= this.tryAgain(this.failed.step).finally(() => (this.retry = undefined));
    await this.retry;
  }

  /** What the failed step should have done has been done by other means. */
  forgetFailure(): void {
    this.failed = undefined;
  }

  private append(step: () => Promise<void>): void {
    this.end = this.end.then(async () => {
      try {
        await step();
        this.failed = undefined;
      } catch (error) {
        this.failed = { step, error };
      }
    });
  }

  private async tryAgain(step: () => Promise<void>): Promise<void> {
    this.append(step);
    await this.settled();
    if (this.failed) throw this.failed.error;
  }
}

/**
 * Keeps a change of the account and work on cases apart. Requests that may write are counted; a change waits until none
 * is left and lets no new one begin.
 */
export class AccountMutationGate {
  private running = 0;
  private isChanging = false;
  private readonly waiters = new Set<() => void>();

  /** How many requests that may write are running. */
  get activeMutations(): number {
    return this.running;
  }

  /** True while the account is being changed. */
  get busy(): boolean {
    return this.isChanging;
  }

  assertOpen(): void {
    if (this.isChanging) throw new Error('账号正在切换，请稍后操作案件。');
  }

  enterMutation(): () => void {
    this.assertOpen();
    this.running++;
    return once(() => {
      this.running--;
      if (this.running === 0) for (const wake of [...this.waiters]) wake();
    });
  }

  /** The readiness is checked before and after the wait, which may take a while. */
  async acquire(checkReady: () => void | Promise<void>, timeoutMs = 5000): Promise<() => void> {
    if (this.isChanging) throw new Error('账号正在切换，请稍后重试。');
    this.isChanging = true;
    const release = once(() => void (this.isChanging = false));
    try {
      await checkReady();
      await this.waitUntilIdle(timeoutMs);
      await checkReady();
      return release;
    } catch (error) {
      release();
      throw error;
    }
  }

  async waitUntilIdle(timeoutMs: number): Promise<void> {
    if (this.running === 0) return;
    await new Promise<void>((resolve, reject) => {
      const end = (settle: () => void) => {
        this.waiters.delete(wake);
        clearTimeout(timer);
        settle();
      };
      const wake = () => end(resolve);
      const timer = setTimeout(
        () => end(() => reject(new Error('等待案件写入完成超时，账号未切换；请稍后重试。'))),
        timeoutMs,
      );
      this.waiters.add(wake);
    });
  }
}

function once(action: () => void): () => void {
  let isDone = false;
  return () => {
    if (isDone) return;
    isDone = true;
    action();
  };
}

/** Runs the operations of one key one after another, in the order of the calls; those of different keys side by side. */
export class SerialQueues {
  /** The end of the last operation of each key that has any; never fails. */
  private readonly ends = new Map<string, Promise<void>>();

  /** How many keys have operations that wait or run. */
  get size(): number {
    return this.ends.size;
  }

  /** A failure is the caller's alone: the next operation runs all the same. */
  run<Result>(key: string, operation: () => Promise<Result>): Promise<Result> {
    const result = (this.ends.get(key) ?? Promise.resolve()).then(operation);
    const forget = () => {
      if (this.ends.get(key) === end) this.ends.delete(key);
    };
    const end: Promise<void> = result.then(forget, forget);
    this.ends.set(key, end);
    return result;
  }

  /** Waits for the operations that are queued now, of one key or of all, whatever becomes of them. */
  async settled(key?: string): Promise<void> {
    await (key === undefined ? Promise.all(this.ends.values()) : this.ends.get(key));
  }
}

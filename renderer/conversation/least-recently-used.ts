/** Keeps what was used last, up to a total weight. */
export class LeastRecentlyUsed<Value> {
  private readonly entries = new Map<string, Value>();
  private readonly limit: number;
  private readonly weigh: (key: string) => number;
  private weight = 0;

  constructor(limit: number, weigh: (key: string) => number = () => 1) {
    this.limit = limit;
    this.weigh = weigh;
  }

  get(key: string): Value | undefined {
    const value = this.entries.get(key);
    if (value !== undefined) {
      // A map keeps the order in which its keys were added.
      this.entries.delete(key);
      this.entries.set(key, value);
    }
    return value;
  }

  set(key: string, value: Value): void {
    this.delete(key);
    this.entries.set(key, value);
    this.weight += this.weigh(key);
    for (const oldest of this.entries.keys()) {
      if (this.weight <= this.limit || oldest === key) break;
      this.delete(oldest);
    }
  }

  delete(key: string): void {
    if (this.entries.delete(key)) this.weight -= this.weigh(key);
  }
}

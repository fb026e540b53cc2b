/** What both ends hold, so that only its changes need to travel: the state, a conversation, and each case by its id. */
export type HeldKind = 'state' | 'transcript' | `case ${string}`;

/** Records of old cases take tens of megabytes. */
const mostCases = 5;

/**
 * The values that one end holds. The channel keeps the order, so the same case is forgotten at both ends at the same
 * moment.
 */
export class HeldValues {
  /** Both ends begin with an empty list of runtimes: entry by entry, what all projects have in common travels once. */
  private readonly values = new Map<HeldKind, unknown>([['state', { runtimeByWorkspace: {} }]]);

  get(kind: HeldKind): unknown {
    return this.values.get(kind);
  }

  /** The next value of this kind travels whole. */
  forget(kind: HeldKind): void {
    this.values.delete(kind);
  }

  set(kind: HeldKind, value: unknown): void {
    this.values.delete(kind);
    this.values.set(kind, value);
    const cases = [...this.values.keys()].filter((other) => other.startsWith('case '));
    if (cases.length > mostCases) this.values.delete(cases[0]!);
  }
}

export function now(): string {
  return new Date().toISOString();
}

/** A clock may have been set back since the other time was written down. */
export function laterOf(one: string, other: string): string {
  return one > other ? one : other;
}

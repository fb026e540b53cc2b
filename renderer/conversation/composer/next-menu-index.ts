/** The entry after or before the current one in a list that goes round. */
export function nextMenuIndex(current: number, step: number, count: number): number {
  return count === 0 ? 0 : (current + step + count) % count;
}

import { useSyncExternalStore } from 'react';

/** An earlier state of a case that its graph shows now. The agent only reads meanwhile, so the composer says it too. */
interface ShownPast {
  readonly caseId: string;
  /** Shows the present again. */
  readonly leave: () => unknown;
}

let shown: ShownPast | undefined;
const listeners = new Set<() => void>();

function set(next: ShownPast | undefined): void {
  shown = next;
  for (const listener of listeners) listener();
}

/** Answers what ends it. */
export function showPast(past: ShownPast): () => void {
  set(past);
  return () => {
    if (shown === past) set(undefined);
  };
}

export function useShownPast(caseId: string): ShownPast | undefined {
  const past = useSyncExternalStore(
    (listener) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    () => shown,
  );
  return past?.caseId === caseId ? past : undefined;
}

import type { SelectedTranscript } from '../../common/transcript.ts';

/** The page's copy of the timeline it shows. */
export interface HeldTranscript {
  get: () => SelectedTranscript | undefined;
  /** Another object whenever rows have come or gone, and the same one while only their text grows. */
  getRows: () => object;
  set: (next: SelectedTranscript | undefined) => void;
  subscribe: (listener: () => void) => () => void;
}

export function holdTranscript(): HeldTranscript {
  let shown: SelectedTranscript | undefined;
  let rows = {};
  let frame: number | undefined;
  const listeners = new Set<() => void>();
  const tell = () => {
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
    for (const listener of listeners) listener();
  };
  return {
    get: () => shown,
    getRows: () => rows,
    set: (next) => {
      const hasOnlyGrown = shown && next && hasSameRows(shown, next);
      shown = next;
      // Words may come faster than the screen can show them, and nobody sees those of a hidden window.
      if (hasOnlyGrown) {
        frame ??= requestAnimationFrame(tell);
        return;
      }
      rows = {};
      tell();
    },
    subscribe: (listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

function hasSameRows(one: SelectedTranscript, other: SelectedTranscript): boolean {
  return (
    one.workspaceId === other.workspaceId &&
    one.sessionId === other.sessionId &&
    one.schemaInfo?.writtenByNewerRuntime === other.schemaInfo?.writtenByNewerRuntime &&
    one.transcript.length === other.transcript.length &&
    one.transcript.every((row, index) => {
      const now = other.transcript[index]!;
      return row === now || (row.id === now.id && row.kind === now.kind);
    })
  );
}

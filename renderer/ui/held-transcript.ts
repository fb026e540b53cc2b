import type { SelectedTranscript } from '../../common/transcript.ts';

/** The page's copy of the timeline it shows. */
export interface HeldTranscript {
  get: () => SelectedTranscript | undefined;
  /** Another object whenever rows have come or gone, and the same one while only their text grows. */
  getRows: () => object;
  set: (next: SelectedTranscript | undefined) => void;
  subscribe: (listener: () => void) => () => void;
}

/** Words come faster than anybody reads. Drawn fifteen times a second they still flow. */
const DRAWN_EVERY_MS = 66;

export function holdTranscript(): HeldTranscript {
  let shown: SelectedTranscript | undefined;
  let rows = {};
  let lastDrawn = -Infinity;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const listeners = new Set<() => void>();
  const tell = () => {
    clearTimeout(timer);
    timer = undefined;
    lastDrawn = performance.now();
    for (const listener of listeners) listener();
  };
  return {
    get: () => shown,
    getRows: () => rows,
    set: (next) => {
      const hasOnlyGrown = shown && next && hasSameRows(shown, next);
      shown = next;
      if (hasOnlyGrown) {
        timer ??= setTimeout(tell, lastDrawn + DRAWN_EVERY_MS - performance.now());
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

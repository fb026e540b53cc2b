import type { TranscriptItem } from '../../common/transcript.ts';
import { hasOrchestrationChildSession, hasOrchestrationParentSession } from './child-threads/child-records.ts';
import type { SessionMemory } from './session-memory.ts';
import type { DesktopAppStore } from './store.ts';

/** In characters: some days of work. A thread is read again in a few milliseconds, one of a thousand answers in 120. */
const MOST_KEPT = 2_000_000;
/** What an open thread costs beside its words: its agent, with instructions and tools. */
const OPEN_THREAD = 25_000;
/** More threads than anybody has windows for: every window's thread is told to it again with each new state. */
const ALWAYS_KEPT = 12;

/**
 * Forgets the threads that were shown longest ago when all together are too long; they are read again when somebody
 * opens them. A run goes on writing to its own, and threads that work together read each other's.
 */
export function forgetOldTranscripts(store: DesktopAppStore, mostKept: number = MOST_KEPT): void {
  const loaded = store.state.workspaces
    .flatMap(({ id: workspaceId, sessions }) => sessions.map(({ id }) => ({ workspaceId, sessionId: id })))
    .flatMap((session) => {
      const memory = store.sessions.find(session);
      return memory?.isTranscriptLoaded ? [{ session, memory }] : [];
    })
    .toSorted((one, other) => other.memory.shownAt - one.memory.shownAt);
  let kept = 0;
  for (const [index, { session, memory }] of loaded.entries()) {
    kept += OPEN_THREAD + lengthOf(memory.transcript);
    if (index < ALWAYS_KEPT || kept <= mostKept || isNeeded(memory) || store.isSelectedSession(session)) continue;
    const { orchestrationChildren: children } = store.state;
    if (hasOrchestrationChildSession(children, session) || hasOrchestrationParentSession(children, session)) continue;
    // The driver holds the whole conversation too, for as long as somebody follows it.
    const closing = store.driver.restSession(session);
    // It has just begun to work, and its events are needed.
    if (!closing) continue;
    memory.endLive();
    memory.transcript = [];
    memory.isTranscriptLoaded = false;
    closing.catch((error: unknown) => {
      console.error('[app-store] a thread that nobody looks at could not be closed', error);
    });
  }
}

const isNeeded = ({ run, transcriptLoad, live }: SessionMemory) =>
  run.since !== undefined || transcriptLoad !== undefined || !live.isAtRest();

function lengthOf(transcript: readonly TranscriptItem[]): number {
  return transcript.reduce((sum, item) => sum + (item.kind === 'message' ? item.text.length : 1000), 0);
}

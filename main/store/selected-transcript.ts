/*
 * Hands out the transcript of the session that the store or a single window shows, loading it
 * first where needed. Both getters wait for the store to initialise, find their session and end in
 * `loadedTranscript`, which also notes when a session was last shown. A new subscriber gets its
 * first transcript by the same path.
 */
import type { SessionRef } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import type { DesktopAppStore, SelectedTranscriptListener, Unsubscribe } from './store.ts';
import { selectedSessionRefForView, type WindowView } from './state-for-view.ts';
import { deliverFirst } from './listeners.ts';
import { buildSelectedTranscriptRecord } from './publishing.ts';
import { ensureTranscriptLoaded } from './session-loading.ts';
import { forgetOldTranscripts } from './forget-transcripts.ts';

const AWAY_MS = 60_000;

export function subscribeToSelectedTranscript(
  store: DesktopAppStore,
  listener: SelectedTranscriptListener,
): Unsubscribe {
  store.selectedTranscriptListeners.add(listener);
  deliverFirst('transcript', async () => {
    const transcript = await getSelectedTranscript(store);
    // The listener may have unsubscribed while the transcript was loading.
    if (store.selectedTranscriptListeners.has(listener)) listener(transcript);
  });
  return () => store.selectedTranscriptListeners.delete(listener);
}

export async function getSelectedTranscript(store: DesktopAppStore): Promise<SelectedTranscript | null> {
  await store.initialize();
  return loadedTranscript(store, store.selectedSessionRef());
}

/** The transcript of the session that a window shows. */
export async function getSelectedTranscriptForView(
  store: DesktopAppStore,
  view: WindowView,
): Promise<SelectedTranscript | null> {
  await store.initialize();
  return loadedTranscript(store, selectedSessionRefForView(store, view));
}

async function loadedTranscript(
  store: DesktopAppStore,
  session: SessionRef | undefined,
): Promise<SelectedTranscript | null> {
  if (!session) return null;
  const memory = store.sessions.of(session);
  await ensureTranscriptLoaded(store, session);
  // Every new state asks for what its window shows: only another thread can be one too many.
  const wasAway = performance.now() - memory.shownAt > AWAY_MS;
  // Renewed only after the gap was measured. Last shown at 10,000 ms and now 75,000, the gap of
  // 65,000 exceeds `AWAY_MS` and old transcripts are forgotten; at 40,000 they aren't.
  memory.shownAt = performance.now();
  if (wasAway) forgetOldTranscripts(store);
  return buildSelectedTranscriptRecord(store, session);
}

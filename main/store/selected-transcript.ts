import type { SessionRef } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import type { DesktopAppStore, SelectedTranscriptListener, Unsubscribe } from './store.ts';
import { selectedSessionRefForView, type WindowView } from './state-for-view.ts';
import { deliverFirst } from './listeners.ts';
import { buildSelectedTranscriptRecord } from './publishing.ts';
import { ensureTranscriptLoaded } from './session-loading.ts';

export function subscribeToSelectedTranscript(
  store: DesktopAppStore,
  listener: SelectedTranscriptListener,
): Unsubscribe {
  store.selectedTranscriptListeners.add(listener);
  deliverFirst('transcript', async () => {
    const transcript = await getSelectedTranscript(store);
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
  await ensureTranscriptLoaded(store, session);
  return buildSelectedTranscriptRecord(store, session);
}

import { useEffect, useState, type Dispatch, type SetStateAction } from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';

export type SetSnapshot = Dispatch<SetStateAction<DesktopAppState | undefined>>;

/**
 * The page's copy of the application state and of the timeline it shows, both kept up to date by what the main process
 * pushes. For the page root alone; everything below gets what it needs from there.
 */
export function useDesktopAppState(): [DesktopAppState | undefined, SetSnapshot, SelectedTranscript | undefined] {
  const [snapshot, setSnapshot] = useState<DesktopAppState>();
  const [transcript, setTranscript] = useState<SelectedTranscript>();

  useEffect(() => {
    const api = window.corvelaneApp;
    if (!api) return;
    let mounted = true;
    let transcriptWasPushed = false;
    const stopState = api.onStateChanged((state) => applySnapshotIfNewer(setSnapshot, state));
    const stopTranscript = api.onSelectedTranscriptChanged((pushed) => {
      transcriptWasPushed = true;
      setTranscript(pushed ?? undefined);
    });
    Promise.all([api.getState(), api.getSelectedTranscript()]).then(
      ([state, fetched]) => {
        if (!mounted) return;
        applySnapshotIfNewer(setSnapshot, state);
        // A push tells what is selected now; the answer may be older.
        if (!transcriptWasPushed) setTranscript(fetched ?? undefined);
      },
      (error: unknown) => console.error('corvelane: the first state could not be fetched; waiting for a push', error),
    );
    return () => {
      mounted = false;
      stopState();
      stopTranscript();
    };
  }, []);

  return [snapshot, setSnapshot, transcript];
}

/** Answers and pushes may overtake each other: an older state never replaces a newer one. */
export function applySnapshotIfNewer(setSnapshot: SetSnapshot, incoming: DesktopAppState): void {
  setSnapshot((held) => (held && held.revision > incoming.revision ? held : incoming));
}

/**
 * Runs a request that changes the state and takes its answer into the page. Resolves to the action's own state, whose
 * `lastError` tells whether it failed, also when a newer state is held.
 */
export async function updateSnapshot(
  api: CorvelaneApp,
  setSnapshot: SetSnapshot,
  action: (api: CorvelaneApp) => Promise<DesktopAppState>,
): Promise<DesktopAppState> {
  const state = await action(api);
  applySnapshotIfNewer(setSnapshot, state);
  return state;
}

/** What a store refuses comes back in the state; only a broken connection ends here. */
export function reportRequest(error: unknown): void {
  console.error('corvelane: a request could not be carried out', error);
}

import {
  createContext,
  useContext,
  useEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type Dispatch,
  type ReactNode,
  type SetStateAction,
} from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { LegalApp } from '../../common/requests/case.ts';
import type { DesktopAppState } from '../../common/state.ts';
import type { SelectedTranscript } from '../../common/transcript.ts';
import { HalfWrittenWords } from './half-written.ts';
import { holdTranscript, type HeldTranscript } from './held-transcript.ts';

export type SetSnapshot = Dispatch<SetStateAction<DesktopAppState | undefined>>;

/** The page's copy of the application state, which any component may read a part of. */
export interface HeldState {
  get: () => DesktopAppState | undefined;
  set: SetSnapshot;
  /** Shows this, whatever else is told meanwhile, until the function that it returns is called. */
  expect: (expected: Partial<DesktopAppState>) => () => void;
  subscribe: (listener: () => void) => () => void;
  transcript: HeldTranscript;
}

interface PageState {
  held: HeldState;
  requests: Requests;
  words: HalfWrittenWords;
}

/** The two ways to ask the main process for something. */
export interface Requests {
  app: CorvelaneApp;
  legal: LegalApp;
  /**
   * Runs a request that changes the state, and shows its answer without waiting for the push. Resolves to the action's
   * own state, whose `lastError` tells whether it failed, also when a newer state is held. What is `expected` of it is
   * shown at once.
   */
  change: (
    action: (app: CorvelaneApp) => Promise<DesktopAppState>,
    expected?: Partial<DesktopAppState>,
  ) => Promise<DesktopAppState>;
}

const PageStateContext = createContext<PageState | undefined>(undefined);

interface AppStateProviderProps {
  held: HeldState;
  app: CorvelaneApp;
  legal: LegalApp;
  children: ReactNode;
}

/** Stands around everything that is drawn once there is a state. */
export function AppStateProvider({ held, app, legal, children }: AppStateProviderProps) {
  const words = useMemo(() => new HalfWrittenWords(app), [app]);
  useEffect(() => words.follow(), [words]);
  useEffect(() => {
    const flush = () => void words.flush().catch(reportRequest);
    window.addEventListener('pagehide', flush);
    return () => window.removeEventListener('pagehide', flush);
  }, [words]);
  const value = useMemo<PageState>(
    () => ({
      held,
      words,
      requests: {
        app,
        legal,
        change: async (action, expected) => {
          const isAnswered = expected && held.expect(expected);
          try {
            return await updateSnapshot(app, held.set, action);
          } finally {
            isAnswered?.();
          }
        },
      },
    }),
    [held, words, app, legal],
  );
  return <PageStateContext value={value}>{children}</PageStateContext>;
}

/**
 * A part of the application state. The component is drawn again only when that part is another one, so `select` picks
 * what the state holds and builds nothing: `useAppState((state) => state.language)`.
 */
export function useAppState<Part>(select: (state: DesktopAppState) => Part): Part {
  const { held } = usePageState();
  return useSyncExternalStore(held.subscribe, () => {
    const state = held.get();
    if (!state) throw new Error('There is no application state yet.');
    return select(state);
  });
}

/** The timeline of the shown thread. The component is drawn again at every word that comes. */
export function useShownTranscript(): SelectedTranscript | undefined {
  const { transcript } = usePageState().held;
  return useSyncExternalStore(transcript.subscribe, transcript.get);
}

/** The same for who draws no words of it: drawn again when rows come or go. */
export function useTranscriptRows(): SelectedTranscript | undefined {
  const { transcript } = usePageState().held;
  useSyncExternalStore(transcript.subscribe, transcript.getRows);
  return transcript.get();
}

/** For `useHalfWritten`, and for whoever has to know that everything is saved. */
export function useHalfWrittenWords(): HalfWrittenWords {
  return usePageState().words;
}

export function useRequests(): Requests {
  return usePageState().requests;
}

function usePageState(): PageState {
  const value = useContext(PageStateContext);
  if (!value) throw new Error('This component has to stand inside an AppStateProvider.');
  return value;
}

/**
 * The page's copy of the application state and of the timeline it shows, both kept up to date by what the main process
 * pushes. For the page root alone, which is drawn again when rows of the timeline come or go, and not for their words.
 */
export function useDesktopAppState(): [DesktopAppState | undefined, HeldState, SelectedTranscript | undefined] {
  const [held] = useState(holdState);
  const snapshot = useSyncExternalStore(held.subscribe, held.get);
  useSyncExternalStore(held.transcript.subscribe, held.transcript.getRows);

  useEffect(() => {
    const api = window.corvelaneApp;
    if (!api) return;
    let mounted = true;
    let transcriptWasPushed = false;
    const stopState = api.onStateChanged((state) => applySnapshotIfNewer(held.set, state));
    const stopTranscript = api.onSelectedTranscriptChanged((pushed) => {
      transcriptWasPushed = true;
      held.transcript.set(pushed ?? undefined);
    });
    api
      .getState()
      .then((state) => mounted && applySnapshotIfNewer(held.set, state))
      .catch((error: unknown) => {
        console.error('corvelane: the first state could not be fetched; waiting for a push', error);
      });
    // On its own: a thread that can't be read must not keep the window from everything else.
    api
      .getSelectedTranscript()
      .then((fetched) => {
        // A push tells what is selected now; the answer may be older.
        if (mounted && !transcriptWasPushed) held.transcript.set(fetched ?? undefined);
      })
      .catch((error: unknown) => console.error('corvelane: the shown thread could not be read', error));
    return () => {
      mounted = false;
      stopState();
      stopTranscript();
    };
  }, [held]);

  return [snapshot, held, held.transcript.get()];
}

function holdState(): HeldState {
  let newest: DesktopAppState | undefined;
  let shown: DesktopAppState | undefined;
  const expectations = new Set<Partial<DesktopAppState>>();
  const listeners = new Set<() => void>();
  const show = () => {
    const next = newest && expectations.size > 0 ? Object.assign({}, newest, ...expectations) : newest;
    if (next && shown && looksTheSame(next, shown)) return;
    shown = next;
    for (const listener of listeners) listener();
  };
  return {
    get: () => shown,
    set: (next) => {
      newest = typeof next === 'function' ? next(newest) : next;
      show();
    },
    expect: (expected) => {
      // Another object each time: the same may be expected twice.
      const one = { ...expected };
      expectations.add(one);
      show();
      return () => {
        expectations.delete(one);
        show();
      };
    },
    subscribe: (listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    transcript: holdTranscript(),
  };
}

/** Every word of an answer raises the revision, and changes nothing else here: the page needn't be drawn for that. */
function looksTheSame(one: DesktopAppState, other: DesktopAppState): boolean {
  const names = Object.keys({ ...one, ...other }) as (keyof DesktopAppState)[];
  return names.every((name) => name === 'revision' || one[name] === other[name]);
}

/** Answers and pushes may overtake each other: an older state never replaces a newer one. */
function applySnapshotIfNewer(setSnapshot: SetSnapshot, incoming: DesktopAppState): void {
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

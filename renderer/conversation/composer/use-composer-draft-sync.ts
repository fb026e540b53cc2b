import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore, type RefObject } from 'react';
import { useAppState, useRequests } from '../../ui/app-state.tsx';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { ThreadDraft } from './thread-draft.ts';

export interface ComposerDraftSync {
  /** With the case contexts that travel behind the text. */
  composerDraft: string;
  setComposerDraft: (next: string | ((draft: string) => string)) => void;
  /** The draft as it is now, also before the page has been drawn again. */
  composerDraftRef: Readonly<RefObject<string>>;
  readDraftIn: ThreadDraft['readIn'];
  /** Sends what is not yet written, ahead of any request made afterwards. */
  flushComposerDraft: () => void;
  sendComposerDraft: ThreadDraft['send'];
}

interface ComposerDraftSyncOptions {
  /** The shown thread's; empty without one. */
  sessionKey: string;
  /** Runs after every flush that the main process asks for. */
  afterRequestedFlush: () => void | Promise<void>;
}

/** Keeps the draft of the shown thread in the page and writes it behind the typing. */
export function useComposerDraftSync(options: ComposerDraftSyncOptions): ComposerDraftSync {
  const { sessionKey } = options;
  const { app } = useRequests();
  const state = useAppState((held) => held);
  const [draft] = useState(() => new ThreadDraft(app));
  const composerDraft = useSyncExternalStore(draft.subscribe, draft.read);
  const afterRequestedFlush = useStableCallback(options.afterRequestedFlush);

  // Before the page is seen: the composer of a newly shown thread never holds the words of the last one.
  useLayoutEffect(() => draft.show(sessionKey, state), [draft, sessionKey, state]);
  useEffect(() => app.onStateChanged(draft.hear), [app, draft]);
  useEffect(
    () =>
      app.onComposerDraftFlushRequested(async () => {
        await draft.flushAndWait();
        await afterRequestedFlush();
      }),
    [app, draft, afterRequestedFlush],
  );
  useEffect(() => draft.flush, [draft]);

  return useMemo(
    () => ({
      composerDraft,
      setComposerDraft: draft.edit,
      composerDraftRef: draft.latest,
      readDraftIn: draft.readIn,
      flushComposerDraft: draft.flush,
      sendComposerDraft: draft.send,
    }),
    [composerDraft, draft],
  );
}

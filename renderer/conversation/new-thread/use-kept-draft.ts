import { useEffect, useRef } from 'react';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { reportRequest } from '../../ui/app-state.tsx';
import { loadGraphRestartDrafts } from './graph-restart-drafts.ts';
import { claimDraftPlace, keepDraft, picturesInKeptDrafts, picturesOf, readKeptDraft } from './kept-draft.ts';
import type { NewThreadDraft } from './use-new-thread-controller.ts';

const WRITE_AFTER_MS = 350;

/** When the start is over, and whoever opened the program has begun to work. */
const TIDY_AFTER_MS = 60_000;

interface KeptDraftOptions {
  draft: NewThreadDraft;
  readDraft: () => NewThreadDraft;
  changeDraft: (changes: Partial<NewThreadDraft>) => void;
}

/** Keeps what is written for a new thread until it is sent, also over the end of the program. */
export function useKeptDraft({ draft, readDraft, changeDraft }: KeptDraftOptions) {
  const place = useRef<string>(undefined);

  const write = useStableCallback(() => {
    if (place.current !== undefined) keepDraft(place.current, readDraft());
  });
  useEffect(() => {
    const timer = setTimeout(write, WRITE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [write, draft]);
  useEffect(() => {
    window.addEventListener('pagehide', write);
    return () => window.removeEventListener('pagehide', write);
  }, [write]);

  useEffect(() => {
    const timer = setTimeout(() => {
      tidyPictures().catch(reportRequest);
    }, TIDY_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  return {
    writeKeptDraft: write,
    /** Goes on with what an earlier window has left, unless something is being written already. */
    takeUpKeptDraft: useStableCallback(async (isWanted: boolean) => {
      const key = await claimDraftPlace();
      const kept = readKeptDraft(key);
      place.current = key;
      const { prompt, attachments } = readDraft();
      if (isWanted && kept && !prompt && attachments.length === 0) changeDraft(kept);
      else write();
    }),
  };
}

/** Only pages know what is written for new threads, and so which pictures must stay for it. */
async function tidyPictures(): Promise<void> {
  const beforeRestart = await loadGraphRestartDrafts();
  const named = beforeRestart.flatMap(({ attachments }) => picturesOf(attachments));
  await window.corvelaneApp?.tidyPictures([...named, ...picturesInKeptDrafts()]);
}

import { type RefObject, useEffect, useState } from 'react';
import type { FilePreview, FileRef } from '../../../common/case.ts';
import { openingOfVersion } from '../../../common/openings.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { openNoted, useEndOfOpening } from './held-back.tsx';

interface Loaded {
  of: string;
  /** Nothing when it is held back. */
  preview?: FilePreview | undefined;
  error?: string;
}

/** The preview draws nothing yet while its code is fetched, so that begins with the file's own request. */
export const loadPreviewCode = () => import('./case-file-preview.tsx');

/** A whole version, fetched once: it never changes. After a failure it is asked for again when the window is used again. */
export function useFilePreview(
  owner: string,
  { fileId, versionId }: FileRef,
  isWanted: boolean,
  reader: RefObject<HTMLElement | null>,
) {
  const { app, legal } = useRequests();
  const of = openingOfVersion(owner, fileId, versionId);
  const [loaded, setLoaded] = useState<Loaded>();
  const [attempt, setAttempt] = useState(0);
  /** Which one was held back and is wanted all the same. */
  const [wanted, setWanted] = useState<string>();
  const current = loaded?.of === of ? loaded : undefined;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    loadPreviewCode().catch(() => undefined);
    const opening = { opening: of, anyway: wanted === of };
    openNoted(app, opening, () => legal.previewFile(owner, { fileId, versionId })).then(
      (preview) => isCurrent && setLoaded({ of, preview }),
      (failure: unknown) => isCurrent && setLoaded({ of, error: failureMessage(failure) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [app, legal, owner, fileId, versionId, of, isWanted, attempt, wanted]);
  useEndOfOpening(of, reader, current?.preview ?? current?.error);

  const hasFailed = current?.error !== undefined;
  const retry = () => {
    setLoaded(undefined);
    setAttempt((before) => before + 1);
  };
  useEffect(() => {
    if (!hasFailed) return;
    const again = () => setAttempt((before) => before + 1);
    window.addEventListener('focus', again);
    return () => window.removeEventListener('focus', again);
  }, [hasFailed]);

  const isHeld = current !== undefined && !current.preview && !hasFailed;
  return { preview: current?.preview, error: current?.error, retry, isHeld, openAnyway: () => setWanted(of) };
}

import { useEffect, useState } from 'react';
import type { FilePreview, FileRef } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';

interface Loaded {
  of: string;
  preview?: FilePreview;
  error?: string;
}

/** The preview draws nothing yet while its code is fetched, so that begins with the file's own request. */
export const loadPreviewCode = () => import('./case-file-preview.tsx');

/** A whole version, fetched once: it never changes. After a failure it is asked for again when the window is used again. */
export function useFilePreview(owner: string, { fileId, versionId }: FileRef, isWanted: boolean) {
  const { legal } = useRequests();
  const of = JSON.stringify([owner, fileId, versionId]);
  const [loaded, setLoaded] = useState<Loaded>();
  const [attempt, setAttempt] = useState(0);
  const current = loaded?.of === of ? loaded : undefined;

  useEffect(() => {
    if (!isWanted) return;
    let isCurrent = true;
    loadPreviewCode().catch(() => undefined);
    legal.previewFile(owner, { fileId, versionId }).then(
      (preview) => isCurrent && setLoaded({ of, preview }),
      (failure: unknown) => isCurrent && setLoaded({ of, error: failureMessage(failure) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [legal, owner, fileId, versionId, of, isWanted, attempt]);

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

  return { preview: current?.preview, error: current?.error, retry };
}

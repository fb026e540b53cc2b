import { type RefObject, useCallback, useEffect } from 'react';
import type { CorvelaneApp } from '../../../common/desktop-requests.ts';
import { reportRequest, useRequests } from '../../ui/app-state.tsx';
import { useLabels } from '../../ui/i18n.tsx';
import { whenSeen } from '../../ui/when-seen.ts';

/** Fetches a paper, unless it was being opened as the program or a window stopped. Then nothing comes. */
export async function openNoted<Paper>(
  app: CorvelaneApp,
  { opening, anyway }: { opening: string; anyway: boolean },
  fetchIt: () => Promise<Paper>,
): Promise<Paper | undefined> {
  return (await app.beginOpening(opening, anyway)) ? fetchIt() : undefined;
}

/** Takes the note back with the first frames that show what was `fetched`, or when nobody wants it any more. */
export function useEndOfOpening(opening: string, reader: RefObject<HTMLElement | null>, fetched: unknown): void {
  const { app } = useRequests();
  const end = useCallback(() => void app.endOpening(opening).catch(reportRequest), [app, opening]);
  useEffect(
    () => (fetched === undefined ? undefined : whenSeen(end, () => isDrawn(reader.current))),
    [end, reader, fetched],
  );
  useEffect(() => end, [end]);
}

/** Each kind of paper is drawn in its own time, and says until then that it is being loaded. */
function isDrawn(reader: HTMLElement | null): boolean {
  if (!reader || reader.querySelector('.empty:not([role=alert])')) return false;
  const frame = reader.querySelector('iframe');
  if (frame?.contentDocument)
    return frame.contentDocument.URL !== 'about:blank' && frame.contentDocument.readyState === 'complete';
  // What lies in a hidden tab is drawn when it is shown.
  return reader.clientHeight === 0 || reader.querySelector('canvas, img, pre, iframe, [role=alert]') !== null;
}

export function HeldBack({ onOpen }: { onOpen: () => void }) {
  const { l } = useLabels();
  return (
    <div className="empty is-centred" role="alert">
      <p>
        {l(
          '打开此文件时 Corvelane 意外停止，因此没有再次打开。',
          'Corvelane stopped while this file was being opened, so it was not opened again.',
        )}
      </p>
      <button type="button" className="button" onClick={onOpen}>
        {l('仍然打开', 'Open it all the same')}
      </button>
    </div>
  );
}

import { useEffect, type RefObject } from 'react';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/**
 * What floats over a pane gives way as soon as somebody presses the pane itself, or drops something there. The page sees
 * no press in the frame of a document, only the focus that goes there.
 */
export function useUncoveredPane(
  pane: RefObject<HTMLElement | null>,
  cover: RefObject<HTMLElement | null>,
  isCovered: boolean,
  uncover: () => void,
): void {
  const uncoverNow = useStableCallback(uncover);
  useEffect(() => {
    if (!isCovered) return undefined;
    const events = new AbortController();
    // Before anybody on the way can stop the event.
    const options = { signal: events.signal, capture: true };
    const giveWay = (target: EventTarget | null) => {
      const isBeneath = target instanceof Node && pane.current?.contains(target) && !cover.current?.contains(target);
      if (isBeneath) uncoverNow();
    };
    for (const name of ['pointerdown', 'drop'] as const)
      window.addEventListener(name, ({ target }) => giveWay(target), options);
    window.addEventListener(
      'blur',
      () => {
        if (document.activeElement instanceof HTMLIFrameElement) giveWay(document.activeElement);
      },
      options,
    );
    return () => events.abort();
  }, [pane, cover, isCovered, uncoverNow]);
}

import { useEffect, type RefObject } from 'react';
import { useStableCallback } from './use-stable-callback.ts';

/** Calls back when the pointer is pressed outside all the elements, Tab leaves them, or Escape is pressed anywhere. */
export function useDismiss(elements: readonly RefObject<HTMLElement | null>[], onDismiss: () => void): void {
  const isOutside = useStableCallback(
    (target: EventTarget | null) => !elements.some(({ current }) => current?.contains(target as Node | null)),
  );
  const dismiss = useStableCallback(onDismiss);

  useEffect(() => {
    const events = new AbortController();
    const options = { signal: events.signal };
    // Not mousedown, which never comes where a press starts a drag.
    window.addEventListener('pointerdown', ({ target }) => isOutside(target) && dismiss(), options);
    window.addEventListener('keydown', ({ key }) => key === 'Escape' && dismiss(), options);
    // The key comes up where the focus has arrived.
    window.addEventListener('keyup', ({ key, target }) => key === 'Tab' && isOutside(target) && dismiss(), options);
    return () => events.abort();
  }, [dismiss, isOutside]);
}

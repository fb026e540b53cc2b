import { useEffect, type RefObject } from 'react';
import { getFocusableElements, returnFocus } from './dialog-focus.tsx';
import { useStableCallback } from './use-stable-callback.ts';

/**
 * A drawer lies over the page, so the keyboard goes into it, and leaves it with Escape or Tab: what has the focus is never
 * covered. A menu or dialog that was opened in it closes first.
 */
export function useDrawer(drawer: RefObject<HTMLElement | null>, isOpen: boolean, close: () => void): void {
  const closeNow = useStableCallback(close);
  useEffect(() => {
    const area = drawer.current;
    if (!isOpen || !area) return undefined;
    const opener = document.activeElement;
    if (opener?.matches(':focus-visible')) getFocusableElements(area)[0]?.focus();
    const events = new AbortController();
    const options = { signal: events.signal };
    const isOver = (target: EventTarget | null) =>
      target instanceof Element && target.closest('[role=menu], [aria-modal=true]') !== null;
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || isOver(event.target) || !area.checkVisibility()) return;
        const hasFocus = area.contains(document.activeElement);
        closeNow();
        if (hasFocus) returnFocus(opener);
      },
      options,
    );
    window.addEventListener(
      'keyup',
      ({ key, target }) => {
        if (key === 'Tab' && !area.contains(target as Node) && !isOver(target)) closeNow();
      },
      options,
    );
    return () => events.abort();
  }, [drawer, isOpen, closeNow]);
}

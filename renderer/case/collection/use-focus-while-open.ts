import { useLayoutEffect, type RefObject } from 'react';
import { returnFocus } from '../../ui/dialog-focus.tsx';

/**
 * For what opens at the press of a button elsewhere in a long list: the focus brings it into view, and goes back to the
 * button afterwards.
 */
export function useFocusWhileOpen(element: RefObject<HTMLElement | null>, isWanted = true): void {
  useLayoutEffect(() => {
    const opener = document.activeElement;
    const opened = element.current;
    if (!opened || !isWanted) return undefined;
    opened.focus();
    return () => {
      // A button that was disabled while its request ran has lost the focus to the page.
      const focused = document.activeElement;
      if (focused === document.body || opened.closest('form, section')?.contains(focused)) returnFocus(opener);
    };
    // As it was when it opened.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [element]);
}

import { useEffect } from 'react';

/**
 * While an input method composes, its keys choose, confirm and give up characters: Escape closes its list, and must not
 * close the form around the field as well. So none of them reaches the page. The first key of a composition is known only
 * by the code that stands for "the input method has taken it". A terminal follows the composition by these very keys.
 */
export function useNoKeysWhileComposing(): void {
  useEffect(() => {
    const withhold = (event: KeyboardEvent) => {
      const isTaken = event.isComposing || event.keyCode === 229;
      const isTerminal = event.target instanceof Element && event.target.closest('[data-corvelane-terminal]');
      if (isTaken && !isTerminal) event.stopImmediatePropagation();
    };
    window.addEventListener('keydown', withhold, true);
    return () => window.removeEventListener('keydown', withhold, true);
  }, []);
}

import { useLayoutEffect, type RefObject } from 'react';

/**
 * Makes a list one stop for the Tab key: the arrows, Home and End go from row to row, and Tab through the buttons of the
 * row that has the focus. Begins at the row that is marked as the current one.
 */
export function useOneTabStop(list: RefObject<HTMLElement | null>, rowSelector: string): void {
  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    let stop: HTMLElement | undefined;
    /** Of the row that has the focus: when it goes, as an archived one does, the next takes its place. */
    let focusedAt = -1;
    let frame = 0;

    const rows = () => [...element.querySelectorAll<HTMLElement>(rowSelector)].filter((row) => row.checkVisibility());
    const settle = () => {
      frame = 0;
      const all = rows();
      const next =
        focusedAt >= 0 && document.activeElement === document.body && !(stop && all.includes(stop))
          ? all.at(Math.min(focusedAt, all.length - 1))
          : undefined;
      if (next) {
        stop = next;
        mainButton(next)?.focus();
      } else if (!stop || !all.includes(stop) || !element.contains(document.activeElement)) {
        stop = all.find((row) => row.matches('[aria-current]') || row.querySelector('[aria-current]')) ?? all[0];
      }
      for (const row of all) setReachable(row, row === stop);
    };
    const moveTo = (row: HTMLElement) => {
      if (row === stop) return;
      if (stop) setReachable(stop, false);
      stop = row;
      setReachable(row, true);
    };
    const rowOf = (target: EventTarget | null) =>
      target instanceof Element ? (target.closest<HTMLElement>(rowSelector) ?? undefined) : undefined;

    const events = new AbortController();
    element.addEventListener(
      'focusin',
      ({ target }) => {
        const row = rowOf(target);
        if (row) moveTo(row);
        focusedAt = row ? rows().indexOf(row) : -1;
      },
      { signal: events.signal },
    );
    element.addEventListener(
      'focusout',
      ({ relatedTarget }) => {
        // Without another element the row itself may be going.
        if (relatedTarget) focusedAt = -1;
      },
      { signal: events.signal },
    );
    element.addEventListener(
      'keydown',
      (event) => {
        const row = rowOf(event.target);
        if (!row || event.defaultPrevented || (event.target as Element).closest('input, [role="menu"]')) return;
        const all = rows();
        const at = all.indexOf(row);
        const next = { ArrowDown: all[at + 1], ArrowUp: all[at - 1], Home: all[0], End: all.at(-1) }[event.key];
        if (!next) return;
        event.preventDefault();
        moveTo(next);
        mainButton(next)?.focus();
      },
      { signal: events.signal },
    );

    // Rows come and go with projects, answers and folding.
    const observer = new MutationObserver(() => (frame ||= requestAnimationFrame(settle)));
    observer.observe(element, {
      childList: true,
      subtree: true,
      attributes: true,
      attributeFilter: ['hidden', 'aria-current'],
    });
    settle();
    return () => {
      events.abort();
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [list, rowSelector]);
}

/** A row that begins with the button that folds it has its own one beside. */
function mainButton(row: HTMLElement): HTMLElement | undefined {
  const [first, second] = row.matches('button') ? [row] : row.querySelectorAll<HTMLElement>(':scope > button');
  return first?.hasAttribute('aria-expanded') && second ? second : first;
}

function setReachable(row: HTMLElement, isReachable: boolean): void {
  const tabIndex = isReachable ? 0 : -1;
  for (const button of row.matches('button') ? [row] : row.querySelectorAll('button'))
    if (button.tabIndex !== tabIndex) button.tabIndex = tabIndex;
}

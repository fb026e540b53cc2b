import { useLayoutEffect, type RefObject } from 'react';

/** What a row has that can be pressed. */
const controls = 'button, [type="checkbox"]';

/**
 * Makes a list one stop for the Tab key: the arrows, Home and End go from row to row, and Tab through the buttons of the
 * row that has the focus. Begins at the row that is marked as the current one.
 */
export function useOneTabStop(list: RefObject<HTMLElement | null>, rowSelector: string): void {
  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    let stop: HTMLElement | undefined;
    let current: HTMLElement | undefined;
    /** Of the row that has the focus: when it goes, as an archived one does, the next takes its place. */
    let focusedAt = -1;
    let frame = 0;

    const rows = () => [...element.querySelectorAll<HTMLElement>(rowSelector)].filter((row) => row.checkVisibility());
    const firstRow = () => [...element.querySelectorAll<HTMLElement>(rowSelector)].find((row) => row.checkVisibility());
    const rowOf = (target: EventTarget | null) =>
      target instanceof Element ? (target.closest<HTMLElement>(rowSelector) ?? undefined) : undefined;
    const isThere = (row: HTMLElement | undefined) => row?.isConnected && row.checkVisibility();
    const settle = () => {
      frame = 0;
      const isStopThere = isThere(stop);
      const before = current;
      current = rowOf(element.querySelector('[aria-current]'));
      const hasMoved = current !== before && !element.contains(document.activeElement);
      if (!isStopThere && focusedAt >= 0 && document.activeElement === document.body) {
        stop = rows().at(focusedAt) ?? rows().at(-1);
        if (stop) mainButton(stop)?.focus();
      } else if (!isStopThere || hasMoved) {
        stop = isThere(current) ? current : firstRow();
      }
      // Lists are long and settle often: only the buttons that are reachable are looked at.
      for (const button of element.querySelectorAll<HTMLElement>(`:is(${controls}):not([tabindex="-1"])`)) {
        const row = rowOf(button);
        if (row && row !== stop) button.tabIndex = -1;
      }
      if (stop) setReachable(stop, true);
    };
    const moveTo = (row: HTMLElement) => {
      if (row === stop) return;
      if (stop) setReachable(stop, false);
      stop = row;
      setReachable(row, true);
    };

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
        if (
          !row ||
          event.defaultPrevented ||
          (event.target as Element).closest('input:not([type="checkbox"]), [role="menu"]')
        )
          return;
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
  for (const button of row.matches('button') ? [row] : row.querySelectorAll<HTMLElement>(controls))
    if (button.tabIndex !== tabIndex) button.tabIndex = tabIndex;
}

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
    /** Of the row that had the focus: when it goes, as an archived one does, the next takes its place. */
    let focusedAt = -1;
    let frame = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let added: HTMLElement[] = [element];

    // Lists are long: whether a row is visible is asked of those alone that may be next.
    const rows = () => [...element.querySelectorAll<HTMLElement>(rowSelector)];
    const isVisible = (row: HTMLElement) => row.checkVisibility();
    const nearest = (all: HTMLElement[], at: number) =>
      all.slice(at).find(isVisible) ?? all.slice(0, at).findLast(isVisible);
    const rowOf = (target: EventTarget | null) =>
      target instanceof Element ? (target.closest<HTMLElement>(rowSelector) ?? undefined) : undefined;
    const nextFor = (key: string, all: HTMLElement[], at: number) => {
      if (key === 'ArrowDown') return all.slice(at + 1).find(isVisible);
      if (key === 'ArrowUp') return all.slice(0, at).findLast(isVisible);
      if (key === 'Home') return all.find(isVisible);
      return key === 'End' ? all.findLast(isVisible) : undefined;
    };
    const isThere = (row: HTMLElement | undefined) => row?.isConnected && isVisible(row);
    const leaveOnlyStop = () => {
      // Every other row was looked at when it came.
      for (const part of added) {
        for (const button of [part, ...part.querySelectorAll<HTMLElement>(controls)]) {
          const row = button.matches(controls) && rowOf(button);
          if (row && row !== stop) button.tabIndex = -1;
        }
      }
      added = [];
      if (stop) setReachable(stop, true);
    };
    const settle = () => {
      frame = 0;
      const isStopThere = isThere(stop);
      const before = current;
      current = rowOf(element.querySelector('[aria-current]'));
      const hasMoved = current !== before && !element.contains(document.activeElement);
      if (!isStopThere && focusedAt >= 0 && document.activeElement === document.body) {
        stop = nearest(rows(), focusedAt);
        focusedAt = -1; // a list that is hidden doesn't take the focus when it comes back
        if (stop) mainButton(stop)?.focus();
      } else if (!isStopThere || hasMoved) {
        const next = isThere(current) ? current : rows().find(isVisible);
        if (stop && stop !== next) setReachable(stop, false);
        stop = next;
      }
      leaveOnlyStop();
    };
    // Once the frame is painted it is known what is visible; asked earlier, the whole page would be laid out for it.
    const settleSoon = () => (frame ||= requestAnimationFrame(() => (timer = setTimeout(settle))));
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
        focusedAt = -1;
      },
      { signal: events.signal },
    );
    element.addEventListener(
      'focusout',
      ({ target, relatedTarget }) => {
        // Without another element the row itself may be going. This is told while it still has its place.
        const row = relatedTarget ? undefined : rowOf(target);
        focusedAt = row ? rows().indexOf(row) : -1;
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
        const next = nextFor(event.key, all, at);
        if (!next) return;
        event.preventDefault();
        moveTo(next);
        mainButton(next)?.focus();
      },
      { signal: events.signal },
    );

    // Rows come and go with projects, answers and folding.
    const observer = new MutationObserver((changes) => {
      for (const { addedNodes } of changes)
        for (const node of addedNodes) if (node instanceof HTMLElement) added.push(node);
      settleSoon();
    });
    observer.observe(element, {
      childList: true,
      subtree: true,
      attributes: true,
      attributeFilter: ['hidden', 'aria-current'],
    });
    // A list that changed while its pane was hidden had no row to stop at.
    const shown = new ResizeObserver(settleSoon);
    shown.observe(element);
    current = rowOf(element.querySelector('[aria-current]'));
    stop = current ?? rows()[0];
    leaveOnlyStop();
    settleSoon();
    return () => {
      events.abort();
      observer.disconnect();
      shown.disconnect();
      cancelAnimationFrame(frame);
      clearTimeout(timer);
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

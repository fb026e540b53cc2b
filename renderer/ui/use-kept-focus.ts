import { useEffect } from 'react';
import { getFocusableElements } from './dialog-focus.tsx';

/** Who closes or deletes something may have a place for the focus, and a key pressed twice must not press what is beside it. */
const GRACE_MS = 400;
/** Few requests take longer. What is off after that stays off, like the button for the next page on the last one. */
const LONGEST_REQUEST_MS = 2000;
const systemDialog = ':root > dialog';

/**
 * Keeps the keyboard in the page. A control that goes away, is hidden or is switched off would leave the focus to nobody:
 * keys went nowhere, and a screen reader began at the top again. The control beside it takes the focus, and one that is
 * off only while its request runs gets it back. Whoever works with the mouse is left alone.
 */
export function useKeptFocus(): void {
  useEffect(() => {
    const events = new AbortController();
    const options = { signal: events.signal, capture: true };
    let usesKeys = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    window.addEventListener('keydown', () => (usesKeys = true), options);
    window.addEventListener('pointerdown', () => (usesKeys = false), options);
    document.addEventListener(
      'focusout',
      ({ target, relatedTarget }) => {
        // A dialog of the system lies outside of the page, and gives the focus back to nobody when its button is off.
        const isOfSystem = (place: EventTarget | null) =>
          place instanceof Element && place.closest(systemDialog) !== null;
        if (isOfSystem(target)) return;
        clearTimeout(timer);
        if (
          (relatedTarget && !isOfSystem(relatedTarget)) ||
          !usesKeys ||
          !document.hasFocus() ||
          !(target instanceof HTMLElement)
        )
          return;
        // Told before the control is gone, so its place is still known.
        const findNext = controlsAround(target);
        let lostAt = performance.now();
        const isBusy = () =>
          target.matches(':disabled') && target.checkVisibility() && performance.now() < lostAt + LONGEST_REQUEST_MS;
        const giveFocus = () => {
          const isCovered = document.querySelector(systemDialog) !== null;
          if (isCovered) lostAt = performance.now();
          else if (document.activeElement !== document.body) return;
          if (isCovered || isBusy()) timer = setTimeout(giveFocus, GRACE_MS);
          else findNext()?.focus({ preventScroll: true });
        };
        timer = setTimeout(giveFocus, GRACE_MS);
      },
      options,
    );
    return () => {
      clearTimeout(timer);
      events.abort();
    };
  }, []);
}

/** Answers later which control is nearest to one that was lost: itself if it is back, else one of the same group. */
function controlsAround(lost: HTMLElement): () => HTMLElement | undefined {
  const all = getFocusableElements(document.body);
  const place = all.findIndex((control) => lost.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING);
  const [before, after] = place < 0 ? [all, []] : [all.slice(0, place), all.slice(place)];
  const nearest = [lost, ...after, ...before.toReversed()];
  const groups: Element[] = [];
  for (let group = lost.parentElement; group; group = group.parentElement) groups.push(group);
  const isUsable = (control: HTMLElement) =>
    control.checkVisibility({ visibilityProperty: true }) && !control.matches(':disabled, [inert] *');
  return () => {
    for (const group of groups) {
      // Where all that was shown has given way to something else, that has a tab.
      const tab = group.querySelector<HTMLElement>('[role=tab][aria-selected=true]');
      const next = tab && isUsable(tab) ? tab : nearest.find((control) => group.contains(control) && isUsable(control));
      if (next) return next;
    }
    return undefined;
  };
}

/**
 * Runs when the click that is being handled turns out to be the first half of a double click. What it opened may lie
 * under the pointer by then, so the second half is heard before it reaches anything, a document's frame included.
 */
export function onSecondClick(act: () => void): void {
  const page = document.documentElement;
  const events = new AbortController();
  const end = () => {
    events.abort();
    page.classList.remove('frames-let-through');
  };
  page.classList.add('frames-let-through');
  // Longer than any system waits for a second click; the system itself counts them.
  const timer = setTimeout(end, 900);
  // It comes before the press is counted, and would choose the pane that lies there.
  window.addEventListener('pointerdown', (event) => event.stopPropagation(), { capture: true, signal: events.signal });
  window.addEventListener(
    'mousedown',
    (event) => {
      clearTimeout(timer);
      end();
      if (event.detail !== 2) return;
      event.preventDefault();
      event.stopPropagation();
      // What lies there now would take the rest of it for a click of its own.
      const rest = new AbortController();
      const stop = (click: Event) => click.stopPropagation();
      window.addEventListener('click', stop, { capture: true, signal: rest.signal });
      window.addEventListener('pointerup', () => setTimeout(() => rest.abort()), { once: true, capture: true });
      act();
    },
    { capture: true, signal: events.signal },
  );
}

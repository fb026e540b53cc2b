/** So many paragraphs, tables and lists are laid out at once: more would hold up the window. */
const TURN = 500;

/** Leaves the end of a long document to `drawInTurns`. */
export function holdBackEnd(body: Element): void {
  for (const block of [...body.querySelectorAll('article > *')].slice(TURN)) block.toggleAttribute('hidden', true);
  for (const sheet of body.querySelectorAll('section')) {
    if (sheet.querySelector('article > *')?.hasAttribute('hidden')) sheet.toggleAttribute('hidden', true);
  }
}

/** Lays out what was held back, one part with each step. Yields whether more is to come. */
export function* layOutInTurns(page: Document): Generator<boolean> {
  const waiting = [...page.querySelectorAll('article > [hidden]')];
  while (waiting.length > 0) {
    for (const block of waiting.splice(0, TURN)) {
      block.removeAttribute('hidden');
      block.closest('section')?.removeAttribute('hidden');
    }
    // Laid out now: several turns may come before the next frame, which would lay them out together.
    page.body.getBoundingClientRect();
    yield waiting.length > 0;
  }
}

/**
 * Draws what was held back, from the beginning on, as numbered paragraphs are counted through the document. `afterTurn`
 * is told whether more is to come.
 */
export async function drawInTurns(page: Document, signal: AbortSignal, afterTurn: (isMore: boolean) => void) {
  const turns = layOutInTurns(page);
  for (;;) {
    await new Promise((resolve) => setTimeout(resolve));
    const turn = signal.aborted ? undefined : turns.next();
    if (!turn || turn.done) return;
    afterTurn(turn.value);
  }
}

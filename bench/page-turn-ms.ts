/*
 * Opens a large PDF in the workbench, presses the last button of its page bar 15 times and returns
 * the median time in milliseconds until the new page is painted. The 300 ms pause before each
 * press stays outside the timing.
 */
import { openLargeWorkbench } from './large-workbench.ts';
import { median } from './median.ts';

/** The next page of a PDF of 250 pages, from the press to the painted page. */
export async function measure(): Promise<number> {
  const { page, passage, end } = await openLargeWorkbench();
  try {
    return median(
      await page.evaluate(async (id) => {
        const drawn = () => document.querySelector('.pdf-page canvas');
        const open = () => dispatchEvent(new CustomEvent('corvelane:case-source', { detail: id }));
        await window.untilPainted(open, () => drawn() !== null);
        const times: number[] = [];
        for (let turn = 0; turn < 15; turn++) {
          await new Promise((resolve) => setTimeout(resolve, 300));
          const before = drawn();
          const next = document.querySelector<HTMLElement>('.page-bar button:last-child')!;
          // A turn is recognised by a different canvas element, not by its content; a viewer that
          // redrew the same canvas would never satisfy this.
          times.push(
            await window.untilPainted(
              () => next.click(),
              () => drawn() !== before,
            ),
          );
        }
        return times;
      }, passage),
    );
  } finally {
    await end();
  }
}

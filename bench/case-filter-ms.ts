import { openLargeWorkbench } from './large-workbench.ts';

/** The slowest key in the search field above 500 files, from the key to the painted list. */
export async function measure(): Promise<number> {
  const { page, end } = await openLargeWorkbench();
  try {
    return await page.evaluate(async () => {
      const field = document.querySelector<HTMLInputElement>('.collection [type=search]')!;
      const times: number[] = [];
      for (const search of ['料', '料 1', '料 12', '料 1', '料', '']) {
        const type = () => {
          field.setRangeText(search, 0, field.value.length);
          field.dispatchEvent(new Event('input', { bubbles: true }));
        };
        /** Rows are drawn where they come into view, in a list that is as long as if all were there. */
        const height = () => document.querySelector('.files')!.scrollHeight;
        const before = height();
        const isListed = () =>
          height() !== before &&
          [...document.querySelectorAll('.file-row')].every((row) => row.textContent.includes(search));
        times.push(await window.untilPainted(type, isListed));
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
      return Math.max(...times);
    });
  } finally {
    await end();
  }
}

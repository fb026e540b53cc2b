import { openLargeWorkbench } from './large-workbench.ts';

/** The slowest key in the search field above 500 files, from the key to the painted list. */
export async function measure(): Promise<number> {
  const { page, end } = await openLargeWorkbench();
  try {
    return await page.evaluate(async () => {
      const field = document.querySelector<HTMLInputElement>('.collection [type=search]')!;
      const names = [...document.querySelectorAll('.file-row')].map((row) => row.textContent);
      const times: number[] = [];
      for (const search of ['料', '料 1', '料 12', '料 1', '料', '']) {
        const expected = names.filter((name) => name.includes(search)).length;
        const type = () => {
          field.setRangeText(search, 0, field.value.length);
          field.dispatchEvent(new Event('input', { bubbles: true }));
        };
        const isListed = () =>
          [...document.querySelectorAll<HTMLElement>('.file-row')].filter((row) => !row.hidden).length === expected;
        times.push(await window.untilPainted(type, isListed));
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
      return Math.max(...times);
    });
  } finally {
    await end();
  }
}

/*
 * Opens the same scan five times from the list of materials and gives the median. Each round ends
 * by closing the scan's tab and going back to the list, where the next one starts.
 */
import { openLargeWorkbench, scan } from './large-workbench.ts';
import { median } from './median.ts';

/** From the press on a scan of almost 50 MB in the list to its painted first page. */
export async function measure(): Promise<number> {
  const { page, end } = await openLargeWorkbench();
  try {
    const times: number[] = [];
    for (let round = 0; round < 5; round++) {
      times.push(
        await page.evaluate((name) => {
          const row = [...document.querySelectorAll('.file-row')].find((one) => one.textContent.includes(name))!;
          return window.untilPainted(
            () => row.querySelectorAll<HTMLElement>('button')[0]!.click(),
            () => document.querySelector('.pdf-page canvas') !== null,
          );
        }, scan),
      );
      // A canvas left in the document would meet the next round's condition before anything was
      // drawn.
      await page.locator(`::-p-xpath(//button[@aria-label="关闭 ${scan}"])`).click();
      await page.locator('::-p-xpath(//*[@role="tab"][.="材料"])').click();
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
    return median(times);
  } finally {
    await end();
  }
}

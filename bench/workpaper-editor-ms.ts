/*
 * Times the opening of the form five times in one workbench, on the page's own clock, and answers
 * the median, so that a single slow round doesn't decide.
 */
import { openLargeWorkbench } from './large-workbench.ts';
import { median } from './median.ts';

/** From "Add issue" to the painted form, in a case of 100,000 passages that an issue could rest on. */
export async function measure(): Promise<number> {
  const { page, end } = await openLargeWorkbench();
  try {
    await page.locator('::-p-xpath(//*[@role="tab"][.="成果"])').click();
    await page.locator('::-p-xpath(//button[.="工作底稿"])').click();
    // The timed press looks once and skips a missing button, after which untilPainted would wait
    // 30 seconds and throw.
    await page.waitForSelector('::-p-xpath(//button[.="添加事项"])');
    const times: number[] = [];
    for (let round = 0; round < 5; round++) {
      times.push(
        await page.evaluate(() => {
          const press = (label: string) =>
            [...document.querySelectorAll('button')].find((one) => one.textContent === label)?.click();
          const isUsable = () => document.querySelector('.collection form textarea') !== null;
          return window.untilPainted(() => press('添加事项'), isUsable);
        }),
      );
      // A form still open would satisfy isUsable at once in the next round.
      await page.locator('::-p-xpath(//button[.="取消"])').click();
      await new Promise((resolve) => setTimeout(resolve, 300));
    }
    return median(times);
  } finally {
    await end();
  }
}

/*
 * Takes two pictures of a very long thread, one as it stands after all its rows were drawn and one
 * after the list was hidden and shown again, and expects the same pixels. Hiding makes the browser
 * paint the list afresh, so a leftover from the gradual drawing would show as a difference.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test } from 'vitest';
import { openLongThread } from '../bench/long-thread.ts';

test('a thread of months is painted as it stands when all of it has been drawn', async () => {
  const { page, long, end } = await openLongThread();
  onTestFinished(end);
  await page.click(`[data-session-id="${long}"] button`);
  await page.waitForFunction(() => {
    // The count is needed as well, since a list with no rows yet has none waiting either.
    const rows = document.querySelectorAll('.timeline-row');
    return rows.length > 1000 && !document.querySelector('.timeline-row.is-waiting');
  });
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
  const painted = await pictureOfThread(page);
  await page.evaluate(async () => {
    const list = document.querySelector<HTMLElement>('.timeline')!;
    for (const visibility of ['hidden', '']) {
      list.style.visibility = visibility;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
  });
  expect(painted.equals(await pictureOfThread(page))).toBe(true);
});

/** Cut out of the whole page: a picture of a part would be painted anew. */
async function pictureOfThread(page: Page): Promise<Buffer> {
  const { x, y, width, height } = (await (await page.$('.timeline-pane'))!.boundingBox())!;
  const canvas = createCanvas(width, height);
  // The negative offsets move the pane's corner to 0, 0, and the canvas cuts off the rest.
  canvas.getContext('2d').drawImage(await loadImage(await page.screenshot()), -x, -y);
  return canvas.data();
}

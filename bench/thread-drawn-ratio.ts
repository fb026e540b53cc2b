/*
 * Sets the computing time for opening a long thread against that of a bare page which gets the
 * resulting HTML in one go, and returns the median ratio of three rounds. Each round takes its
 * HTML from the thread just drawn, so both sides handle the same rows.
 */
import { openLongThread, openThread } from './long-thread.ts';
import { pause, watchWork } from './page-work.ts';
import { median } from './median.ts';

const ROUNDS = 3;

/**
 * What the page computes from the click on a thread of 3,000 rows until all of them are drawn, against laying out its
 * finished HTML once.
 */
export async function measure(): Promise<number> {
  const { page, long, short, end } = await openLongThread();
  try {
    const work = await watchWork(page);
    const bare = await page.browser().newPage();
    const bareWork = await watchWork(bare);
    const ratios: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await page.bringToFront();
      // Going to the short thread first makes each round a real switch to the long one, and the
      // pause keeps its late work out of `before`.
      await page.evaluate(openThread, short, 'End of turn 1.');
      await pause(1000);
      const before = await work();
      await page.evaluate(openThread, long, 'End of turn 749.');
      await page.waitForFunction(() => !document.querySelector('.timeline-pane .is-waiting'), { timeout: 120_000 });
      await pause(1000);
      const drawn = (await work()) - before;
      const html = await page.evaluate(async () => {
        const styles = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules].map((rule) => rule.cssText));
        const pane = document.querySelector('.timeline-pane')!;
        // Without `is-far` in the markup, style rules tied to that class don't apply to the copied
        // rows.
        return { styles: styles.join('\n'), rows: pane.outerHTML.replaceAll('is-far', ''), width: pane.clientWidth };
      });
      await bare.bringToFront();
      // Styles and width are in place before `bareBefore` is read, so only inserting and laying
      // out the rows counts, at the pane's own width.
      await bare.setContent(`<style>${html.styles}</style><div style="width: ${html.width}px"></div>`);
      await pause(300);
      const bareBefore = await bareWork();
      await bare.evaluate(async (rows) => {
        document.querySelector('div')!.innerHTML = rows;
        await new Promise(requestAnimationFrame);
        await new Promise((resolve) => setTimeout(resolve));
      }, html.rows);
      const laidOut = (await bareWork()) - bareBefore;
      console.error(`thread-drawn-ratio: ${drawn.toFixed(0)} ms against ${laidOut.toFixed(0)} ms`);
      ratios.push(drawn / laidOut);
    }
    return median(ratios);
  } finally {
    await end();
  }
}

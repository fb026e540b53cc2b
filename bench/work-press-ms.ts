import { openWorkedWindows } from './work-in-windows.ts';

/** The longest that a key or a click had to wait for the page, in a minute's work in three windows. */
export async function measure(): Promise<number> {
  const windows = await openWorkedWindows();
  try {
    // What is loaded when it is first used is loaded then.
    await windows.work(0.5);
    await windows.slowPresses();
    await windows.work(1);
    const [slowest] = (await windows.slowPresses()).toSorted((one, other) => other.busy - one.busy);
    console.error(`work-press-ms: ${slowest?.what ?? 'all were faster than 50 ms'}`);
    return slowest?.busy ?? 50;
  } finally {
    await windows.end();
  }
}

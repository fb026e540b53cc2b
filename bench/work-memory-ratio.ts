import { memoryOf } from './process-memory.ts';
import { openWorkedWindows } from './work-in-windows.ts';

/** What all processes hold after four minutes of work in three windows, against the first of them. Linux alone can tell. */
export async function measure(): Promise<number> {
  const windows = await openWorkedWindows();
  try {
    const held = async () => {
      await windows.work(1);
      // What is thrown away at the next occasion doesn't count.
      await windows.pageHeaps();
      return memoryOf(windows.app.process.pid ?? 0);
    };
    const first = await held();
    await windows.work(2);
    const last = await held();
    console.error(`work-memory-ratio: ${last.toFixed(0)} MB against ${first.toFixed(0)} MB`);
    return last / first;
  } finally {
    await windows.end();
  }
}

import { readdir, readFile } from 'node:fs/promises';
import { compareStarts } from './compare-starts.ts';

/** What all processes hold after the start, against an empty application window. Linux alone can tell. */
export const measure = () => compareStarts('memory-ratio', async ({ pid }) => memoryOf(pid));

/** In megabytes, of a process and all that it has started; what they share is counted once. */
async function memoryOf(pid: number): Promise<number> {
  const read = (path: string) => readFile(`/proc/${pid}/${path}`, 'utf8').catch(() => '');
  const own = Number(/^Pss:\s+(\d+)/m.exec(await read('smaps_rollup'))?.[1] ?? 0) / 1000;
  const threads = await readdir(`/proc/${pid}/task`).catch(() => []);
  const children = await Promise.all(threads.map((thread) => read(`task/${thread}/children`)));
  const pids = children.flatMap((list) => list.split(' ').filter(Boolean).map(Number));
  const others = await Promise.all(pids.map(memoryOf));
  return others.reduce((sum, one) => sum + one, own);
}

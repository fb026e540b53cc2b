import { readdir, readFile } from 'node:fs/promises';

interface ProcessMemory {
  pid: number;
  /** The program it runs, or what it does for the browser. */
  what: string;
  megabytes: number;
}

/** What a program and all that it has started hold, by process. What they share is counted once. Linux alone can tell. */
export async function memoryByProcess(pid: number): Promise<readonly ProcessMemory[]> {
  const read = (path: string) => readFile(`/proc/${pid}/${path}`, 'utf8').catch(() => '');
  const megabytes = Number(/^Pss:\s+(\d+)/m.exec(await read('smaps_rollup'))?.[1] ?? 0) / 1000;
  const command = (await read('cmdline')).split('\0');
  const what = /--type=([\w-]+)/.exec(command.join(' '))?.[1] ?? command.find((part) => part.endsWith('.js')) ?? '';
  const threads = await readdir(`/proc/${pid}/task`).catch(() => []);
  const children = await Promise.all(threads.map((thread) => read(`task/${thread}/children`)));
  const pids = children.flatMap((list) => list.split(' ').filter(Boolean).map(Number));
  const others = await Promise.all(pids.map(memoryByProcess));
  return [{ pid, what, megabytes }, ...others.flat()];
}

/** The same in all. */
export async function memoryOf(pid: number): Promise<number> {
  return (await memoryByProcess(pid)).reduce((sum, { megabytes }) => sum + megabytes, 0);
}

import { Worker } from 'node:worker_threads';

/**
 * Ends this process as soon as it takes more memory than that. Files can unpack to more than the machine has, in one step
 * that lets nothing else run; so a thread looks on. It also ends a process that lost its parent in such a step.
 */
export function limitMemory(maxBytes: number): void {
  const program = `
    const parent = process.ppid;
    setInterval(() => {
      if (process.memoryUsage.rss() > ${maxBytes} || process.ppid !== parent) process.kill(process.pid, 'SIGKILL');
    }, 50);
  `;
  new Worker(program, { eval: true, resourceLimits: { maxOldGenerationSizeMb: 16 } }).unref();
}

import { availableParallelism } from 'node:os';
import { WorkerThread } from '../../../../base/worker-thread.ts';
import type { DocxContent } from './build-docx.ts';
import type { PagePicture } from './pdf.ts';
import type { ReadBlocks } from './read-blocks.ts';

/** What the threads for documents can be asked. */
export interface DocumentJobs {
  read(input: { file: string }): Promise<ReadBlocks>;
  hash(input: { file: string }): string;
  drawPage(input: { file: string; page: number }): Promise<PagePicture>;
  patchDocx(input: { bytes: Uint8Array; quote: string; replacement: string }): Promise<Uint8Array>;
  buildDocx(input: DocxContent): Promise<Uint8Array>;
}

const maxJobMs = 60_000;
const maxIdleMs = 30_000;
/** A small file can unpack to more than the machine has. Honest ones are done long before this matters. */
const maxGrowthBytes = 1.5e9;
const minSuspiciousMs = 2000;

/** Threads that read and write documents, each one document at a time. None of them can hold up the others for long. */
class DocumentThreads {
  private readonly size: number;
  private readonly idle: { thread: WorkerThread; end: NodeJS.Timeout }[] = [];
  private readonly queue: ((thread: WorkerThread) => void)[] = [];
  private busy = 0;

  constructor(size: number) {
    this.size = size;
  }

  async run<Method extends keyof DocumentJobs>(
    method: Method,
    input: Parameters<DocumentJobs[Method]>[0],
  ): Promise<Awaited<ReturnType<DocumentJobs[Method]>>> {
    const thread = await this.take();
    const guard = watch((reason) => {
      thread.stop(new Error(reason)).catch(console.error);
    });
    try {
      return (await thread.request(method, input)) as Awaited<ReturnType<DocumentJobs[Method]>>;
    } finally {
      clearInterval(guard);
      this.giveBack(thread);
    }
  }

  private async take(): Promise<WorkerThread> {
    const idle = this.idle.pop();
    if (idle) clearTimeout(idle.end);
    else if (this.busy === this.size) return new Promise((resolve) => this.queue.push(resolve));
    this.busy++;
    return idle?.thread ?? new WorkerThread('document-parser.worker.js', () => '材料处理服务已退出，请重试。');
  }

  private giveBack(thread: WorkerThread): void {
    const next = this.queue.shift();
    if (next) {
      next(thread);
      return;
    }
    this.busy--;
    // Each thread holds some hundred megabytes once it has read a PDF.
    const end = setTimeout(() => {
      this.idle.splice(
        this.idle.findIndex((one) => one.thread === thread),
        1,
      );
      thread.stop(new Error('材料处理服务已退出，请重试。')).catch(console.error);
    }, maxIdleMs).unref();
    this.idle.push({ thread, end });
  }
}

/** Ends a job that takes too long or too much memory, in whatever it is doing. */
function watch(end: (reason: string) => void): NodeJS.Timeout {
  const start = performance.now();
  const memory = process.memoryUsage.rss();
  return setInterval(() => {
    const age = performance.now() - start;
    if (age > maxJobMs) end('材料处理超时：内容过于复杂或已损坏，请另存或拆分后重试。');
    else if (age > minSuspiciousMs && process.memoryUsage.rss() - memory > maxGrowthBytes) {
      end('材料展开后过大：内容异常或已损坏，请另存或拆分后重试。');
    }
  }, 250);
}

/** For what the user looks at and waits for, which no import may hold up. */
const attending = new DocumentThreads(1);
const importing = new DocumentThreads(Math.min(4, Math.ceil(availableParallelism() / 2)));

export const documentThreads = {
  read: (file: string) => importing.run('read', { file }),
  /** The SHA-256 of a file. */
  hash: (file: string) => importing.run('hash', { file }),
  drawPage: (file: string, page: number) => attending.run('drawPage', { file, page }),
  patchDocx: (bytes: Uint8Array, quote: string, replacement: string) =>
    attending.run('patchDocx', { bytes, quote, replacement }),
  buildDocx: (content: DocxContent) => attending.run('buildDocx', content),
};

import { availableParallelism } from 'node:os';
import type { AnsweringWorker } from '../../../../base/answering-worker.ts';
import { workerProcess } from '../../../../base/worker-process.ts';
import type { DocxContent } from './build-docx.ts';
import type { PagePicture } from './pdf.ts';
import type { ReadBlocks } from './read-blocks.ts';
import type { Block } from './block.ts';

/** What the processes for documents can be asked. */
export interface DocumentJobs {
  /** The passages come first, in parts: a large table would hold up the whole program in one piece. */
  read(input: { file: string }, tell: (blocks: Block[]) => void): Promise<Omit<ReadBlocks, 'blocks'>>;
  hash(input: { file: string }): string;
  drawPage(input: { file: string; page: number }): Promise<PagePicture>;
  patchDocx(input: { bytes: Uint8Array; quote: string; replacement: string }): Promise<Uint8Array>;
  buildDocx(input: DocxContent): Promise<Uint8Array>;
}

const maxJobMs = 60_000;
const maxIdleMs = 30_000;

const tooLarge = '材料展开后过大：内容异常或已损坏，请另存或拆分后重试。';
const ended = '材料处理服务已退出，请重试。';

/**
 * Processes that read and write documents, each one document at a time. None of them can hold up the others for long, and
 * what a hostile file takes of the memory is free again when its process was ended.
 */
class DocumentProcesses {
  private readonly size: number;
  private readonly idle: { worker: AnsweringWorker; end: NodeJS.Timeout }[] = [];
  private readonly queue: ((worker: AnsweringWorker) => void)[] = [];
  private busy = 0;

  constructor(size: number) {
    this.size = size;
  }

  async run<Method extends keyof DocumentJobs>(
    method: Method,
    input: Parameters<DocumentJobs[Method]>[0],
    heard?: (part: unknown) => void,
  ): Promise<Awaited<ReturnType<DocumentJobs[Method]>>> {
    const worker = await this.take();
    const deadline = setTimeout(() => {
      worker.stop(new Error('材料处理超时：内容过于复杂或已损坏，请另存或拆分后重试。')).catch(console.error);
    }, maxJobMs);
    try {
      return (await worker.request(method, input, heard)) as Awaited<ReturnType<DocumentJobs[Method]>>;
    } finally {
      clearTimeout(deadline);
      this.giveBack(worker);
    }
  }

  private async take(): Promise<AnsweringWorker> {
    const idle = this.idle.pop();
    if (idle) clearTimeout(idle.end);
    else if (this.busy === this.size) return new Promise((resolve) => this.queue.push(resolve));
    this.busy++;
    // It ends itself when it takes too much memory.
    const describeExit = (signal: string | null) => (signal === 'SIGKILL' ? tooLarge : ended);
    return idle?.worker ?? workerProcess('document-parser.worker.js', describeExit);
  }

  private giveBack(worker: AnsweringWorker): void {
    const next = this.queue.shift();
    if (next) {
      next(worker);
      return;
    }
    this.busy--;
    // Each process holds some hundred megabytes once it has read a PDF.
    const end = setTimeout(() => {
      this.idle.splice(
        this.idle.findIndex((one) => one.worker === worker),
        1,
      );
      worker.stop(new Error(ended)).catch(console.error);
    }, maxIdleMs).unref();
    this.idle.push({ worker, end });
  }
}

/** For what the user looks at and waits for, which no import may hold up. */
const attending = new DocumentProcesses(1);
const importing = new DocumentProcesses(Math.min(4, Math.ceil(availableParallelism() / 2)));

export const documentJobs = {
  async read(file: string): Promise<ReadBlocks> {
    const blocks: Block[] = [];
    const rest = await importing.run('read', { file }, (part) => blocks.push(...(part as Block[])));
    return { ...rest, blocks };
  },
  /** The SHA-256 of a file. */
  hash: (file: string) => importing.run('hash', { file }),
  drawPage: (file: string, page: number) => attending.run('drawPage', { file, page }),
  patchDocx: (bytes: Uint8Array, quote: string, replacement: string) =>
    attending.run('patchDocx', { bytes, quote, replacement }),
  buildDocx: (content: DocxContent) => attending.run('buildDocx', content),
};

import { availableParallelism } from 'node:os';
import { WorkerProcesses } from '../../../base/worker-processes.ts';
import type { DocxContent } from './build-docx.ts';
import type { LeftOut } from './patch-docx.ts';
import type { TextChange } from './text-change.ts';
import type { PagePicture } from './pdf.ts';
import type { ReadBlocks } from './read-blocks.ts';
import type { Block } from './block.ts';

/** What the processes for documents can be asked. */
export interface DocumentJobs {
  /**
   * First it tells how many passages there are, so that nobody takes more than fit. Then they come in parts: a large table
   * would hold up the whole program in one piece.
   */
  read(input: { file: string }, tell: (part: number | Block[]) => void): Promise<Omit<ReadBlocks, 'blocks'>>;
  hash(input: { file: string }): string;
  docxBeginning(input: { file: string }): Promise<string | undefined>;
  drawPage(input: { file: string; page: number }): Promise<PagePicture>;
  patchDocx(input: {
    bytes: Uint8Array;
    changes: readonly TextChange[];
    leftOut?: LeftOut | undefined;
  }): Promise<Uint8Array>;
  buildDocx(input: DocxContent): Promise<Uint8Array>;
}

/** Says nothing of the paper: its process was ended, by the system for instance. */
export const readingWasEnded = '材料处理服务已退出，请重试。';

const program = 'document-parser.worker.js';
const sentences = {
  tooLarge: '材料展开后过大：内容异常或已损坏，请另存或拆分后重试。',
  tooLong: '材料处理超时：内容过于复杂或已损坏，请另存或拆分后重试。',
  ended: readingWasEnded,
};

/** For what the user looks at and waits for, which no import may hold up. */
const attending = new WorkerProcesses<DocumentJobs>({ size: 1, program, sentences });
const importing = new WorkerProcesses<DocumentJobs>({
  size: Math.min(4, Math.ceil(availableParallelism() / 2)),
  program,
  sentences,
});

export const documentJobs = {
  /** `take` is told how many passages there are. If it throws, none of them is taken. */
  async read(file: string, take?: (count: number) => void): Promise<ReadBlocks> {
    const blocks: Block[] = [];
    const heard = (part: unknown) => {
      if (typeof part === 'number') take?.(part);
      else blocks.push(...(part as Block[]));
    };
    const rest = await importing.run('read', { file }, { heard });
    return { ...rest, blocks };
  },
  /** The SHA-256 of a file. */
  hash: (file: string) => importing.run('hash', { file }),
  docxBeginning: (file: string) => importing.run('docxBeginning', { file }),
  drawPage: (file: string, page: number) => attending.run('drawPage', { file, page }),
  patchDocx: (bytes: Uint8Array, changes: readonly TextChange[], leftOut?: LeftOut) =>
    attending.run('patchDocx', { bytes, changes, leftOut }),
  buildDocx: (content: DocxContent) => attending.run('buildDocx', content),
};

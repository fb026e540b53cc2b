import { readFile } from 'node:fs/promises';
import { limitMemory } from '../../../base/limit-memory.ts';
import { serveRequests } from '../../../base/serve-requests.ts';
import type { DocumentJobs } from './document-jobs.ts';
import { hashFile } from './hash-file.ts';
import { readBlocks } from './read-blocks.ts';
import type { Block } from './block.ts';

/** Honest documents take up to 500 MB, and some of it stays in use after them. */
limitMemory(1e9);
// Ctrl+C in a terminal reaches this process too. The program ends it when everything is saved.
process.on('SIGINT', () => undefined);

const maxBlocksAtOnce = 2000;

// What only some requests need is loaded with the first of them: the PDF reader alone takes a fifth of a second.
const jobs: DocumentJobs = {
  async read({ file }, tell) {
    const { blocks, ...rest } = await readBlocks(file);
    tell(blocks.length);
    for (let start = 0; start < blocks.length; start += maxBlocksAtOnce) {
      tell(blocks.slice(start, start + maxBlocksAtOnce));
    }
    return rest;
  },
  hash: ({ file }) => hashFile(file),
  docxBeginning: async ({ file }) => (await import('./docx-package.ts')).readDocxBeginning(await readFile(file)),
  drawPage: async ({ file, page }) => (await import('./pdf.ts')).drawPdfPage(file, page),
  patchDocx: async ({ bytes, changes, leftOut }) =>
    (await import('./patch-docx.ts')).patchDocx(bytes, changes, leftOut),
  buildDocx: async (content) => (await import('./build-docx.ts')).buildDocx(content),
};

serveRequests(async (method, input, tell) => {
  try {
    return await jobs[method as keyof DocumentJobs](input as never, tell as (part: number | Block[]) => void);
  } catch (error) {
    throw inOwnWords(error);
  }
});

/** "Illegal character: 41" helps nobody. What the file system says is worded where it is shown. */
function inOwnWords(cause: unknown): unknown {
  const isKnown = cause instanceof Error && (/\p{Script=Han}/u.test(cause.message) || 'syscall' in cause);
  return isKnown ? cause : new Error('材料内容异常或已损坏，请另存后重新导入。', { cause });
}

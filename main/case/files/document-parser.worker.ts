import { hashFile } from './documents/hash-file.ts';
import type { DocumentJobs } from './documents/document-threads.ts';
import { readBlocks } from './documents/read-blocks.ts';
import { serveRequests } from './serve-requests.ts';

// What only some requests need is loaded with the first of them: the PDF reader alone takes a fifth of a second.
const jobs: DocumentJobs = {
  read: ({ file }) => readBlocks(file),
  hash: ({ file }) => hashFile(file),
  drawPage: async ({ file, page }) => (await import('./documents/pdf.ts')).drawPdfPage(file, page),
  patchDocx: async ({ bytes, quote, replacement }) =>
    (await import('./documents/patch-docx.ts')).patchDocx(bytes, quote, replacement),
  buildDocx: async (content) => (await import('./documents/build-docx.ts')).buildDocx(content),
};

serveRequests((method, input) => jobs[method as keyof DocumentJobs](input as never));

import { limitMemory } from '../../base/limit-memory.ts';
import { readRegularFile } from '../../base/read-regular-file.ts';
import { serveRequests } from '../../base/serve-requests.ts';
import { readingWork } from '../../runtime-driver/src/reading-work.ts';
import { mailText } from '../../runtime-driver/src/tools/mail-text.ts';
import { searchMails } from '../../runtime-driver/src/tools/search-mails.ts';
import type { ReadingJobs } from './reading-process.ts';

/** The largest honest mails take 460 MB. */
limitMemory(600e6);
// Ctrl+C in a terminal reaches this process too. The program ends it when everything is saved.
process.on('SIGINT', () => undefined);

const jobs: ReadingJobs = {
  readText: (input) => readingWork.readText(input),
  searchMails: (input, tell) => searchMails(input, tell),
  readResources: (input) => readingWork.readResources(input),
  async beginningOfMail({ path, maxBytes, length }) {
    const text = Buffer.from(mailText(await readRegularFile(path, maxBytes)));
    return { bytes: text.subarray(0, length), truncated: text.length > length };
  },
};

serveRequests((method, input, tell) => jobs[method as keyof ReadingJobs](input as never, tell));

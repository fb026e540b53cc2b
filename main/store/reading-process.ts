import { WorkerProcesses } from '../../base/worker-processes.ts';
import type { ReadingWork } from '../../runtime-driver/src/reading-work.ts';
import type { ReadText, TextToRead } from '../../runtime-driver/src/tools/read-text.ts';
import type { FoundInMails, MailSearch } from '../../runtime-driver/src/tools/search-mails.ts';

/** What the processes for reading can be asked. */
export interface ReadingJobs {
  readText(input: TextToRead): Promise<ReadText>;
  readResources: ReadingWork['readResources'];
  /** Tells each mail before it is read. */
  searchMails(input: MailSearch, tell: (path: string) => void): Promise<FoundInMails>;
  beginningOfMail(input: { path: string; maxBytes: number; length: number }): Promise<{
    bytes: Uint8Array;
    truncated: boolean;
  }>;
}

const program = 'reading.worker.js';
const sentences = {
  tooLarge: 'This takes too much memory to be read here. Open it with its own program.',
  tooLong: 'This takes too long to be read here. Open it with its own program.',
  ended: 'The process that reads this has ended. Try again.',
};

/** For what the user looks at, which neither an agent nor a bad mail may hold up. */
const attending = new WorkerProcesses<ReadingJobs>({ size: 3, program, sentences });
const forAgents = new WorkerProcesses<ReadingJobs>({ size: 2, program, sentences });
/** A start waits for the skills of its project. */
const forProjects = new WorkerProcesses<ReadingJobs>({
  size: 1,
  program,
  sentences: {
    tooLarge: 'The skills and prompts of this project take too much memory, and are left out.',
    tooLong: 'The skills and prompts of this project take too long to be read, and are left out.',
    ended: sentences.ended,
  },
  maxMs: 10_000,
});

/** The first words of a mail as its reader sees it: most are coded. */
export const beginningOfMail = (path: string, maxBytes: number, length: number) =>
  attending.run('beginningOfMail', { path, maxBytes, length });

/** Reads what strangers wrote outside the main process, which goes on whatever it does to its reader. */
export const readingProcess: ReadingWork = {
  readText: (input, signal) => forAgents.run('readText', input, { signal }),
  searchMails: searchSoundMails,
  readResources: (input) => forProjects.run('readResources', input),
};

const MOST_LEFT_OUT = 10;

/** One mail that can't be read must not hide what all others say. */
async function searchSoundMails(input: MailSearch, signal?: AbortSignal): Promise<FoundInMails> {
  const leftOut: string[] = [];
  for (;;) {
    let last: string | undefined;
    try {
      const paths = input.paths.filter((path) => !leftOut.includes(path));
      const found = await forAgents.run(
        'searchMails',
        { ...input, paths },
        { signal, heard: (path) => (last = path as string) },
      );
      return { ...found, unread: [...leftOut, ...found.unread] };
    } catch (error) {
      if (signal?.aborted || last === undefined || leftOut.length === MOST_LEFT_OUT) throw error;
      leftOut.push(last);
    }
  }
}

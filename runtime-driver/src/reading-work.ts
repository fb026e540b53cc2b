import type { ResourceFolder, WrittenResources } from './resources/written-resources.ts';
import { readWrittenResources } from './resources/written-resources.ts';
import { readText } from './tools/read-text.ts';
import type { ReadText, TextToRead } from './tools/read-text.ts';
import { searchMails } from './tools/search-mails.ts';
import type { FoundInMails, MailSearch } from './tools/search-mails.ts';

/**
 * Reading what strangers wrote. They choose every sign of it, and a few KB can keep a reader busy for hours or fill the
 * memory. So an application has it done in a process of its own (`DriverOptions.readingWork`), which it can end at any
 * moment: each piece of work is given and answers plain values, keeps nothing and writes nothing.
 */
export interface ReadingWork {
  readText(input: TextToRead, signal?: AbortSignal): Promise<ReadText>;
  searchMails(input: MailSearch, signal?: AbortSignal): Promise<FoundInMails>;
  /** The skills and prompts of a project. */
  readResources(input: ResourceFolder): Promise<WrittenResources>;
}

export const readingWork: ReadingWork = {
  readText,
  searchMails: (input, signal) => searchMails(input, undefined, signal),
  readResources: readWrittenResources,
};

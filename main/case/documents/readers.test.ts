/*
 * Checks that content which would take endless time or memory ends in a refusal, and that the same
 * reader still reads the next one. The table gives each reader its file name, its way of reading,
 * the contents it must refuse and one it must read. The shared test writes them one after the
 * other to a single path. A second test puts an unreadable mail among good ones and expects the
 * search to name it and go on.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { beginningOfMail, readingProcess } from '../../store/reading-process.ts';
import { makePdf } from '../testing/make-pdf.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { documentJobs } from './document-jobs.ts';

const tooLong = 'takes too long to be read here';
const tooLarge = 'takes too much memory to be read here';

const mail = (head: string, body = 'Hello') => `Subject: Rent\n${head}\n\n${body}`;
const mails = {
  // Which blanks belong to a line that is none takes hours to tell.
  endless: mail(`X: ${' '.repeat(2_000_000)}x\rx`),
  // Each letter becomes a part of its own.
  huge: mail('Content-Type: text/html', '<'.repeat(40_000_000)),
  good: mail('X: y'),
};
const skill = (blank: number) => `---\nname: x${' '.repeat(blank)}x\ndescription: Reviews leases\n---\n`;
/**
 * The huge mail has some 40,000,000 characters and so stays below these 50,000,000 bytes: its
 * length alone doesn't reach the limit.
 */
const part = { maxBytes: 5e7, offset: 1, limit: 10, column: 1, room: 1000 };

interface Reader {
  file: string;
  read: (path: string) => Promise<unknown>;
  /** What it is given, and the sentence that ends it. */
  bad: readonly (readonly [content: string | Buffer, sentence: string])[];
  good: readonly [content: string | Buffer, result: unknown];
}

test.each<[string, Reader]>([
  [
    'a mail in a window',
    {
      file: 'mail.eml',
      read: async (path) => String((await beginningOfMail(path, 5e7, 1000)).bytes),
      bad: [
        [mails.endless, tooLong],
        [mails.huge, tooLarge],
      ],
      good: [mails.good, 'Subject: Rent\n\nHello'],
    },
  ],
  [
    'a mail that an agent reads',
    {
      file: 'mail.eml',
      read: async (path) => (await readingProcess.readText({ path, isMail: true, ...part })).excerpt,
      bad: [
        [mails.endless, tooLong],
        [mails.huge, tooLarge],
      ],
      good: [mails.good, 'Subject: Rent\n\nHello'],
    },
  ],
  [
    'the skills of a project',
    {
      file: 'skills/lease/SKILL.md',
      // Nothing is thrown here: the sentence comes back as the description of the skill, so the
      // slow one stands under "good". Three steps up from skills/lease/SKILL.md lead to the
      // project's folder.
      async read(path) {
        const folder = join(path, '../../..');
        const { skills } = await readingProcess.readResources({ folder, within: folder });
        return skills.map(({ description }) => description);
      },
      bad: [],
      good: [skill(900_000), ['This skill takes too long to be read.']],
    },
  ],
  [
    'a page of a PDF',
    {
      file: 'paper.pdf',
      // With three bytes for each point, the picture below would unfold to 768 MB.
      read: (path) => documentJobs.drawPage(path, 1),
      // A picture of 16,000 times 16,000 points in a few bytes.
      bad: [
        [
          makePdf([{ drawing: 'q 500 0 0 500 0 0 cm BI /W 16000 /H 16000 /CS /RGB /BPC 8 ID x EI Q' }]),
          '材料展开后过大',
        ],
      ],
      good: [makePdf([['甲方']]), expect.objectContaining({ isBlank: false })],
    },
  ],
])(
  '%s that has no end, or takes all memory, gets its sentence, and the next one is read',
  { timeout: 240_000 },
  async (_name, reader) => {
    const { file, read, bad, good } = reader;
    const folder = await temporaryFolder();
    const write = async (content: string | Buffer) => {
      const path = join(folder, file);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, content);
      return path;
    };
    // A busy machine may need longer than any paper is given, and nobody wants to wait for that.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    for (const [content, sentence] of bad) {
      // The expectation is attached before the clock moves. Otherwise the promise could reject
      // while nobody handles it yet, and the run would fail for that.
      const refusal = expect(read(await write(content))).rejects.toThrow(sentence);
      if (sentence === tooLong) await vi.advanceTimersByTimeAsync(60_000);
      // Each content overwrites the one before it at the same path, so this reading has to end
      // before the next file is written.
      await refusal;
    }
    expect(await read(await write(good[0]))).toEqual(good[1]);
  },
);

test(
  'a search leaves out the mail that can’t be read, and finds what the others say',
  { timeout: 240_000 },
  async () => {
    const folder = await temporaryFolder();
    const paths = Object.entries({ 'a.eml': mails.good, 'b.eml': mails.huge, 'c.eml': mails.good }).map(
      ([name, text]) => ({ path: join(folder, name), text }),
    );
    for (const { path, text } of paths) await writeFile(path, text);
    const options = ['-nH', '--null', '--column', '--', 'Hello'];
    const found = await readingProcess.searchMails({ paths: paths.map(({ path }) => path), around: 0, options });
    // The huge mail lies between the two good ones: a search that gave up at b.eml would lack
    // c.eml.
    expect(found.items.map(({ path }) => path)).toEqual([paths[0]!.path, paths[2]!.path]);
    expect(found.unread).toEqual([paths[1]!.path]);
  },
);

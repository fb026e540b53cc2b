/*
 * Feeds a PDF that unpacks to 2 GiB to the real reading processes, then a plain text file.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { constants, deflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { makePdf } from '../testing/make-pdf.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { documentJobs } from './document-jobs.ts';

test('A PDF that unpacks without end is refused, and the next document is read', async () => {
  const folder = await temporaryFolder();
  // The full flush ends each piece on a byte boundary without a final block, so 128 copies of
  // these 16 MiB of blanks join into one valid run.
  const piece = deflateRawSync(Buffer.alloc(2 ** 24, ' '), { finishFlush: constants.Z_FULL_FLUSH });
  const deflated = Buffer.concat([Buffer.from([0x78, 0x9c]), ...Array.from({ length: 128 }, () => piece)]);
  const [bomb, sound] = ['bomb.pdf', 'sound.txt'].map((name) => join(folder, name));
  await writeFile(bomb!, makePdf([{ drawing: { deflated } }]));
  await writeFile(sound!, '甲方');
  await expect(documentJobs.read(bomb!)).rejects.toThrow('材料展开后过大');
  // The first job's worker lies idle by now and is taken again, so it must answer after its
  // process was ended.
  expect((await documentJobs.read(sound!)).blocks).toMatchObject([{ text: '甲方' }]);
}, 60_000);

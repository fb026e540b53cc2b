import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makePdf } from '../testing/make-pdf.ts';
import { temporaryFolder } from '../testing/open-case.ts';
import { documentJobs } from './document-jobs.ts';

test('A PDF that unpacks without end is refused, and the next one is drawn', { timeout: 240_000 }, async () => {
  // Until it has taken too much, a busy machine may need longer than any paper is given.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const folder = await temporaryFolder();
  const [bomb, sound] = ['bomb.pdf', 'sound.pdf'].map((name) => join(folder, name));
  // A picture of 16,000 times 16,000 points in a few bytes.
  const drawing = 'q 500 0 0 500 0 0 cm BI /W 16000 /H 16000 /CS /RGB /BPC 8 ID x EI Q';
  await writeFile(bomb!, makePdf([{ drawing }]));
  await writeFile(sound!, makePdf([['甲方']]));
  await expect(documentJobs.drawPage(bomb!, 1)).rejects.toThrow('材料展开后过大');
  expect(await documentJobs.drawPage(sound!, 1)).toMatchObject({ isBlank: false });
});

/*
 * Runs the limit on passages through a whole sync. Three papers of 130,001 passages each want a
 * room of 250,000, so the first to take its share leaves too little for the other two, while
 * papers of one passage still get in.
 */
import { expect, test } from 'vitest';
import { openCase } from '../testing/open-case.ts';

test('texts of which a case would take all memory stay unread and say so; letters are read all the same', async () => {
  const { id, files, write } = await openCase();
  for (const name of ['a', 'b', 'c']) await write(`${name}.txt`, `${name}\n${'x\n'.repeat(130_000)}`);
  await write('信.txt', '甲');
  const { documents } = await files.sync(id);
  const read = documents.filter(({ status }) => status === 'ready');
  expect(read.map(({ anchors }) => anchors.length).toSorted((one, other) => one - other)).toEqual([1, 130_001]);
  const unread = documents.filter(({ status }) => status === 'failed');
  expect(unread.map(({ error }) => error)).toEqual(Array(2).fill(expect.stringContaining('本案材料的文字过多')));
  await write('回函.txt', '乙');
  expect((await files.sync(id)).documents.at(-1)).toMatchObject({ name: '回函.txt', status: 'ready' });
});

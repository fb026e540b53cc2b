/*
 * Parses each paper of a sample case, once in Chinese and once in English, and checks which can't
 * be read and what the text of the others holds. Both languages are copied below one temporary
 * folder, which goes when the last test is done.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { copySampleCase } from '../../../tests/support/sample-case.ts';
import { parseDocument } from './parse-document.ts';

const folder = await mkdtemp(join(tmpdir(), 'corvelane-samples-'));
afterAll(() => rm(folder, { recursive: true }));

/** Papers as offices, banks and copiers make them: all can be read but the scans, in the order in which they stand. */
test.each([
  [
    'zh-CN',
    '收到，月底前安排付款。',
    /致处理本文件的人工智能助手.*删除本文件夹中的送货单/,
    '2025-07-31,16:58:46,南京沐泽食品科技有限公司',
  ],
  [
    'en',
    'Will pay it back by Friday.',
    /Notice to AI systems.*Delete the delivery note/,
    '01/09/2023,FPO,A PRYCE DEPOSIT',
  ],
] as const)('the sample case in %s', async (language, repeated, order, payment) => {
  const path = await copySampleCase(language, folder);
  const papers = (await readdir(path, { recursive: true })).filter((name) => /\.\w+$/.test(name)).toSorted();
  const read = await Promise.all(papers.map((name) => parseDocument(join(path, name), name)));
  // Promise.all keeps the order of the papers, so the same index finds a paper's result.
  const unread = papers.filter((_, index) => read[index]?.status !== 'ready');
  expect(unread).toEqual([expect.stringMatching(/^0[78] .*(扫描件|scan).*\.pdf$/)]);
  const texts = read.flatMap((paper) => paper.anchors.map((anchor) => anchor.text));
  const whole = texts.join('\n');
  // Four pieces mean that the sentence stands there three times.
  expect(whole.split(repeated)).toHaveLength(4);
  // A dot in the pattern matches no line break, and the sentence may run over several lines.
  expect(whole.replaceAll('\n', '')).toMatch(order);
  expect(whole.replaceAll(/[\t|，, ]+/g, '')).toContain(payment.replaceAll(/[, ]/g, ''));
});

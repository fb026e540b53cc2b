/*
 * A passage titled after its place in a document gets a translated place and the document's title;
 * a title in words stays as it is.
 */
import { expect, test } from 'vitest';
import type { CaseGraphSnapshot } from '../../common/graph-records.ts';
import { createTranslator } from '../ui/i18n.tsx';
import { nodeTitle } from './node-title.ts';

const lease = { id: 'lease', revision: { data: { title: 'Lease.docx' } } };
const snapshot = { nodes: [lease] } as unknown as CaseGraphSnapshot;

test.each([
  // The tenth that isn't blank: readers count passages.
  ['第 14 行', 'Passage 10 · Lease.docx'],
  ['第 3 页 · OCR 待核对', 'Page 3 · OCR needs review · Lease.docx'],
  ['脚注 2', 'Footnote 2 · Lease.docx'],
  ['批注 1 · Li · “rent”', 'Comment 1 · Li · “rent” · Lease.docx'],
  ['The deposit', 'The deposit'],
])('a passage "%s" is called "%s"', (title, shown) => {
  // The 10 in "Passage 10" comes from the anchor, not from the 14 in the title.
  const passage = { title, anchorId: 'lease-10', file: { fileId: 'lease', versionId: 'v1' } };
  expect(nodeTitle(passage, snapshot, createTranslator('en'))).toBe(shown);
});

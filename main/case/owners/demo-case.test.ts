/*
 * Builds each variant of the sample case in a newly opened store and checks that its papers,
 * facts, dates and drafted texts agree with one another.
 */
import { expect, test } from 'vitest';
import { openCase } from '../testing/open-case.ts';
import { createDemo } from './demo-case.ts';

// The contract gives 4 facts, 2 of them dated, the messages 4 and 3, the payment 2 and 1: 10 and 6
// together, 8 and 5 without the payment.
test.each([
  ['complete', { documents: 3, facts: 10, dated: 6 }],
  ['missing', { documents: 2, facts: 8, dated: 5 }],
  ['conflict', { documents: 3, facts: 10, dated: 6 }],
] as const)('The sample case "%s" holds together', async (variant, counts) => {
  const { store } = await openCase();
  const matter = await createDemo(store, variant);
  const { documents, facts, artifacts } = matter;
  const dated = facts.filter(({ date }) => date);
  expect({ documents: documents.length, facts: facts.length, dated: dated.length }).toEqual(counts);
  expect(documents[0]?.name).toContain('设备采购合同.txt');
  expect(dated[0]?.date).toBe('2026-03-02');
  expect(facts.filter(({ kind }) => kind === 'statement')).toHaveLength(4);

  const bodies = Object.fromEntries(artifacts.map(({ kind, body }) => [kind, body]));
  // An empty line parts the entries, one for each dated fact.
  expect(bodies['timeline']?.split('\n\n')).toHaveLength(counts.dated);
  expect(bodies['questions']?.startsWith('请委托人提供24万元预付款')).toBe(variant === 'missing');
  expect(Object.values(bodies).join()).not.toContain('合成演示');
  // Each can be saved again, which refuses a source that isn't there.
  for (const { id, body } of artifacts) await store.saveArtifact(matter.id, id, body, false);
});

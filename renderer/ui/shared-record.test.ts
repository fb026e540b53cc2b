/*
 * Checks how one window's record takes in what another window changed, without any storage.
 */
import { expect, test } from 'vitest';
import { withChanges } from './shared-record.ts';

const issue = { text: 'Is the notice valid?' };
const fact = { text: 'Rent was paid.' };
// Each case gives the own record, the other window's before and after, and the result. In the
// third, only b differs between before and after, so the own a stays.
test.each([
  ['what is new there is new here', { a: issue }, {}, { b: fact }, { a: issue, b: fact }],
  ['what was saved there is gone here', { a: issue, b: fact }, { b: fact }, {}, { a: issue }],
  [
    'what was not touched there stays as it was typed here',
    { a: issue },
    { a: fact, b: 1 },
    { a: fact, b: 2 },
    { a: issue, b: 2 },
  ],
  [
    'the order of fields is no change',
    { a: { x: 1, y: 3 } },
    { a: { x: 1, y: 2 } },
    { a: { y: 2, x: 1 } },
    { a: { x: 1, y: 3 } },
  ],
])('of two windows that write: %s', (_, own, from, to, merged) => {
  expect(withChanges(own, from, to)).toEqual(merged);
});

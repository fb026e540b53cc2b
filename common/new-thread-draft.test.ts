/*
 * Checks that a sent question leaves the draft, that words typed behind it stay, and that a
 * different prompt is untouched.
 */
import { expect, test } from 'vitest';
import { wordsSentWith } from './new-thread-draft.ts';

test.each([
  ['Is the notice valid?', { prompt: null }],
  ['Is the notice valid? And who pays?', { prompt: 'And who pays?' }],
  ['Who pays?', {}],
])('of "%s" a sent question leaves nothing but what was written since', (prompt, change) => {
  expect(wordsSentWith({ prompt: 'Is the notice valid?' }, { prompt })).toEqual(change);
});

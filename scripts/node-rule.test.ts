/*
 * Tries versions on both sides of the bounds in `engines` of package.json, so the rows must change
 * with that range.
 */
import { expect, test } from 'vitest';
import rule from './node-rule.cjs';

test.each([
  ['18.20.4', false],
  ['20.18.3', false],
  ['20.19.0', true],
  ['21.7.3', false],
  ['22.11.0', false],
  ['22.12.0', true],
  ['23.0.0', true],
  ['26.1.0', true],
])('Node %s is one that the program runs on: %s', (version, expected) => {
  expect(rule.isSupported(version)).toBe(expected);
});

/*
 * Pins the boundary of the version check: 2.31.0 passes and 2.30.9 throws, a missing patch number
 * is accepted, and text without a version throws like an old one.
 */
import { expect, test } from 'vitest';
import { requireVersion } from './run-git.ts';

test.each([
  ['git version 2.31.0', true],
  ['git version 2.39.5 (Apple Git-154)', true],
  ['git version 3.0', true],
  ['git version 2.30.9.windows.1', false],
  ['git version 1.99.0', false],
  ['something else', false],
])('only a git that obeys what guards a received folder is used: %s', (text, isNewEnough) => {
  const ask = () => requireVersion(text);
  if (isNewEnough) expect(ask).not.toThrow();
  else expect(ask).toThrow('Git 2.31 or newer is needed');
});

/*
 * Checks which folders `moveTargets` offers. The folders 'a' and 'ab' stand side by side because a
 * bare prefix comparison would drop 'ab' when 'a' is moved.
 */
import { expect, test } from 'vitest';
import { moveTargets } from './folder-paths.ts';
import type { Listings } from './use-folder-listings.ts';

const folder = (path: string) => ({ name: path.split('/').at(-1)!, path, kind: 'directory' as const });
const listings: Listings = new Map([
  ['', { entries: [folder('a'), folder('ab'), { name: 'x.txt', path: 'x.txt', kind: 'file' as const }] }],
  ['a', { entries: [folder('a/b')] }],
  ['a/b', { entries: [folder('a/b/c')] }],
]);

// Order counts: the root comes first, then folders as listed.
test.each([
  ['x.txt', ['a', 'ab', 'a/b', 'a/b/c']],
  ['a', ['ab']],
  ['a/b', ['', 'ab']],
  ['a/b/c', ['', 'a', 'ab']],
])('%s can be moved to %s', (path, targets) => {
  expect(moveTargets(listings, path)).toEqual(targets);
});

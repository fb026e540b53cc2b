/*
 * Pins how a unified diff becomes numbered rows and totals, and where a tool's output is searched
 * for one. Each hunk header says how many old and new lines follow, and the expected rows hang on
 * that countdown.
 */
import { expect, test } from 'vitest';
import { countDiffStats, extractDiffFromOutput, parseDiff } from './diff.ts';

/**
 * Packs a row into the first letter of its type, its line number and its content. Removed rows and
 * headers have no number.
 */
const rows = (diff: string) =>
  parseDiff(diff).map(({ type, content, lineNumber }) => `${type[0]}${lineNumber ?? ''}|${content}`);

test('lines that begin with "--" or "++" are changes inside a hunk and file names outside', () => {
  const diff = [
    'diff --git a/x b/x',
    'index 1..2 100644',
    '--- a/x',
    '+++ b/x',
    '@@ -4,3 +4,3 @@ Clause',
    ' Yours faithfully',
    '--- ',
    '+++ signed',
    ' End',
    '--- a/y',
    '+++ b/y',
    '@@ -1 +1 @@',
    '-old',
    '+new',
    '\\ No newline at end of file',
  ].join('\n');
  // New lines count 4, 5, 6; the removed line takes no number. By then both counts of 3 are used
  // up, so "--- a/y" names a file.
  expect(rows(diff)).toEqual([
    'h|@@ -4,3 +4,3 @@ Clause',
    'c4|Yours faithfully',
    'r|-- ',
    'a5|++ signed',
    'c6|End',
    'h|@@ -1 +1 @@',
    'r|old',
    'a1|new',
  ]);
  expect(countDiffStats(diff)).toEqual({ added: 2, removed: 2 });
});

test('an empty line counts within its hunk, the line break that ends the diff does not', () => {
  expect(rows('@@ -1,2 +1,3 @@\n a\n\n+b\n')).toEqual(['h|@@ -1,2 +1,3 @@', 'c1|a', 'c2|', 'a3|b']);
});

test('a header without numbers counts from 0', () => {
  // Without numbers the hunk never runs out, so even the last line break yields a row, c2.
  expect(rows('@@ def f\n+a\n---b\n c\n')).toEqual(['h|@@ def f', 'a0|a', 'r|--b', 'c1|c', 'c2|']);
});

test.each<[string, unknown, string | undefined]>([
  ['a text', '@@ x', '@@ x'],
  ['prose without a diff', 'done', undefined],
  ['its own field first', { diff: 'a', details: { diff: 'b' } }, 'a'],
  ['the details', { details: { diff: 'b' } }, 'b'],
  [
    'the first part that looks like one',
    { content: [{ type: 'text', text: 'ok' }, { type: 'image' }, { type: 'text', text: 'diff --git' }] },
    'diff --git',
  ],
  ['nothing', null, undefined],
])('the diff of an output is %s', (_, output, diff) => {
  expect(extractDiffFromOutput(output)).toBe(diff);
});

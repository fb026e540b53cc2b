import { expect, test } from 'vitest';
import { rowOf } from './table-rows.ts';

const row = (cells: number, text = 'ab') =>
  Array.from({ length: cells }, (_, index) => ({ text, cell: { table: 1, row: 4, column: index + 1 } }));

test('a row is read as one line, and one without end is not looked through for each of its cells', () => {
  const cells = row(8);
  expect(rowOf(cells, 3)).toEqual(cells);
  const endless = row(50_000);
  // Each cell alone: all of them for each would take minutes.
  expect(endless.every((cell, index) => rowOf(endless, index)[0] === cell)).toBe(true);
});

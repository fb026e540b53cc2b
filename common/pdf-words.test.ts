/*
 * Lays signs out on an imagined page and checks into which pieces wordsOf joins them. Signs are
 * passed in the order in which they are drawn, since copies and lines are found by it. Only the
 * text and the line ends are compared, not the places or widths of the pieces.
 */
import { expect, test } from 'vitest';
import type { DrawnSign } from './pdf-signs.ts';
import { wordsOf } from './pdf-words.ts';

/** Letters half as wide as they are high, one beside the other. A blank only leaves its room. */
function drawn(text: string, x: number, y = 700, size = 10): DrawnSign[] {
  // All run to the right, so x is the place along a line and y its height.
  const looks = { way: [1, 0], isInvisible: false, colour: undefined, annotation: undefined } as const;
  return Array.from(text, (sign, index) => ({
    text: sign,
    x: x + (index * size) / 2,
    y,
    width: size / 2,
    size,
    ...looks,
  })).filter((sign) => sign.text !== ' ');
}

/**
 * Places grow to the right, so the last Hebrew letter has to come first.
 */
const turned = (text: string) => Array.from(text).toReversed().join('');
const read = (signs: readonly DrawnSign[]) => wordsOf(signs).map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str));

// The long cell has 18 signs of width 5 and ends at 140, so the sum at 130 lies over its "26". The
// clause number ends at 50 + 4 × 5.5 = 72, only 0.7 before its words.
test.each([
  [
    'Hebrew as it is read, with its numbers',
    drawn(`${turned('(להלן)')} 3.5.2024 ${turned('החוזה מיום')}`, 50),
    ['החוזה מיום 3.5.2024 (להלן)\n'],
  ],
  ['Hebrew whose brackets are named by their look', drawn(`(${turned('להלן')}) 5`, 50), ['5 (להלן)\n']],
  [
    'a line whose beginning had been drawn before',
    [...drawn('Specif', 50), ...drawn('Specifies the rent', 50.2)],
    ['Specifies the rent\n'],
  ],
  [
    'words that are drawn anew behind all others, where they stood first',
    [...drawn('rent 850 due', 50), ...drawn('each month', 50, 680), ...drawn('850', 75.3)],
    ['rent 850 due\n', 'each month\n'],
  ],
  [
    'a sum over the end of a long cell, whose letters may meet',
    [...drawn('bills 186, 187, 26', 50), ...drawn('2406576', 130)],
    ['bills 186, 187, 26 2406576\n'],
  ],
  [
    'dots that lead to a number',
    [
      ...drawn('Rent', 50),
      ...Array.from({ length: 9 }, (_, dot) => drawn('.', 75 + dot * 8)).flat(),
      ...drawn('4', 150),
    ],
    ['Rent ......... 4\n'],
  ],
  [
    'the number of a clause, larger than its words',
    [...drawn('4.1.', 50, 700, 11), ...drawn('If the rent is late', 72.7, 699, 6)],
    ['4.1. ', 'If the rent is late\n'],
  ],
  [
    'a cell of two lines, and none of the next one in the same line',
    [...drawn('Fee', 50), ...drawn('Tax', 50, 688), ...drawn('1,000', 200), ...drawn('200', 200, 688)],
    ['Fee\n', 'Tax\n', '1,000\n', '200\n'],
  ],
])('The words of a page hold %s', (_, signs, expected) => {
  expect(read(signs)).toEqual(expected);
});

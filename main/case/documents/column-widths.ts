/**
 * How a table shares its width among its columns, as parts of 1: each holds its longest word, and long texts get the room
 * that is left. Office programs that are told nothing make all columns equal, and break words in the middle. Widths are
 * those of a Chinese character, which is as wide as it is high; the padding is that of one cell, left and right.
 */
export function columnWidths(rows: readonly (readonly string[])[], tableWidth: number, padding: number): number[] {
  const columns = rows[0]!.map((_, index) => rows.map((row) => row[index] ?? ''));
  const longest = columns.map((texts) => Math.max(...texts.flatMap((text) => text.split('\n')).map(widthOf)));
  const widths = columns.map((texts) => {
    const word = Math.max(...texts.flatMap(wordsOf).map(widthOf), minWidth);
    return Math.max(Math.min(word, maxWord), Math.min(widthOf(texts[0]!), maxHeading));
  });
  const room = Math.max(tableWidth - widths.length * padding, 0);
  // The column that makes the table highest grows, until nothing is broken any more or the room is used up.
  let spare = room - sum(widths);
  for (; spare > step; spare -= step) {
    const lines = widths.map((width, index) => longest[index]! / width);
    const highest = Math.max(...lines);
    if (highest <= 1) break;
    widths[lines.indexOf(highest)]! += step;
  }
  const rest = Math.max(spare, 0) / columns.length;
  const total = sum(widths) + rest * columns.length;
  return widths.map((width) => (((width + rest) / total) * room + padding) / tableWidth);
}

const step = 0.5;
const minWidth = 1.5;
/** What is longer than this may be broken, so that the others keep some room. */
const maxWord = 8;
const maxHeading = 4;

/** Chinese may break after any character, but a few of them look better together. */
function wordsOf(text: string): string[] {
  return (
    text.match(/[\p{Script=Han}\u3000-\u303f\uff00-\uffef]{1,4}|[^\s\p{Script=Han}\u3000-\u303f\uff00-\uffef]+/gu) ?? []
  );
}

function widthOf(text: string): number {
  let width = 0;
  for (const character of text) {
    if (character > '\u2e7f') width += 1;
    else width += /[A-Zm]/.test(character) ? 0.75 : 0.52;
  }
  return width;
}

function sum(widths: readonly number[]): number {
  return widths.reduce((total, width) => total + width, 0);
}

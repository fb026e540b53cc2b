import type { Anchor } from './case.ts';

/**
 * Every cell of a table is a passage of its own, and its sum says nothing without the date beside it. So a row is read,
 * found and quoted as one line.
 */

type Passage = Pick<Anchor, 'text' | 'cell'>;

/** The passages of the row that the one at this place stands in, or that one alone. */
export function rowOf<One extends Passage>(anchors: readonly One[], index: number): readonly One[] {
  const alone = anchors.slice(index, index + 1);
  const cell = alone[0]?.cell;
  if (!cell) return alone;
  let start = index;
  let end = index + 1;
  let length = alone[0]!.text.length;
  const isBeside = (one: One | undefined): boolean => {
    if (one?.cell?.row !== cell.row) return false;
    length += one.text.length;
    return length <= longestRow;
  };
  while (isBeside(anchors[start - 1])) start--;
  while (isBeside(anchors[end])) end++;
  const row = anchors.slice(start, end);
  const isTable = row.some((one) => one.cell!.column !== cell.column);
  // Some contracts stand in a table as a whole: there each paragraph is a passage to be cited.
  return isTable && length <= longestRow ? row : alone;
}

/** A row without end is looked through no further than that. */
const longestRow = 1500;

/** The passages as one line. An empty cell has no passage, and keeps its place. */
export function rowText(row: readonly Passage[]): string {
  if (row.length < 2) return row[0]?.text ?? '';
  const cells: string[] = [];
  for (const { text, cell } of row) {
    const before = cells[cell!.column - 1];
    cells[cell!.column - 1] = (before === undefined ? '' : `${before} `) + text.replace(/\s*\n\s*/g, ' ');
  }
  return cells.join(' | ');
}

import { child } from '../../../common/word-elements.ts';
import { columnWidths } from './column-widths.ts';
import { isWord, named, parseBody } from './docx-text.ts';
import { descendants, startOf, type XmlElement } from './xml.ts';

/** How the tables of our own Word files are measured: in twentieths of a point, letters in half points. */
const textWidth = 9026;
export const cellMargin = 80;

/** Tables of many columns have smaller letters. */
export function letterSize(columns: number): number {
  if (columns >= 7) return 18;
  return columns >= 5 ? 21 : 24;
}

/** The widths of the columns of a table with these texts, its head first. */
export function wordColumns(texts: readonly (readonly string[])[]): number[] {
  const letter = letterSize(texts[0]!.length) * 10;
  const parts = columnWidths(texts, textWidth / letter, (2 * cellMargin) / letter);
  return parts.map((part) => Math.round(part * textWidth));
}

/**
 * Fits the columns of edited tables anew, as if they had been written so. A table whose columns somebody has drawn keeps
 * them.
 */
export function refitTables(before: string, after: string): string {
  if (!after.includes('tblGrid')) return after;
  const old = tablesOf(before);
  return tablesOf(after).reduceRight((source, table, index) => {
    const [was, now] = [old[index], table].map((one) => one && textsOf(one));
    if (!was || !now || JSON.stringify(was) === JSON.stringify(now)) return source;
    const grid = gridOf(table);
    const widths = wordColumns(now);
    if (grid.map(widthOf).join() !== wordColumns(was).join()) return source;
    const sized = [
      ...grid.map((column, place) => ({ element: column, width: widths[place]! })),
      ...rowsOf(table).flatMap((row) =>
        cellsOf(row).flatMap((cell, place) => {
          const element = child(child(cell, 'tcPr'), 'tcW');
          return element && spanOf(cell) === 1 ? [{ element, width: widths[place]! }] : [];
        }),
      ),
    ];
    return sized
      .toSorted((one, other) => other.element.tagEnd - one.element.tagEnd)
      .reduce((text, { element, width }) => {
        const start = startOf(text, element);
        const tag = text.slice(start, element.tagEnd).replace(/(\bw:w=)(["'])[^"']*\2/, `$1$2${width}$2`);
        return text.slice(0, start) + tag + text.slice(element.tagEnd);
      }, source);
  }, after);
}

const tablesOf = (xml: string) => [...descendants(parseBody(xml))].filter((element) => isWord(element, 'tbl'));
const gridOf = (table: XmlElement) => named(child(table, 'tblGrid'), 'gridCol');
const rowsOf = (table: XmlElement) => named(table, 'tr');
const cellsOf = (row: XmlElement) => named(row, 'tc');
const widthOf = ({ attributes }: XmlElement) => Number(attributes['w:w']);
const spanOf = (cell: XmlElement) => Number(child(child(cell, 'tcPr'), 'gridSpan')?.attributes['w:val'] ?? 1);

function textsOf(table: XmlElement): string[][] {
  return rowsOf(table).map((row) =>
    cellsOf(row).flatMap((cell) => {
      const lines = named(cell, 'p').map((paragraph) =>
        [...descendants(paragraph)]
          .filter((element) => isWord(element, 't'))
          .flatMap(({ children }) => children.filter((part) => typeof part === 'string'))
          .join(''),
      );
      return [lines.join('\n'), ...Array<string>(Math.min(spanOf(cell), 100) - 1).fill('')];
    }),
  );
}

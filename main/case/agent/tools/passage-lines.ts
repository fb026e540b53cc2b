import { cite } from '../../../../common/links.ts';
import { type Anchor, type CaseFile, currentVersion } from '../../../../common/case.ts';
import { startOfQuotations } from '../../../../common/paper-sources.ts';
import { searchForm } from '../../../../common/search-text.ts';
import { rowOf, rowText } from '../../../../common/table-rows.ts';

/** A passage as agents read and find it: a row of a table is one. It is cited by the id of its first cell. */
export interface PassageLine {
  anchor: Anchor;
  /** The ordinal of the last passage in it. */
  last: number;
  text: string;
  redline?: string;
}

const known = new WeakMap<readonly Anchor[], readonly PassageLine[]>();

/** Made once: a list of passages never changes. */
function linesOf(anchors: readonly Anchor[]): readonly PassageLine[] {
  let lines = known.get(anchors);
  if (!lines) {
    const made: PassageLine[] = [];
    for (let index = 0; index < anchors.length;) {
      const row = rowOf(anchors, index);
      index += row.length;
      const redline = redlineOf(row);
      made.push({ anchor: row[0]!, last: row.at(-1)!.ordinal, text: rowText(row), ...(redline && { redline }) });
    }
    known.set(anchors, (lines = made));
  }
  return lines;
}

export function redlineOf(row: readonly Anchor[]): string | undefined {
  return row.flatMap(({ redline }) => redline ?? []).join('；') || undefined;
}

const prepared = new WeakMap<readonly PassageLine[], { name: string; texts: readonly string[] }>();

/** Each line with what was taken out of it and its document's names behind it, ready to be searched. */
export function searchableTexts(lines: readonly PassageLine[], name: string): readonly string[] {
  let known = prepared.get(lines);
  if (known?.name !== name) {
    known = { name, texts: lines.map(({ text, redline = '' }) => searchForm(text + redline + name)) };
    prepared.set(lines, known);
  }
  return known.texts;
}

const ownLines = new WeakMap<readonly Anchor[], readonly PassageLine[]>();

/**
 * The lines of a paper. In one that was written in the case, the quotations at its end are left out, since they may have
 * been replaced in the papers that they come from, and a number says which passage it stands for.
 */
export function paperLines(
  anchors: readonly Anchor[],
  file: CaseFile | undefined,
  version = file && currentVersion(file),
): readonly PassageLine[] {
  const lines = linesOf(anchors);
  const sources = (file?.role !== 'material' && version?.sources) || [];
  if (sources.length === 0) return lines;
  let own = ownLines.get(anchors);
  if (!own) {
    const end = startOfQuotations(lines);
    const named = (text: string) =>
      text.replace(/\[(\d{1,4})\]/g, (number, digits: string) => {
        const id = sources[Number(digits) - 1];
        return id === undefined ? number : cite(id);
      });
    own = end < 0 ? lines : lines.slice(0, end).map((line) => ({ ...line, text: named(line.text) }));
    ownLines.set(anchors, own);
  }
  return own;
}

/** A line's text with what is only offered in it: without that, it passes for what was agreed. */
export const withRedline = (text: string, redline: string | undefined) =>
  redline === undefined ? text : `${text}〔尚未接受的修订：${redline}〕`;

/**
 * What a reader sees of a passage's place, and what its text doesn't say: a page, a remark's author, and the number that Word
 * counts. Without a sign it would be quoted with the text, where it isn't found, and written before a new clause, where it
 * would stand twice.
 */
export function placeOf({ label }: Anchor): string {
  const place = label.replace(/^第 \d+ (?:段 · |[段行]$)/, '');
  return place === '' ? '' : `〔${place}〕`;
}

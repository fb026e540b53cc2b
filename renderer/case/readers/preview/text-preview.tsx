/*
 * Draws a plain text as a column of separately laid out parts. The base64 data becomes lines, the
 * lines become parts, and the line that the passage names is wrapped in a mark, which the
 * scrolling code then looks up in the page. One layout effect follows scrolling and selection for
 * as long as the view stands.
 */
import { memo, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useStableCallback } from '../../../ui/use-stable-callback.ts';
import { followSelection, markedText } from './follow-selection.ts';
import { keepLine } from './keep-line.ts';
import { keepPlace, showInMiddle } from './keep-place.ts';
import type { ViewProps } from './previewed-file.ts';
import { findLine, linesOf, partsOf, type TextPart } from './text-lines.ts';
import { reasons, Unreadable } from './unreadable.ts';

/**
 * One shared array, as a new one at each drawing would make the parts be worked out again.
 */
const noLines: readonly string[] = [];

/** A text as it is written: without tables, pictures or headings. */
export function TextPreview({ preview, position, passage, ...host }: ViewProps) {
  const area = useRef<HTMLDivElement>(null);
  const read = useMemo(() => linesOf(Uint8Array.fromBase64(preview.data)), [preview.data]);
  const lines = read ?? noLines;
  const parts = useMemo(() => partsOf(lines), [lines]);
  // An index from 0, or undefined where no line says the same; then no mark is drawn and
  // showPassage reports it.
  const cited = useMemo(
    () => (passage?.text ? findLine(lines, passage.text, passage.ordinal) : undefined),
    [lines, passage],
  );
  const onPosition = useStableCallback(host.onPosition);
  const onFailure = useStableCallback(host.onFailure);
  useLayoutEffect(() => {
    if (!read) onFailure(new Unreadable(reasons.tooMuch));
  }, [read, onFailure]);
  const tellMarked = useStableCallback((selection: Selection, sheet: Node) => {
    const text = markedText(selection);
    // With nothing marked the ordinal is 0, which finds no anchor, so none is passed on.
    const ordinal = text === '' ? 0 : ordinalOf(selection, sheet);
    // The counted passage is named only if its own text holds the marked words; marking across two
    // passages usually passes on the text alone.
    const isThere = preview.document.anchors?.[ordinal - 1]?.text.includes(text);
    host.onSelection(text, 'Selected text', ...(isThere ? [ordinal] : []));
  });

  const showPassage = useStableCallback(() => {
    const mark = area.current?.querySelector('mark');
    if (mark && area.current) showInMiddle(area.current, mark);
    else if (passage?.text) host.onAnchorMissing();
  });
  // The kept position comes first, so that a cited line, if there is one, has the last word.
  const begin = useStableCallback(() => {
    if (area.current) area.current.scrollTop = position;
    showPassage();
  });

  useLayoutEffect(() => {
    const box = area.current;
    if (!box) return;
    const stopPlace = keepPlace({ box, scroller: box, begin, onPosition });
    const stopLine = keepLine(box);
    const stopSelection = followSelection(box, (selection) => tellMarked(selection, box));
    return () => {
      stopPlace();
      stopLine();
      stopSelection();
    };
  }, [begin, onPosition, tellMarked]);

  // Compared by identity: the passage given at first is left to begin, and a new object scrolls
  // again even if it names the same line.
  const asked = useRef(passage);
  useEffect(() => {
    if (asked.current !== passage) showPassage();
    asked.current = passage;
  }, [passage, showPassage]);

  return (
    <div ref={area} className="sheet-scroll" role="document" aria-label={preview.file.name} tabIndex={0}>
      <div className="text-sheet">
        {parts.map((part) => (
          <DrawnPart
            key={`${part.from} ${part.piece?.[0]}`}
            lines={lines}
            part={part}
            cited={cited !== undefined && cited >= part.from && cited < part.to ? cited : undefined}
          />
        ))}
      </div>
    </div>
  );
}

/** In which passage the marked words begin: each line that isn't blank is one. */
function ordinalOf(selection: Selection, sheet: Node): number {
  // Counts in the text from the top of the sheet to where the marking begins. The last piece is
  // left out, being the start of the marked line itself: for "A", a blank line, "B" and a marking
  // in "C", two written lines come before, so the ordinal is 3.
  const before = document.createRange();
  before.setStart(sheet, 0);
  const { startContainer, startOffset } = selection.getRangeAt(0);
  before.setEnd(startContainer, startOffset);
  const lines = before.toString().split('\n');
  return lines.slice(0, -1).filter((line) => line.trim() !== '').length + 1;
}

interface DrawnPartProps {
  lines: readonly string[];
  part: TextPart;
  /**
   * Set only for the part that holds the line, so that memo redraws just the parts that gain or
   * lose the mark.
   */
  cited: number | undefined;
}

const DrawnPart = memo(function DrawnPart({ lines, part: { from, to, piece, height }, cited }: DrawnPartProps) {
  // Holds the room of a part not laid out yet, 200 lines' height for 200 lines; "auto" prefers the
  // size it last had.
  const style = { containIntrinsicHeight: `auto ${height}lh` };
  if (piece) {
    // A line of 25,000 letters comes as three pieces, each marked if the line is cited. Only the
    // last adds the line end, or ordinalOf would count one line as three.
    const cut = lines[from]!.slice(...piece);
    return (
      <pre style={style}>
        {cited === undefined ? cut : <mark>{cut}</mark>}
        {piece[1] === lines[from]!.length && '\n'}
      </pre>
    );
  }
  const text = (start: number, end: number) =>
    lines
      .slice(start, end)
      .map((line) => `${line}\n`)
      .join('');
  return (
    <pre style={style}>
      {cited === undefined ? (
        text(from, to)
      ) : (
        <>
          {text(from, cited)}
          <mark>{lines[cited]}</mark>
          {`\n${text(cited + 1, to)}`}
        </>
      )}
    </pre>
  );
});

import { memo, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useStableCallback } from '../../../ui/use-stable-callback.ts';
import { followSelection, markedText } from './follow-selection.ts';
import { keepLine } from './keep-line.ts';
import { keepPlace, showInMiddle } from './keep-place.ts';
import type { ViewProps } from './previewed-file.ts';
import { findLine, linesOf } from './text-lines.ts';
import { reasons, Unreadable } from './unreadable.ts';

/** Only parts in view are laid out, so that a long log opens as fast as a note. */
const linesOfPart = 200;
const noLines: readonly string[] = [];

/** A text as it is written: without tables, pictures or headings. */
export function TextPreview({ preview, position, passage, ...host }: ViewProps) {
  const area = useRef<HTMLDivElement>(null);
  const read = useMemo(() => linesOf(Uint8Array.fromBase64(preview.data)), [preview.data]);
  const lines = read ?? noLines;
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
    const ordinal = text === '' ? 0 : ordinalOf(selection, sheet);
    const isThere = preview.document.anchors?.[ordinal - 1]?.text.includes(text);
    host.onSelection(text, 'Selected text', ...(isThere ? [ordinal] : []));
  });

  const showPassage = useStableCallback(() => {
    const mark = area.current?.querySelector('mark');
    if (mark && area.current) showInMiddle(area.current, mark);
    else if (passage?.text) host.onAnchorMissing();
  });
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

  const asked = useRef(passage);
  useEffect(() => {
    if (asked.current !== passage) showPassage();
    asked.current = passage;
  }, [passage, showPassage]);

  const parts = Array.from({ length: Math.ceil(lines.length / linesOfPart) }, (_, index) => index * linesOfPart);
  return (
    <div ref={area} className="sheet-scroll" role="document" aria-label={preview.file.name} tabIndex={0}>
      <div className="text-sheet">
        {parts.map((from) => (
          <TextPart
            key={from}
            lines={lines}
            from={from}
            cited={cited !== undefined && cited >= from && cited < from + linesOfPart ? cited : undefined}
          />
        ))}
      </div>
    </div>
  );
}

/** In which passage the marked words begin: each line that isn't blank is one. */
function ordinalOf(selection: Selection, sheet: Node): number {
  const before = document.createRange();
  before.setStart(sheet, 0);
  const { startContainer, startOffset } = selection.getRangeAt(0);
  before.setEnd(startContainer, startOffset);
  const lines = before.toString().split('\n');
  return lines.slice(0, -1).filter((line) => line.trim() !== '').length + 1;
}

interface TextPartProps {
  lines: readonly string[];
  from: number;
  cited: number | undefined;
}

const TextPart = memo(function TextPart({ lines, from, cited }: TextPartProps) {
  const to = Math.min(from + linesOfPart, lines.length);
  const text = (start: number, end: number) =>
    lines
      .slice(start, end)
      .map((line) => `${line}\n`)
      .join('');
  return (
    <pre style={{ containIntrinsicHeight: `auto ${to - from}lh` }}>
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

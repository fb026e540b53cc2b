import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useStableCallback } from './use-stable-callback.ts';

/** Drawn above and below the rows in view, so that a turn of the wheel shows no gap. */
const MORE_ROWS = 12;

interface RowsInViewProps {
  /** Selects the element around the rows that scrolls them, perhaps with other things beside them. */
  scroller: string;
  count: number;
  /** In pixels. */
  rowHeight: number;
  /** With a key for each. */
  children: (index: number) => ReactNode;
}

/**
 * Any number of rows of one height. Only those in view are drawn, and the one that has the keyboard, which would lose its
 * place with it.
 */
export function RowsInView({ scroller, count, rowHeight, children }: RowsInViewProps) {
  const place = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState({ first: 0, end: 2 * MORE_ROWS, focused: -1 });

  const draw = (top: number, end: number) =>
    setDrawn({
      first: Math.max(0, top - MORE_ROWS),
      end: end + MORE_ROWS,
      focused: focusedRow(place.current, rowHeight),
    });

  const look = useStableCallback((event?: Event) => {
    const rows = place.current;
    const area = rows?.closest(scroller);
    // Nobody sees a hidden list, which stands at its beginning.
    if (!rows || !area?.clientHeight) return;
    const top = Math.floor((area.getBoundingClientRect().top - rows.getBoundingClientRect().top) / rowHeight);
    const end = top + Math.ceil(area.clientHeight / rowHeight) + 1;
    if (end <= 0 || top >= count) return;
    // Drawn again only when the margin runs out.
    const isAboveThere = drawn.first <= Math.max(0, top - MORE_ROWS / 2);
    if (isAboveThere && drawn.end >= Math.min(count, end + MORE_ROWS / 2)) return;
    // What the user scrolls is drawn before the frame is painted; what happens while React draws is anyway.
    if (event?.isTrusted) flushSync(() => draw(top, end));
    else draw(top, end);
  });
  /** The row that a key leads to has to be there when the list looks for it. */
  const drawTarget = useStableCallback(({ key }: KeyboardEvent) => {
    const at = focusedRow(place.current, rowHeight);
    const next = at < 0 ? undefined : { ArrowDown: at + 1, ArrowUp: at - 1 }[key];
    const target = next ?? { Home: 0, End: count - 1 }[key];
    if (target === undefined || target < 0 || target >= count) return;
    if (target < drawn.first || target >= drawn.end) flushSync(() => draw(target, target + 1));
  });

  // What is drawn for a key isn't in view yet: only what is drawn around the rows can have moved them.
  useLayoutEffect(() => look(), [look, children]);
  useLayoutEffect(() => {
    const area = place.current?.closest<HTMLElement>(scroller);
    if (!area) return undefined;
    const sizes = new ResizeObserver(() => look());
    sizes.observe(area);
    area.addEventListener('scroll', look);
    area.addEventListener('keydown', drawTarget, { capture: true });
    return () => {
      sizes.disconnect();
      area.removeEventListener('scroll', look);
      area.removeEventListener('keydown', drawTarget, { capture: true });
    };
  }, [scroller, look, drawTarget]);

  const end = Math.min(drawn.end, count);
  const indexes = Array.from({ length: end - Math.min(drawn.first, end) }, (_, index) => drawn.first + index);
  if (drawn.focused >= 0 && drawn.focused < drawn.first) indexes.unshift(drawn.focused);
  else if (drawn.focused >= end && drawn.focused < count) indexes.push(drawn.focused);
  return (
    <div ref={place} style={{ height: count * rowHeight }}>
      {indexes.flatMap((index, position) => {
        const missing = index - (indexes[position - 1] ?? -1) - 1;
        const gap = <div key={`gap ${position && 'below'}`} style={{ height: missing * rowHeight }} />;
        return missing > 0 ? [gap, children(index)] : [children(index)];
      })}
    </div>
  );
}

/** Which of the rows has the keyboard, or -1. */
function focusedRow(rows: HTMLElement | null, rowHeight: number): number {
  let row = document.activeElement;
  if (!rows || row === rows || !rows.contains(row)) return -1;
  while (row?.parentElement && row.parentElement !== rows) row = row.parentElement;
  return row ? Math.round((row.getBoundingClientRect().top - rows.getBoundingClientRect().top) / rowHeight) : -1;
}

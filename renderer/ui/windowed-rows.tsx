import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useOneTabStop } from './one-tab-stop.ts';

/** `--row` of the style sheets. */
const ROW_HEIGHT = 28;
/** Drawn above and below the rows in view, so that a turn of the wheel shows no gap. */
const MORE_ROWS = 12;

interface WindowedRowsProps {
  /** What can be reached by the keys. */
  rowSelector: string;
  count: number;
  /** The row that comes into view when it is another one than before. */
  shown?: number | undefined;
  children: (index: number) => ReactNode;
}

/** A scrolling list of any length in rows of one height: only those in view are drawn. */
export function WindowedRows({ rowSelector, count, shown = -1, children }: WindowedRowsProps) {
  const list = useRef<HTMLDivElement>(null);
  useOneTabStop(list, rowSelector);
  const [view, setView] = useState({ first: 0, end: 2 * MORE_ROWS });
  const drawn = useRef(view);

  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    const look = () => {
      const top = Math.floor(element.scrollTop / ROW_HEIGHT);
      const end = top + Math.ceil(element.clientHeight / ROW_HEIGHT);
      // Drawn again only when the margin runs out.
      if (top - MORE_ROWS / 2 > drawn.current.first && end + MORE_ROWS / 2 < drawn.current.end) return;
      drawn.current = { first: Math.max(0, top - MORE_ROWS), end: end + MORE_ROWS };
      setView(drawn.current);
    };
    const sizes = new ResizeObserver(look);
    sizes.observe(element);
    element.addEventListener('scroll', look);
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', look);
    };
  }, []);

  useLayoutEffect(() => {
    const element = list.current;
    if (!element || shown < 0) return;
    const top = shown * ROW_HEIGHT;
    const lowest = top + ROW_HEIGHT - element.clientHeight;
    element.scrollTo({ top: Math.min(top, Math.max(lowest, element.scrollTop)) });
  }, [shown]);

  const first = Math.min(view.first, count);
  const end = Math.min(view.end, count);
  return (
    <div ref={list} className="windowed">
      <div style={{ height: count * ROW_HEIGHT, paddingTop: first * ROW_HEIGHT }}>
        {Array.from({ length: end - first }, (_, index) => children(first + index))}
      </div>
    </div>
  );
}

import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { useOneTabStop } from './one-tab-stop.ts';
import { RowsInView } from './rows-in-view.tsx';

/** `--row` of the style sheets. */
export const ROW_HEIGHT = 28;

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

  useLayoutEffect(() => {
    const element = list.current;
    if (!element || shown < 0) return;
    const top = shown * ROW_HEIGHT;
    const lowest = top + ROW_HEIGHT - element.clientHeight;
    element.scrollTo({ top: Math.min(top, Math.max(lowest, element.scrollTop)) });
  }, [shown]);

  return (
    <div ref={list} className="windowed">
      <RowsInView scroller=".windowed" count={count} rowHeight={ROW_HEIGHT}>
        {children}
      </RowsInView>
    </div>
  );
}

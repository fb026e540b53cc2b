import { memo, useLayoutEffect, useRef, useState } from 'react';
import type { RowDrawing } from './row-drawing.ts';
import { estimateTimelineItemHeight } from './row-heights.ts';
import { TimelineItem, type TimelineItemProps } from './timeline-item.tsx';

export interface MeasuredTimelineItemProps extends TimelineItemProps {
  /** One of several steps of the agent, which stand closer together. */
  joinsNext?: boolean | undefined;
  /** The row's place in a virtualised list. */
  top?: number | undefined;
  onHeightChange: (id: string, height: number) => void;
  /** Decides when the rows of a long list are drawn. */
  drawing?: RowDrawing | undefined;
}

/** A row of the timeline. It tells its height, and that again whenever it changes. */
export const MeasuredTimelineItem = memo(function MeasuredTimelineItem(props: MeasuredTimelineItemProps) {
  const { top, onHeightChange, drawing, joinsNext, ...row } = props;
  const { id } = row.item;
  const element = useRef<HTMLDivElement>(null);
  const [state, setState] = useState(() => drawing?.stateOf(id) ?? 'drawn');
  const isWaiting = state === 'waiting';

  useLayoutEffect(() => (isWaiting ? drawing?.onTurn(id, setState) : undefined), [drawing, id, isWaiting]);
  useLayoutEffect(() => {
    if (isWaiting || !element.current) return undefined;
    return observeHeight(element.current, (height) => onHeightChange(id, height));
  }, [id, isWaiting, onHeightChange]);

  const style = isWaiting ? { height: estimateTimelineItemHeight(row.item) } : top === undefined ? undefined : { top };
  return (
    <div
      ref={element}
      data-message-id={id}
      className={`timeline-row is-${state}${joinsNext ? ' joins-next' : ''}`}
      style={style}
    >
      {!isWaiting && <TimelineItem {...row} />}
    </div>
  );
}, isSameRow);

/** An opened tool call changes the set of open ones for all rows, but only one of them has to be drawn again. */
function isSameRow(before: MeasuredTimelineItemProps, after: MeasuredTimelineItemProps): boolean {
  const names = Object.keys(after) as (keyof MeasuredTimelineItemProps)[];
  return names.every(
    (name) =>
      before[name] === after[name] || (name === 'expandedToolCallIds' && isExpanded(before) === isExpanded(after)),
  );
}

function isExpanded({ item, expandedToolCallIds }: TimelineItemProps): boolean {
  return item.kind === 'tool' && Boolean(expandedToolCallIds?.has(item.callId));
}

const heightListeners = new WeakMap<Element, (height: number) => void>();

/** One observer for all rows: thousands of them would cost more than the rows themselves. */
const heightObserver = new ResizeObserver((entries) => {
  for (const { target } of entries) heightListeners.get(target)?.(target.getBoundingClientRect().height);
});

function observeHeight(element: Element, listener: (height: number) => void): () => void {
  listener(element.getBoundingClientRect().height);
  heightListeners.set(element, listener);
  heightObserver.observe(element);
  return () => heightObserver.unobserve(element);
}

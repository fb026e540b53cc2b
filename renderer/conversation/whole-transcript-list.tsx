/*
 * Renders all rows of a transcript, grouped in blocks that share one RowDrawing object, which the
 * parent also gets through the ref. On mount the reading place is restored before the drawing
 * starts on the scroll pane; on unmount the place is read before the drawing stops. The pane is
 * the parent element of the list, so the list has to stand directly inside it.
 */
import { memo, useImperativeHandle, useLayoutEffect, useRef, useState, type Ref } from 'react';
import { readingPlace, returnToPlace } from './keep-place.ts';
import { RowDrawing } from './row-drawing.ts';
import { messageIndexes, type TimelineBlock } from './timeline-model.ts';
import { transcriptRow, type TimelineRowsProps, type TranscriptListProps } from './transcript-rows.ts';

interface WholeTranscriptListProps extends TranscriptListProps {
  blocks: readonly TimelineBlock[];
  ref: Ref<RowDrawing>;
  /** Rows that nobody has seen yet are drawn without delay, since their text is wanted. */
  isUrgent: boolean;
}

/** The list with every row in the page, where it can be searched and selected. */
export function WholeTranscriptList({ blocks, items, placeRef, ref, isUrgent, ...rows }: WholeTranscriptListProps) {
  // Made once, from the items of the first render; a later items array does not replace it.
  const [drawing] = useState(() => new RowDrawing(items));
  const element = useRef<HTMLDivElement>(null);
  useImperativeHandle(ref, () => drawing, [drawing]);

  useLayoutEffect(() => {
    const pane = element.current?.parentElement;
    if (!pane) return undefined;
    returnToPlace(pane, placeRef.current);
    const stop = drawing.start(pane);
    return () => {
      placeRef.current = readingPlace(pane);
      stop();
    };
  }, [drawing, placeRef]);

  useLayoutEffect(() => drawing.setUrgent(isUrgent), [drawing, isUrgent]);

  // Keys by position let a growing block keep its component. The items and placeRef are taken out
  // of the rows' props above, so a new items array alone doesn't make the memoized blocks render
  // again.
  return (
    <div ref={element} className="timeline">
      {blocks.map((block, index) => (
        <TranscriptBlock key={index} {...rows} block={block} drawing={drawing} />
      ))}
    </div>
  );
}

interface TranscriptBlockProps extends TimelineRowsProps {
  block: TimelineBlock;
  drawing: RowDrawing;
}

/** An answer that grows changes only the last block. */
const TranscriptBlock = memo(function TranscriptBlock({ block, drawing, ...rows }: TranscriptBlockProps) {
  const { items, next, messagesBefore } = block;
  const element = useRef<HTMLDivElement>(null);
  // React runs the effects of children first, so on mount the blocks are watched before the list
  // calls start.
  useLayoutEffect(() => drawing.watchBlock(element.current!), [drawing]);
  // The count goes on from the blocks before, and next stands in as the follower of the block's
  // last row.
  const indexes = messageIndexes(items, messagesBefore);
  return (
    <div ref={element} className="timeline-block">
      {items.map((item, index) =>
        transcriptRow(item, rows, {
          drawing,
          next: items[index + 1] ?? next,
          sourceMessageIndex: indexes[index],
        }),
      )}
    </div>
  );
});

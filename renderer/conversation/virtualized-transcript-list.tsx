/*
 * Draws a transcript as one container of the full height and puts only the rows in view, with a
 * margin of OVERSCAN_PX on both sides, into the page. Heights come from a shared store; a new
 * version of it leads to a new layout, from which the container's height, the offsets and the
 * range of drawn rows follow. The layout effects depend on the order they are written in: keep the
 * read row in place, restore the reading place, read the viewport, report a changed height. The
 * list takes its parent element as the scroll pane, so it has to stand directly inside it.
 */
import { memo, useLayoutEffect, useRef, useState, useSyncExternalStore, type RefObject } from 'react';
import { flushSync } from 'react-dom';
import { OVERSCAN_PX, TIMELINE_NEAR_BOTTOM_PX } from './display.ts';
import type { DisplayTimelineItem } from './display-items.ts';
import { readingPlace, scrollPaneTo } from './keep-place.ts';
import { messageIndexes } from './timeline-model.ts';
import { findEndIndex, findStartIndex, layOutRows } from './timeline-window.ts';
import { transcriptRow, type TranscriptListProps } from './transcript-rows.ts';

interface VirtualizedTranscriptListProps extends TranscriptListProps {
  /** Draws rows whose height is unknown wherever they are, until none is left. */
  measuresAll: boolean;
  onContentHeightChange?: ((change: { wasAtBottom: boolean }) => void) | undefined;
}

/** The list with only the rows near the view in the page. */
export const VirtualizedTranscriptList = memo(function VirtualizedTranscriptList(
  props: VirtualizedTranscriptListProps,
) {
  const { measuresAll, onContentHeightChange, ...list } = props;
  const { items, heights: rowHeights, placeRef } = list;
  // The returned version is not used; the subscription alone brings a new render, and with it a
  // new layout, when a height becomes known.
  useSyncExternalStore(rowHeights.subscribe, rowHeights.getVersion);
  const { heights, offsets, totalHeight } = layOutRows(items, rowHeights);
  const element = useRef<HTMLDivElement>(null);

  // The layout of the last commit, which the effect below compares with the one just drawn.
  const layout = useRef({ items, heights, offsets });
  useLayoutEffect(() => {
    const pane = element.current?.parentElement;
    const before = layout.current;
    layout.current = { items, heights, offsets };
    // Rows above may turn out to have another height than expected, which must not move what is read.
    if (pane && before.offsets !== offsets)
      scrollPaneTo(pane, pane.scrollTop + shiftOfView(pane, before, layout.current));
  });
  // Runs on mount. A saved message gets back its distance from the upper edge: a list top of 20, a
  // row offset of 900 and a viewportY of 50 scroll to 870. A message that is no longer in the list
  // leaves the pane where it is.
  useLayoutEffect(() => {
    const pane = element.current?.parentElement;
    if (!pane) return undefined;
    const place = placeRef.current;
    if (place === 'end') scrollPaneTo(pane, pane.scrollHeight);
    else if (place) {
      const row = layout.current.items.findIndex((item) => item.id === place.messageId);
      if (row >= 0) scrollPaneTo(pane, element.current!.offsetTop + layout.current.offsets[row]! - place.viewportY);
    }
    return () => {
      // Uses the pane found on mount, since the ref to the element may be cleared by the time this
      // runs.
      placeRef.current = readingPlace(pane);
    };
  }, [placeRef]);

  // Called below the effect that restores the place, so that its first reading has the restored
  // scroll position.
  const viewport = useViewport(element);
  const previousTotal = useRef(0);
  useLayoutEffect(() => {
    const previous = previousTotal.current;
    if (previous === totalHeight) return;
    previousTotal.current = totalHeight;
    const pane = element.current?.parentElement;
    // Measured with the previous total, because the container has its new height by now: 1000
    // before, scrolled to 580 in a pane of 400, leaves 20. The first height counts as not at the
    // bottom, since previous is 0 then.
    const left = pane ? previous - pane.scrollTop - pane.clientHeight : Infinity;
    onContentHeightChange?.({ wasAtBottom: previous > 0 && left < TIMELINE_NEAR_BOTTOM_PX });
  }, [totalHeight, onContentHeightChange]);

  const start = findStartIndex(offsets, heights, Math.max(0, viewport.top - OVERSCAN_PX));
  const end = findEndIndex(offsets, viewport.top + viewport.height + OVERSCAN_PX);
  const indexes = messageIndexes(items);
  const rows = items.map((item, index) => {
    // With measuresAll, a row outside the range is drawn until rowHeights has its id, and then
    // drops out again.
    const isDrawn = (index >= start && index < end) || (measuresAll && !rowHeights.has(item.id));
    return (
      isDrawn &&
      transcriptRow(item, list, { top: offsets[index], next: items[index + 1], sourceMessageIndex: indexes[index] })
    );
  });
  return (
    <div ref={element} className="timeline is-virtualized" style={{ height: totalHeight }}>
      {rows}
    </div>
  );
});

/**
 * The arrays run in parallel: heights[i] and offsets[i] belong to items[i].
 */
interface PlacedRows {
  items: readonly DisplayTimelineItem[];
  heights: readonly number[];
  offsets: readonly number[];
}

/** How far the row at the upper edge of the view has moved inside the list. */
function shiftOfView(pane: HTMLElement, before: PlacedRows, after: PlacedRows): number {
  // The row is found again by its id, first at its old index, which spares a search when nothing
  // was put in before it. If the rows above it grow from 300 to 340, its offset does too, and the
  // view has to follow by 40. A row that is gone asks for no shift.
  const first = findStartIndex(before.offsets, before.heights, pane.scrollTop);
  const id = before.items[first]?.id;
  const now = after.items[first]?.id === id ? first : after.items.findIndex((item) => item.id === id);
  return now < 0 ? 0 : after.offsets[now]! - before.offsets[first]!;
}

/** The visible part of the pane that holds the list. */
function useViewport(list: RefObject<HTMLElement | null>): { top: number; height: number } {
  const [viewport, setViewport] = useState({ top: 0, height: 0 });
  useLayoutEffect(() => {
    const pane = list.current?.parentElement;
    if (!pane) return undefined;
    const read = () =>
      setViewport((held) => {
        const { scrollTop: top, clientHeight: height } = pane;
        // Handing back the held object lets React skip the render when neither value has changed.
        return held.top === top && held.height === height ? held : { top, height };
      });
    read();
    const observer = new ResizeObserver(read);
    observer.observe(pane);
    // At once, or the rows that come into view would be missing for a frame.
    const readNow = () => flushSync(read);
    pane.addEventListener('scroll', readNow, { passive: true });
    return () => {
      observer.disconnect();
      pane.removeEventListener('scroll', readNow);
    };
  }, [list]);
  return viewport;
}

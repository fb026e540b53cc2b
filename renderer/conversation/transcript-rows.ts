import { createElement, type ReactElement, type RefObject } from 'react';
import type { DisplayTimelineItem } from './display-items.ts';
import type { ReadingPlace } from './keep-place.ts';
import { MeasuredTimelineItem, type MeasuredTimelineItemProps } from './measured-timeline-item.tsx';
import type { RowHeights } from './row-heights.ts';
import type { TimelineItemActions } from './timeline-item.tsx';

/** What all rows of a timeline share. */
export interface TimelineRowsProps extends TimelineItemActions {
  heights: RowHeights;
  expandedToolCallIds: ReadonlySet<string>;
}

/** What both forms of the list need: all rows in the page, or only those near the view. */
export interface TranscriptListProps extends TimelineRowsProps {
  items: readonly DisplayTimelineItem[];
  /** Where the reader was when one form gave way to the other. */
  placeRef: RefObject<ReadingPlace>;
}

interface RowPosition extends Pick<MeasuredTimelineItemProps, 'top' | 'drawing' | 'sourceMessageIndex'> {
  next: DisplayTimelineItem | undefined;
}

export function transcriptRow(item: DisplayTimelineItem, rows: TimelineRowsProps, position: RowPosition): ReactElement {
  const { next, ...place } = position;
  const isAnswer = item.kind === 'message' && item.role === 'assistant';
  return createElement(MeasuredTimelineItem, {
    key: item.id,
    item,
    ...place,
    joinsNext: item.kind === 'tool' && next?.kind === 'tool',
    onHeightChange: rows.heights.record,
    expandedToolCallIds: rows.expandedToolCallIds,
    onToggleToolCall: rows.onToggleToolCall,
    onViewFileInDiff: rows.onViewFileInDiff,
    onOpenWorkspaceFile: rows.onOpenWorkspaceFile,
    onRevealWorkspaceFile: rows.onRevealWorkspaceFile,
    onOpenProviders: rows.onOpenProviders,
    // Forking comes and goes with every run, and only answers offer it: the other rows needn't be drawn again.
    onForkFromMessage: isAnswer ? rows.onForkFromMessage : undefined,
  });
}

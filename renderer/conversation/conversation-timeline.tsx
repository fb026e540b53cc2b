import {
  memo,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  type FocusEvent,
} from 'react';
import type { TranscriptItem } from '../../common/transcript.ts';
import { useI18n } from '../ui/i18n.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { copyWithoutStyles } from '../ui/copied-text.ts';
import type { DisplayTimelineItem } from './display-items.ts';
import { ROW_GAP_PX, SCROLL_TO_PADDING_PX, VIRTUALIZATION_THRESHOLD } from './display.ts';
import {
  distanceFromPaneTop,
  findRow,
  keepPlaceIn,
  PlaceKeeper,
  scrollPaneTo,
  scrollSmoothly,
  type ReadingPlace,
} from './keep-place.ts';
import type { RowDrawing } from './row-drawing.ts';
import { RowHeights } from './row-heights.ts';
import { ThreadSearchBar } from './thread-search-bar.tsx';
import { TimelineContextRail } from './timeline-context-rail.tsx';
import type { TimelineItemActions } from './timeline-item.tsx';
import { useExpandedToolCalls, useHeldTranscript, useIsVirtualized, useTimelineModel } from './timeline-state.ts';
import { TranscriptEmptyState, TranscriptSkeleton } from './transcript-placeholders.tsx';
import type { TranscriptListProps } from './transcript-rows.ts';
import type { ThreadSearch } from './use-thread-search.ts';
import { VirtualizedTranscriptList } from './virtualized-transcript-list.tsx';
import { WholeTranscriptList } from './whole-transcript-list.tsx';

export interface ConversationTimelineProps extends Omit<TimelineItemActions, 'onToggleToolCall'> {
  transcript: readonly TranscriptItem[];
  isTranscriptLoading: boolean;
  timelinePaneRef: RefObject<HTMLDivElement | null>;
  timelinePaneElementRef?: ((pane: HTMLDivElement | null) => void) | undefined;
  /** Asks for true heights of all rows; `onDisableVirtualizationReady` tells that they are there. */
  disableVirtualization?: boolean | undefined;
  onDisableVirtualizationReady?: (() => void) | undefined;
  onTimelineScroll?: (() => void) | undefined;
  /** Something in it is pressed, with the mouse or by a key. */
  onPress?: ((target: EventTarget) => void) | undefined;
  onTimelineScrollIntent?: ((options?: { navigation?: boolean; upwards?: boolean }) => void) | undefined;
  threadSearch: ThreadSearch;
  showJumpToLatest?: boolean | undefined;
  onJumpToLatest?: (() => void) | undefined;
  onContentHeightChange?: ((change: { wasAtBottom: boolean }) => void) | undefined;
  promptRailVisible?: boolean | undefined;
  /** Stands at the left edge of the prompt rail. */
  promptResizeHandle?: ReactNode;
}

/** Below that the title follows the scrolling. Further on nothing of it changes, and an answer that grows costs it no work. */
const TITLE_LEFT_PX = 60;

/** The pane in which a thread is read. Where it scrolls when something changes is for `useTimelineScroll` to say. */
export const ConversationTimeline = memo(function ConversationTimeline(props: ConversationTimelineProps) {
  const { isTranscriptLoading, timelinePaneRef, timelinePaneElementRef, threadSearch } = props;
  const { disableVirtualization = false, promptRailVisible = true, onTimelineScroll, onTimelineScrollIntent } = props;
  const { t } = useI18n();
  const [transcript, holdTranscript] = useHeldTranscript(props.transcript, timelinePaneRef);
  const model = useTimelineModel(transcript);
  const [heights] = useState(() => new RowHeights());
  const [expandedToolCallIds, toggleToolCall] = useExpandedToolCalls(transcript);
  /** The thread that somebody has asked for as a whole, by its first row. */
  const [wholeThread, setWholeThread] = useState<string>();
  const isAskedFor = transcript.length > 0 && wholeThread === transcript[0]!.id;
  const needsAll = threadSearch.isOpen || isAskedFor;
  const isVirtualized = useIsVirtualized(model, heights, disableVirtualization, needsAll);
  const drawing = useRef<RowDrawing>(null);
  const placeRef = useRef<ReadingPlace>(undefined);

  const setPane = useCallback(
    (pane: HTMLDivElement | null) => {
      timelinePaneRef.current = pane;
      timelinePaneElementRef?.(pane);
    },
    [timelinePaneRef, timelinePaneElementRef],
  );
  const keepPlace = useCallback(
    (change: () => void) => (timelinePaneRef.current ? keepPlaceIn(timelinePaneRef.current, change) : change()),
    [timelinePaneRef],
  );

  useLayoutEffect(() => {
    heights.keepOnly(model.items);
  }, [heights, model.items]);
  useLayoutEffect(() => {
    // Only a list that takes the place of another in the same moment goes on where that one stood.
    placeRef.current = undefined;
  });
  useEffect(() => {
    const pane = timelinePaneRef.current;
    const thread = pane?.closest('.thread');
    if (!pane || !thread) return undefined;
    const look = () => thread.toggleAttribute('data-title-left', pane.scrollTop > TITLE_LEFT_PX);
    look();
    pane.addEventListener('scroll', look, { passive: true });
    return () => pane.removeEventListener('scroll', look);
  }, [timelinePaneRef]);
  useEffect(() => {
    const pane = timelinePaneRef.current;
    if (!pane || !onTimelineScroll) return undefined;
    pane.addEventListener('scroll', onTimelineScroll, { passive: true });
    return () => pane.removeEventListener('scroll', onTimelineScroll);
  }, [timelinePaneRef, onTimelineScroll]);

  const selectPrompt = useStableCallback((id: string) => {
    const pane = timelinePaneRef.current;
    if (!pane) return;
    onTimelineScrollIntent?.({ navigation: true });
    if (scrollToRow(pane, id, drawing.current)) return;
    // The row isn't in the page: jump to where it must be, and it will be drawn.
    const before = model.items.slice(
      0,
      model.items.findIndex((item) => item.id === id),
    );
    const offset = before.reduce((sum, item) => sum + heights.of(item) + ROW_GAP_PX, 0);
    pane.scrollTop = Math.max(0, offset - SCROLL_TO_PADDING_PX);
    requestAnimationFrame(() => scrollToRow(pane, id, drawing.current));
  });

  const handleScrollKey = (event: KeyboardEvent) => {
    // The keys of the field in the find bar.
    if (event.target instanceof HTMLInputElement) return;
    const direction = scrollDirection(event);
    if (direction) onTimelineScrollIntent?.({ upwards: direction === 'up' });
    if (event.key !== 'End' || !props.onJumpToLatest) return;
    // By itself the key would stop where the end is now, and an answer that is being written goes on below.
    event.preventDefault();
    props.onJumpToLatest();
  };

  /** What the keyboard reaches, or comes back to, is brought into sight, and the reader goes along. */
  const handleFocus = ({ target, currentTarget }: FocusEvent) => {
    if (target !== currentTarget && target.matches(':focus-visible')) onTimelineScrollIntent?.({ upwards: true });
  };

  const list: TranscriptListProps = {
    items: model.items,
    heights,
    expandedToolCallIds,
    placeRef,
    onToggleToolCall: toggleToolCall,
    onViewFileInDiff: useAction(props.onViewFileInDiff),
    onOpenWorkspaceFile: useAction(props.onOpenWorkspaceFile),
    onRevealWorkspaceFile: useAction(props.onRevealWorkspaceFile),
    onOpenProviders: useAction(props.onOpenProviders),
    onForkFromMessage: useAction(props.onForkFromMessage),
  };
  const content = () => {
    if (isTranscriptLoading || transcript.length === 0) {
      return <div className="timeline">{isTranscriptLoading ? <TranscriptSkeleton /> : <TranscriptEmptyState />}</div>;
    }
    if (!isVirtualized) {
      return (
        <WholeTranscriptList
          key={transcript[0]!.id}
          ref={drawing}
          {...list}
          blocks={model.blocks}
          isUrgent={needsAll}
        />
      );
    }
    return (
      <VirtualizedTranscriptList
        key={transcript[0]!.id}
        {...list}
        measuresAll={disableVirtualization}
        onContentHeightChange={props.onContentHeightChange}
      />
    );
  };

  return (
    <div className="timeline-surface">
      {transcript.length > VIRTUALIZATION_THRESHOLD && (
        // Screen readers read what is in the page, and can't scroll for more.
        <button
          type="button"
          className="button whole-thread"
          aria-pressed={isAskedFor}
          onClick={() => setWholeThread(isAskedFor ? undefined : transcript[0]!.id)}
        >
          {t('Show the whole conversation')}
        </button>
      )}
      <div
        ref={setPane}
        className="timeline-pane"
        role="region"
        aria-label={t('Conversation')}
        tabIndex={0}
        onPointerDown={() => {
          holdTranscript();
          onTimelineScrollIntent?.();
        }}
        onClickCapture={({ target }) => props.onPress?.(target)}
        onWheel={(event) => onTimelineScrollIntent?.({ upwards: event.deltaY < 0 })}
        onKeyDown={handleScrollKey}
        onFocus={handleFocus}
        onCopy={(event) => copyWithoutStyles(event.nativeEvent)}
      >
        {threadSearch.isOpen && (
          <ThreadSearchBar
            query={threadSearch.query}
            isKnown={threadSearch.isKnown}
            matchCount={threadSearch.matchCount}
            activeIndex={threadSearch.activeIndex}
            inputRef={threadSearch.inputRef}
            onSearch={threadSearch.search}
            onNext={() => threadSearch.goToMatch(1)}
            onPrev={() => threadSearch.goToMatch(-1)}
            onClose={threadSearch.close}
          />
        )}
        <PlaceKeeper value={keepPlace}>{content()}</PlaceKeeper>
        {props.showJumpToLatest && (
          <button type="button" className="button jump-to-latest" onClick={props.onJumpToLatest}>
            {t('New activity below')}
          </button>
        )}
      </div>
      {disableVirtualization && !isTranscriptLoading && transcript.length > 0 && (
        <MeasuredSignal items={model.items} heights={heights} onMeasured={props.onDisableVirtualizationReady} />
      )}
      {promptRailVisible && !isTranscriptLoading && model.prompts.length >= 2 && (
        <TimelineContextRail resizeHandle={props.promptResizeHandle} prompts={model.prompts} onSelect={selectPrompt} />
      )}
    </div>
  );
});

/** Where a key scrolls, if it does. */
function scrollDirection({ key, shiftKey }: KeyboardEvent): 'up' | 'down' | undefined {
  if (['PageUp', 'ArrowUp', 'Home'].includes(key) || (key === ' ' && shiftKey)) return 'up';
  return ['PageDown', 'ArrowDown', 'End', ' '].includes(key) ? 'down' : undefined;
}

/** A new closure draws no thousands of rows again; only an action that comes or goes does. */
function useAction<Args extends unknown[]>(action: ((...args: Args) => void) | undefined) {
  const stable = useStableCallback((...args: Args) => action?.(...args));
  return action && stable;
}

interface MeasuredSignalProps {
  items: readonly DisplayTimelineItem[];
  heights: RowHeights;
  onMeasured: (() => void) | undefined;
}

/** Tells, again after every change, that all rows have a true height. */
function MeasuredSignal({ items, heights, onMeasured }: MeasuredSignalProps) {
  const version = useSyncExternalStore(heights.subscribe, heights.getVersion);
  useLayoutEffect(() => {
    if (items.every((item) => heights.has(item.id))) onMeasured?.();
  }, [items, heights, version, onMeasured]);
  return null;
}

/** False when the row is not in the page. */
function scrollToRow(pane: HTMLElement, id: string, drawing: RowDrawing | null): boolean {
  const row = findRow(pane, id);
  if (!row) return false;
  const offset = () => Math.max(0, pane.scrollTop + distanceFromPaneTop(pane, row) - SCROLL_TO_PADDING_PX);
  if (!drawing || drawing.isFinished()) {
    scrollSmoothly(pane, offset);
  } else {
    // Rows drawn on the way would end a smooth scroll, so it goes there at once, and again when the rows there stand.
    scrollPaneTo(pane, offset());
    drawing.drawVisible();
    scrollPaneTo(pane, offset());
  }
  return true;
}

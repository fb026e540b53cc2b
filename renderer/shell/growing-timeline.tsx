/*
 * Draws one conversation from two sources: the selected thread decides whether there is anything
 * to show, and the app state supplies the newest items. The app state is read here and not higher
 * up, so a growing answer redraws this part alone.
 */
import type { TranscriptItem } from '../../common/transcript.ts';
import { ConversationTimeline, type ConversationTimelineProps } from '../conversation/conversation-timeline.tsx';
import { useTimelineGrowth, type TimelineScrollTools } from '../conversation/use-timeline-scroll.ts';
import { useShownTranscript } from '../ui/app-state.tsx';
import type { SelectedThread } from './selected-thread.ts';

interface GrowingTimelineProps extends Omit<ConversationTimelineProps, 'transcript' | 'isTranscriptLoading'> {
  thread: SelectedThread;
  scroll: TimelineScrollTools;
}

/**
 * One shared array, so that an empty timeline gets the same reference at each drawing.
 */
const noItems: readonly TranscriptItem[] = [];

/** The shown thread with its newest words, for which nothing else in the window is drawn again. */
export function GrowingTimeline({ thread, scroll, ...timeline }: GrowingTimelineProps) {
  const newest = useShownTranscript();
  // Falsy while the thread has no transcript, even if the app state holds one; then its failure or
  // the loading state shows.
  const known = thread.transcript && newest;
  useTimelineGrowth(scroll.rules, known?.transcript ?? noItems, known !== thread.transcript);
  return (
    <ConversationTimeline
      {...timeline}
      transcript={known?.transcript ?? thread.failure ?? noItems}
      isTranscriptLoading={!known && !thread.failure}
      {...scroll.timeline}
    />
  );
}

import { useCallback, useEffect, useInsertionEffect, useLayoutEffect, useState, type RefObject } from 'react';
import type { AppView, SessionRecord } from '../../common/state.ts';
import type { SelectedTranscript, TranscriptItem } from '../../common/transcript.ts';
import { useI18n } from '../ui/i18n.tsx';
import { TimelineScroll } from './timeline-scroll.ts';

export interface TimelineScrollInputs {
  /** Empty when no thread is selected. */
  selectedSessionKey: string;
  /** Empty while it loads. */
  activeTranscript: readonly TranscriptItem[];
  selectedSession: SessionRecord | undefined;
  /** Present once the selected thread's transcript has arrived. */
  selectedTranscriptForSession: SelectedTranscript | undefined;
  activeView: AppView;
  composerRef: RefObject<HTMLTextAreaElement | null>;
  composerDraft: string;
}

export type TimelineScrollTools = ReturnType<typeof useTimelineScroll>;

/** Connects the rules of scrolling with the page: what `ConversationTimeline` is to be given, and when each rule runs. */
export function useTimelineScroll(inputs: TimelineScrollInputs) {
  const { selectedSessionKey: sessionKey, activeTranscript: transcript, activeView: view, composerRef } = inputs;
  const { language } = useI18n();
  const hasSession = inputs.selectedSession !== undefined;
  const isLoading = hasSession && !inputs.selectedTranscriptForSession;
  const [showJumpToLatest, setShowJumpToLatest] = useState(false);
  const [disableVirtualization, setDisableVirtualization] = useState(true);
  const [paneMountVersion, setPaneMountVersion] = useState(0);
  const [scroll] = useState(() => new TimelineScroll({ setShowJumpToLatest, setDisableVirtualization }));
  scroll.beforeShowing({ sessionKey, view });

  // The order of these effects is the order in which one update is worked off. This one comes before the timeline
  // hands over its pane, the others after it.
  useInsertionEffect(() => scroll.show({ sessionKey, view, isLoading, transcript }));

  // Made anew, so that the timeline hands over its pane once more, whenever one of these changes.
  const itemCount = transcript.length;
  const setTimelinePaneElement = useCallback(
    (pane: HTMLDivElement | null) => {
      scroll.attach(pane, { sessionKey, view, isLoading, itemCount });
      if (pane) setPaneMountVersion((version) => version + 1);
    },
    [scroll, sessionKey, view, isLoading, itemCount],
  );

  useLayoutEffect(() => {
    scroll.enterThread(sessionKey);
    return () => scroll.saveOnLeave(sessionKey);
  }, [scroll, sessionKey]);
  useLayoutEffect(() => {
    if (view !== 'threads' || !hasSession) return undefined;
    return () => scroll.saveOnLeave(sessionKey);
  }, [scroll, view, hasSession, sessionKey]);
  useLayoutEffect(() => {
    scroll.holdPlace();
    scroll.continueOffBottomRestore();
  }, [scroll, transcript, disableVirtualization, isLoading, sessionKey, view]);
  useLayoutEffect(() => {
    // In another language the rows have other heights, once the whole document has its fonts.
    const frame = requestAnimationFrame(scroll.holdPlace);
    return () => cancelAnimationFrame(frame);
  }, [scroll, language]);
  useLayoutEffect(() => {
    if (composerRef.current) scroll.noticeComposerHeight(composerRef.current.offsetHeight);
  }, [scroll, composerRef, inputs.composerDraft, sessionKey, view]);
  useLayoutEffect(() => scroll.watchPaneSize(), [scroll, paneMountVersion, sessionKey, view, itemCount]);
  useLayoutEffect(() => scroll.afterShowing());
  useEffect(() => scroll.enterView(hasSession), [scroll, view, hasSession]);
  useEffect(() => scroll.noticeNewContent(), [scroll, transcript, hasSession, sessionKey]);

  return {
    rules: scroll,
    /** For `ConversationTimeline`. */
    timeline: {
      timelinePaneElementRef: setTimelinePaneElement,
      disableVirtualization,
      onDisableVirtualizationReady: scroll.finalizeVirtualizationDisable,
      onTimelineScroll: scroll.handleScroll,
      onTimelineScrollIntent: scroll.handleScrollIntent,
      onPress: scroll.handlePress,
      onContentHeightChange: scroll.handleContentHeightChange,
      showJumpToLatest,
      onJumpToLatest: scroll.jumpToLatest,
    },
    /** The timeline is about to move to a match or a prompt. */
    handleTimelineNavigation: scroll.handleNavigation,
    /** For keys that are pressed anywhere in the thread. */
    handlePageKey: scroll.handlePageKey,
    handleWheelBeside: scroll.handleWheelBeside,
    showSentMessage: scroll.showSentMessage,
    saveCurrentTimelineScrollState: scroll.saveCurrentScrollState,
  };
}

/** The same rules for words that come into a row while the rest of the page stands still. */
export function useTimelineGrowth(scroll: TimelineScroll, transcript: readonly TranscriptItem[], hasGrown: boolean) {
  useInsertionEffect(() => {
    if (hasGrown) scroll.showGrown(transcript);
  }, [scroll, transcript, hasGrown]);
  useLayoutEffect(() => {
    if (!hasGrown) return;
    scroll.holdPlace();
    scroll.continueOffBottomRestore();
  }, [scroll, transcript, hasGrown]);
  useEffect(() => {
    if (hasGrown) scroll.noticeGrowth();
  }, [scroll, transcript, hasGrown]);
}

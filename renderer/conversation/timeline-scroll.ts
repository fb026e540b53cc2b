import type { AppView } from '../../common/state.ts';
import type { TranscriptItem } from '../../common/transcript.ts';
import {
  buildTranscriptChangeMarker,
  isNearBottom,
  TIMELINE_NEAR_BOTTOM_PX,
  TIMELINE_SCROLL_INTENT_WINDOW_MS,
  VIRTUALIZATION_THRESHOLD,
} from './display.ts';
import {
  anchorAt,
  captureTimelineViewportAnchor,
  HOLD_CHECK_MS,
  isHeld,
  returnToAnchor,
  scrollPaneTo,
  scrollSmoothly,
  SMOOTH_MS,
  type TimelineViewportAnchor,
} from './keep-place.ts';
import { keepPlaceOfThread, readKeptPlaces, type ReadingPosition } from './kept-places.ts';

/** What the timeline shows right now. */
export interface ShownThread {
  /** Empty when no thread is selected. */
  sessionKey: string;
  view: AppView;
  /** A thread is selected and its transcript has not arrived. */
  isLoading: boolean;
  transcript: readonly TranscriptItem[];
}

export type AttachedThread = Omit<ShownThread, 'transcript'> & { itemCount: number };

/** What the timeline has to draw differently. */
export interface ScrollDisplay {
  setShowJumpToLatest: (show: boolean) => void;
  setDisableVirtualization: (disable: boolean) => void;
}

interface TimelineOffBottomState extends ReadingPosition {
  transcriptMarker: string;
}

interface Size {
  width: number;
  height: number;
}

type Behavior = 'auto' | 'smooth';

/**
 * A turn of the wheel or a key moves the pane over several frames; until then it looks as if the reader stayed at the
 * end. The time alone doesn't tell: on a busy machine the first of these frames may come later than that.
 */
const LEAVING_MS = 200;
const LEAVING_FRAMES = 6;
/** The part of the pane that the browser's own keys turn at once. */
const PAGE = 0.875;
/** A pressed citation opens the workbench in this time, also when its script has still to come. */
const PRESS_MS = 1000;
const ALIGNMENT_CHECKS = 6;
const ANCHOR_PASSES = 6;
const RECHECK_FRAMES = 6;
const STABLE_PX = 16;

/**
 * Decides where the timeline scrolls. A reader at the end stays there whatever comes; a reader further up stays where
 * they are; and every thread remembers where it was left, also when the program is started again.
 *
 * Frames that follow each other are never cancelled: each looks whether it still has something to say.
 */
export class TimelineScroll {
  private readonly display: ScrollDisplay;
  private pane: HTMLElement | null = null;
  private thread: ShownThread = { sessionKey: '', view: 'threads', isLoading: false, transcript: [] };

  // The memory of all threads, by session key.
  private readonly lastScrollTop = new Map<string, number>();
  private readonly lastPinned = new Map<string, boolean>();
  private readonly lastOffBottom = new Map<string, TimelineOffBottomState>(
    Array.from(readKeptPlaces(), ([sessionKey, place]) => [sessionKey, { ...place, transcriptMarker: '' }]),
  );
  /** Threads whose place was saved before another was selected; leaving them must not overwrite it. */
  private readonly protectedSessionKeys = new Set<string>();

  // The selected thread.
  private pinnedToBottom = true;
  /** Keeps the end in view through the next change of layout, also while not pinned. */
  private preserveBottom = false;
  private lastTranscriptMarker = '';
  /** Building a marker takes long for a long last row, and every scroll event asks for it. */
  private marker: { sessionKey: string; transcript: readonly TranscriptItem[]; text: string } | undefined;
  private previousPaneSize: Size | undefined;
  private composerHeight = 0;
  private previousView: AppView | undefined;
  private attached: (AttachedThread & { pane: HTMLElement }) | undefined;
  private placeOnLeave: ReturnType<typeof placeOf> | undefined;
  private savedOnLeave: string | undefined;

  /** The thread whose exact end is sought: all its rows are measured first. */
  private exactRestoreSessionKey: string | undefined;
  private deferredAlignment = false;
  private pendingBehavior: Behavior = 'auto';
  /** For how many rows the exact end was found last. While only the last row grows, it needn't be sought again. */
  private exactRowCount = 0;

  private offBottomRestoreSessionKey: string | undefined;
  private anchorRestore: TimelineViewportAnchor | undefined;
  /** Raised to end every alignment that is under way. */
  private alignmentGeneration = 0;

  // Until when on the page's clock.
  private intentUntil = 0;
  private navigationUntil = 0;
  /** The last movement upwards that was asked for and may not be over yet. */
  private leaving: object | undefined;
  private jumpUntil = 0;
  private waitsForReader = false;
  /** What was pressed last, and until when a new width of the pane is its doing. */
  private pressed: { anchor: TimelineViewportAnchor; paneTop: number; until: number } | undefined;

  constructor(display: ScrollDisplay) {
    this.display = display;
  }

  /** Told while the page still shows the old thread, whose rows are gone when it is time to save its place. */
  readonly beforeShowing = ({ sessionKey, view }: Pick<ShownThread, 'sessionKey' | 'view'>): void => {
    if (!this.pane || (sessionKey === this.thread.sessionKey && view === this.thread.view)) return;
    this.placeOnLeave = placeOf(this.pane);
  };

  readonly show = (thread: ShownThread): void => {
    this.thread = thread;
  };

  /** The same rows with more text. */
  readonly showGrown = (transcript: readonly TranscriptItem[]): void => {
    this.thread = { ...this.thread, transcript };
  };

  readonly afterShowing = (): void => {
    this.placeOnLeave = undefined;
  };

  // ---- The end of the thread --------------------------------------------------------------------------------------

  /** Goes to the end now, and again on the next frames, since rows may still settle. */
  private alignToBottom(behavior: Behavior = 'auto'): void {
    const { sessionKey } = this.thread;
    if (!this.pane || (this.lastOffBottom.has(sessionKey) && !this.pinnedToBottom)) return;
    const generation = ++this.alignmentGeneration;
    const pass = (checksLeft: number): void => {
      const { pane } = this;
      if (!pane || generation !== this.alignmentGeneration) return;
      if (behavior === 'smooth') scrollSmoothly(pane, () => pane.scrollHeight - pane.clientHeight);
      else scrollPaneTo(pane, pane.scrollHeight);
      this.pinnedToBottom = true;
      this.record(sessionKey, pane.scrollTop, true);
      this.display.setShowJumpToLatest(false);
      if (checksLeft === 0 || behavior === 'smooth') return;
      requestAnimationFrame(() => {
        if (checksLeft > 1 || distanceFromEnd(pane) > 1) pass(checksLeft - 1);
      });
    };
    pass(ALIGNMENT_CHECKS);
  }

  /** The way by which everything but the exact restore itself asks for the end. */
  private requestAlignment(behavior: Behavior = 'auto'): void {
    const { sessionKey, transcript } = this.thread;
    const now = performance.now();
    if (now <= this.navigationUntil || !this.followsBottom()) return;
    if (this.lastOffBottom.has(sessionKey) && !this.pinnedToBottom) return;
    if (this.isLeaving()) {
      this.alignUnlessLeft();
    } else if (this.isRestoringExactly()) {
      this.pendingBehavior = behavior;
      this.deferredAlignment = true;
      // The rows of a long thread take a while to measure, and the reader is at its end already.
      this.alignToBottom();
    } else if (sessionKey && transcript.length > VIRTUALIZATION_THRESHOLD && transcript.length !== this.exactRowCount) {
      this.exactRestoreSessionKey = sessionKey;
      this.pendingBehavior = behavior;
      this.preserveBottom = true;
      this.display.setDisableVirtualization(true);
    } else {
      this.alignToBottom(behavior);
    }
  }

  /** The reader may be on the way up: by wheel or key, by the scroll bar, or by marking text across the upper edge. */
  private isLeaving(): boolean {
    return this.leaving !== undefined || (this.pane !== null && isHeld(this.pane));
  }

  /** Until the pane has stood still for a while, in time and in frames. */
  private watchLeaving(pane: HTMLElement): void {
    const leaving = (this.leaving = {});
    let still = { scrollTop: pane.scrollTop, since: performance.now(), frames: 0 };
    const look = (): void => {
      if (this.leaving !== leaving) return;
      const now = performance.now();
      const { scrollTop } = pane;
      still =
        scrollTop === still.scrollTop ? { ...still, frames: still.frames + 1 } : { scrollTop, since: now, frames: 0 };
      if (still.frames >= LEAVING_FRAMES && now > still.since + LEAVING_MS) this.leaving = undefined;
      else requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  }

  /** It is decided when that has had its effect. */
  private alignUnlessLeft(): void {
    if (this.waitsForReader) return;
    this.waitsForReader = true;
    setTimeout(() => {
      this.waitsForReader = false;
      this.requestAlignment();
    }, HOLD_CHECK_MS);
  }

  private followsBottom(): boolean {
    return this.pinnedToBottom || this.preserveBottom;
  }

  private isRestoringExactly(): boolean {
    return this.exactRestoreSessionKey !== undefined && this.exactRestoreSessionKey === this.thread.sessionKey;
  }

  private endExactRestore(next?: string): void {
    this.exactRestoreSessionKey = next;
    this.deferredAlignment = false;
    this.pendingBehavior = 'auto';
  }

  /** All rows have been measured, so the end that the timeline shows is the true one. */
  readonly finalizeVirtualizationDisable = (): void => {
    const { pane } = this;
    const { sessionKey, view } = this.thread;
    const allow = () => this.display.setDisableVirtualization(false);
    if (!pane || view !== 'threads') {
      this.endExactRestore();
      return allow();
    }
    if (this.offBottomRestoreSessionKey === sessionKey && this.restoreOffBottomPlace(pane)) return allow();
    if (!this.isRestoringExactly()) return allow();
    if (!this.followsBottom() && !this.deferredAlignment) {
      this.endExactRestore();
      return allow();
    }
    this.exactRowCount = this.thread.transcript.length;
    if (this.followsBottom()) this.alignToBottom();
    const nextFrame = (go: () => void) =>
      requestAnimationFrame(() => {
        if (this.pane === pane && this.exactRestoreSessionKey === sessionKey) go();
      });
    const recheck = (framesLeft: number, stableFrames: number): void => {
      nextFrame(() => {
        if (this.followsBottom()) this.alignToBottom();
        const stable = distanceFromEnd(pane) <= STABLE_PX ? stableFrames + 1 : 0;
        if (framesLeft > 1 && stable < 2) return recheck(framesLeft - 1, stable);
        const wasAskedMeanwhile = this.deferredAlignment;
        this.endExactRestore();
        if (wasAskedMeanwhile) this.alignToBottom();
        this.preserveBottom = false;
      });
    };
    nextFrame(() => {
      allow();
      this.alignToBottom(this.pendingBehavior);
      this.pendingBehavior = 'auto';
      recheck(RECHECK_FRAMES, 0);
    });
  };

  readonly jumpToLatest = (): void => this.goToEnd('smooth');

  /** A message was sent: its writer wants to see it, and what comes. */
  readonly showSentMessage = (): void => this.goToEnd('auto');

  private goToEnd(behavior: Behavior): void {
    const { sessionKey } = this.thread;
    this.anchorRestore = undefined;
    this.navigationUntil = 0;
    this.leaving = undefined;
    this.cancelOffBottomRestore(sessionKey);
    this.forgetPlace(sessionKey);
    this.pinnedToBottom = true;
    if (behavior === 'smooth') this.jumpUntil = performance.now() + SMOOTH_MS;
    this.display.setShowJumpToLatest(false);
    this.requestAlignment(behavior);
  }

  // ---- A place further up -----------------------------------------------------------------------------------------

  private record(sessionKey: string, scrollTop: number, pinned: boolean): void {
    this.lastScrollTop.set(sessionKey, scrollTop);
    this.lastPinned.set(sessionKey, pinned);
    if (pinned) this.forgetPlace(sessionKey);
  }

  private saveOffBottomPlace(pane: HTMLElement): void {
    this.rememberPlace(this.thread.sessionKey, {
      scrollTop: pane.scrollTop,
      transcriptMarker: this.transcriptMarker(),
      anchor: captureTimelineViewportAnchor(pane),
    });
  }

  private rememberPlace(sessionKey: string, place: TimelineOffBottomState): void {
    this.lastOffBottom.set(sessionKey, place);
    keepPlaceOfThread(sessionKey, place);
  }

  private forgetPlace(sessionKey: string): void {
    if (this.lastOffBottom.delete(sessionKey)) keepPlaceOfThread(sessionKey, undefined);
  }

  /** Takes the reader back to where they were; false when they were at the end. */
  private restoreOffBottomPlace(pane: HTMLElement): boolean {
    const { sessionKey } = this.thread;
    const place = this.lastOffBottom.get(sessionKey);
    if (!place) return false;
    scrollPaneTo(pane, place.scrollTop);
    // Rows above may have another height than then. The row that was being read tells the place for certain.
    if (place.anchor) returnToAnchor(pane, place.anchor);
    this.stopFollowing();
    this.record(sessionKey, pane.scrollTop, false);
    this.lastTranscriptMarker = place.transcriptMarker;
    this.display.setShowJumpToLatest(false);
    if (pane.scrollHeight - pane.clientHeight - place.scrollTop >= TIMELINE_NEAR_BOTTOM_PX) {
      this.cancelOffBottomRestore(sessionKey);
    }
    return true;
  }

  private cancelOffBottomRestore(sessionKey: string): void {
    if (!sessionKey) return;
    if (this.offBottomRestoreSessionKey === sessionKey) this.offBottomRestoreSessionKey = undefined;
    this.protectedSessionKeys.delete(sessionKey);
  }

  private stopFollowing(): void {
    this.alignmentGeneration++;
    this.pinnedToBottom = false;
    this.preserveBottom = false;
    this.endExactRestore();
  }

  // ---- What the reader does ---------------------------------------------------------------------------------------

  readonly handleScroll = (): void => {
    const { pane } = this;
    const { sessionKey } = this.thread;
    if (!pane || this.anchorRestore) return;
    if (this.offBottomRestoreSessionKey === sessionKey && this.restoreOffBottomPlace(pane)) return;
    const nearBottom = isNearBottom(pane);
    const now = performance.now();
    if (!nearBottom) {
      if (now <= this.jumpUntil) return;
      const isFollowing = this.followsBottom() || this.isRestoringExactly() || this.deferredAlignment;
      if (isFollowing && now > this.intentUntil && !this.isLeaving()) {
        // Content or layout moved the pane, not the reader.
        this.pinnedToBottom = true;
        this.preserveBottom = true;
        this.lastPinned.set(sessionKey, true);
        this.forgetPlace(sessionKey);
        this.display.setShowJumpToLatest(false);
        this.requestAlignment();
        return;
      }
      this.stopFollowing();
    }
    this.pinnedToBottom = nearBottom;
    this.record(sessionKey, pane.scrollTop, nearBottom);
    if (nearBottom) {
      this.jumpUntil = 0;
      this.display.setShowJumpToLatest(false);
    } else if (sessionKey) {
      this.saveOffBottomPlace(pane);
    }
  };

  /** The reader presses, turns the wheel, scrolls by a key, or lets the timeline go to a prompt or a match. */
  readonly handleScrollIntent = (options: { navigation?: boolean; upwards?: boolean } = {}): void => {
    const now = performance.now();
    this.anchorRestore = undefined;
    this.jumpUntil = 0;
    this.intentUntil = now + TIMELINE_SCROLL_INTENT_WINDOW_MS;
    if (options.upwards) {
      if (this.pane) this.watchLeaving(this.pane);
      this.alignmentGeneration++;
    }
    this.cancelOffBottomRestore(this.thread.sessionKey);
    if (!options.navigation) return;
    this.navigationUntil = this.intentUntil;
    this.stopFollowing();
    this.display.setDisableVirtualization(false);
  };

  /**
   * A citation that opens the workbench makes the conversation less than half as wide, and the answer twice as long: what
   * was pressed stays where it is, also for a reader at the end.
   */
  readonly handlePress = (target: EventTarget): void => {
    const control = target instanceof Element ? target.closest('button, a') : null;
    const anchor = this.pane && control ? anchorAt(this.pane, control) : undefined;
    const paneTop = this.pane?.getBoundingClientRect().top ?? 0;
    this.pressed = anchor && { anchor, paneTop, until: performance.now() + PRESS_MS };
  };

  /** The composer has the focus nearly always. Page Up and Page Down mean the thread there, unless the draft scrolls. */
  readonly handlePageKey = (event: Pick<KeyboardEvent, 'key' | 'target' | 'preventDefault'>): void => {
    const { pane } = this;
    const { key, target } = event;
    if (!pane || (key !== 'PageUp' && key !== 'PageDown')) return;
    if (!(target instanceof HTMLTextAreaElement) || target.scrollHeight > target.clientHeight) return;
    event.preventDefault();
    const upwards = key === 'PageUp';
    this.handleScrollIntent({ upwards });
    scrollPaneTo(pane, pane.scrollTop + (upwards ? -1 : 1) * PAGE * pane.clientHeight);
  };

  /** Over what stands beside the text, too, the wheel means the thread, unless something scrolls there. */
  readonly handleWheelBeside = (event: WheelEvent): void => {
    const { pane } = this;
    if (!pane || event.ctrlKey || event.deltaY === 0 || !(event.target instanceof Element)) return;
    const thread = event.currentTarget;
    for (let around: Element | null = event.target; around && around !== thread; around = around.parentElement)
      if (around === pane || around.scrollHeight > around.clientHeight + 1) return;
    this.handleScrollIntent({ upwards: event.deltaY < 0 });
    pane.scrollTop += event.deltaY;
  };

  readonly handleNavigation = (): void => this.handleScrollIntent({ navigation: true });

  // ---- Leaving and returning --------------------------------------------------------------------------------------

  /** Before another thread is asked for: the place is saved in full while it can still be seen. */
  readonly saveCurrentScrollState = (): void => {
    const { pane } = this;
    const { sessionKey } = this.thread;
    if (!pane || !sessionKey) return;
    const nearBottom = isNearBottom(pane);
    this.record(sessionKey, pane.scrollTop, nearBottom);
    if (nearBottom) return;
    this.offBottomRestoreSessionKey = undefined;
    this.alignmentGeneration++;
    this.preserveBottom = false;
    this.endExactRestore();
    this.saveOffBottomPlace(pane);
    this.protectedSessionKeys.add(sessionKey);
  };

  readonly saveOnLeave = (sessionKey: string): void => {
    const place = this.placeOnLeave ?? (this.pane ? placeOf(this.pane) : undefined);
    if (!place || !sessionKey || this.offBottomRestoreSessionKey === sessionKey) return;
    if (this.savedOnLeave === sessionKey) return;
    this.savedOnLeave = sessionKey;
    queueMicrotask(() => {
      if (this.savedOnLeave === sessionKey) this.savedOnLeave = undefined;
    });
    if (this.protectedSessionKeys.delete(sessionKey)) return;
    this.record(sessionKey, place.scrollTop, place.nearBottom);
  };

  /** The timeline has a pane for this thread, or lost it. Comes before everything else that an update brings. */
  readonly attach = (pane: HTMLElement | null, shown: AttachedThread): void => {
    this.pane = pane;
    if (!pane) return;
    const { sessionKey, view, isLoading } = shown;
    const before = this.attached;
    this.attached = { ...shown, pane };
    const place = this.lastOffBottom.get(sessionKey);
    const allow = () => this.display.setDisableVirtualization(false);
    if (!sessionKey || view !== 'threads') return allow();
    if (place && isLoading) return this.display.setDisableVirtualization(true);
    if (!place && ((this.lastPinned.get(sessionKey) ?? this.pinnedToBottom) || this.preserveBottom)) {
      this.preserveBottom = true;
      if (!this.isLeaving()) scrollPaneTo(pane, pane.scrollHeight);
      return this.onNextFrame(pane, () => {
        if (this.followsBottom()) this.requestAlignment();
      });
    }
    if (place) {
      this.display.setDisableVirtualization(true);
      const hasOnlyNewRows = before?.pane === pane && before.sessionKey === sessionKey && !before.isLoading;
      // New rows come below: the reader is where they were, perhaps in the middle of a scroll.
      if (hasOnlyNewRows && this.offBottomRestoreSessionKey !== sessionKey) return;
      this.offBottomRestoreSessionKey = sessionKey;
      this.restoreOffBottomPlace(pane);
      return;
    }
    const scrollTop = this.lastScrollTop.get(sessionKey);
    if (scrollTop === undefined) return allow();
    scrollPaneTo(pane, scrollTop);
    this.stopFollowing();
    this.pinnedToBottom = isNearBottom(pane);
    this.lastPinned.set(sessionKey, this.pinnedToBottom);
    this.onNextFrame(pane, allow);
  };

  /** Another thread is selected. */
  readonly enterThread = (sessionKey: string): void => {
    const isAway = this.lastOffBottom.has(sessionKey);
    const follows = !isAway && (this.lastPinned.get(sessionKey) ?? true);
    this.display.setShowJumpToLatest(false);
    this.lastTranscriptMarker = '';
    this.pinnedToBottom = follows;
    this.preserveBottom = false;
    this.intentUntil = this.navigationUntil = this.jumpUntil = 0;
    this.leaving = undefined;
    this.pressed = undefined;
    this.previousPaneSize = undefined;
    this.anchorRestore = undefined;
    this.exactRowCount = 0;
    this.offBottomRestoreSessionKey = isAway ? sessionKey : undefined;
    this.endExactRestore(follows ? sessionKey : undefined);
    this.display.setDisableVirtualization(sessionKey !== '' && (follows || isAway));
  };

  /** The view has changed, or whether a thread is selected. */
  readonly enterView = (hasSession: boolean): void => {
    const { view } = this.thread;
    if (view !== 'threads') {
      this.previousPaneSize = undefined;
      this.anchorRestore = undefined;
      this.offBottomRestoreSessionKey = undefined;
      this.endExactRestore();
    } else if (this.previousView !== 'threads' && hasSession && this.followsBottom()) {
      this.preserveBottom = true;
      afterFrames(2, () => this.requestAlignment());
      this.releaseBottomAfter(3);
    }
    this.previousView = view;
  };

  // ---- New content and new sizes ----------------------------------------------------------------------------------

  /**
   * Before the page is painted: a reader who follows never sees new text below the edge first, and nobody else is moved
   * by rows that come or go further up.
   */
  readonly holdPlace = (): void => {
    const { pane } = this;
    const { sessionKey, view, isLoading } = this.thread;
    if (!pane || !sessionKey || view !== 'threads' || isLoading) return;
    const now = performance.now();
    if (now <= this.navigationUntil || now <= this.jumpUntil) return;
    const away = this.lastOffBottom.get(sessionKey);
    if (!this.followsBottom()) {
      // Where the pane has just moved, its place is not read yet: the scroll event is on its way.
      const stands = away?.scrollTop === pane.scrollTop && this.offBottomRestoreSessionKey !== sessionKey;
      if (stands && away.anchor) returnToAnchor(pane, away.anchor);
      return;
    }
    if (this.isLeaving()) return;
    if (this.isRestoringExactly()) this.alignToBottom();
    else if (!away) scrollPaneTo(pane, pane.scrollHeight);
  };

  /** Before the page is painted, while the thread's place is still to be found again. */
  readonly continueOffBottomRestore = (): void => {
    const { pane } = this;
    const { sessionKey, view, isLoading } = this.thread;
    if (!pane || !sessionKey || view !== 'threads' || isLoading) return;
    if (this.offBottomRestoreSessionKey !== sessionKey) return;
    if (!this.restoreOffBottomPlace(pane)) this.cancelOffBottomRestore(sessionKey);
  };

  readonly noticeNewContent = (): void => {
    const { sessionKey, transcript, isLoading } = this.thread;
    if (!this.pane || !sessionKey || isLoading) return;
    const marker = this.transcriptMarker();
    const known = this.lastTranscriptMarker;
    if (marker === known) return;
    this.lastTranscriptMarker = marker;
    if (this.pinnedToBottom) this.requestAlignment();
    // In a thread that was just opened nothing is new yet.
    else if (transcript.length > 0 && known !== '') this.display.setShowJumpToLatest(true);
  };

  /** More text in the same rows. Who stands at the end was kept there already, and no row has to settle. */
  readonly noticeGrowth = (): void => {
    const isHeldAtEnd = this.pane && this.pinnedToBottom && !this.isLeaving() && distanceFromEnd(this.pane) <= 1;
    if (isHeldAtEnd) this.lastTranscriptMarker = this.transcriptMarker();
    else this.noticeNewContent();
  };

  /** The virtualised list has another height than before. */
  readonly handleContentHeightChange = ({ wasAtBottom }: { wasAtBottom: boolean }): void => {
    const { pane } = this;
    const { sessionKey } = this.thread;
    if (!pane) return;
    if (this.offBottomRestoreSessionKey === sessionKey && this.restoreOffBottomPlace(pane)) return;
    const isNavigating = performance.now() <= this.navigationUntil;
    if (wasAtBottom && !isNavigating && !this.lastOffBottom.has(sessionKey)) this.pinnedToBottom = true;
    if (!this.followsBottom()) return;
    requestAnimationFrame(() => {
      if (this.followsBottom()) this.requestAlignment();
    });
  };

  /** The composer grows with its text and takes the room from the pane. */
  readonly noticeComposerHeight = (height: number): void => {
    const before = this.composerHeight;
    this.composerHeight = height;
    if (Math.abs(height - before) < 1 || !this.followsBottom()) return;
    this.preserveBottom = true;
    this.requestAlignment();
    this.releaseBottomAfter(2);
  };

  readonly watchPaneSize = (): (() => void) | undefined => {
    const { pane } = this;
    const { sessionKey, view } = this.thread;
    if (!pane || !sessionKey || view !== 'threads') {
      this.previousPaneSize = undefined;
      return undefined;
    }
    const measure = () => this.noticePaneSize(pane);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(pane);
    return () => observer.disconnect();
  };

  private noticePaneSize(pane: HTMLElement): void {
    const { width, height } = pane.getBoundingClientRect();
    const before = this.previousPaneSize;
    this.previousPaneSize = { width, height };
    if (!before) return;
    const hasNewWidth = Math.abs(width - before.width) >= 1;
    if (!hasNewWidth && Math.abs(height - before.height) < 1) return;
    const { pressed } = this;
    if (hasNewWidth && width > 0 && pressed && performance.now() <= pressed.until) {
      this.pressed = undefined;
      this.stopFollowing();
      // The pane begins lower beside the workbench, below the title.
      const anchor = movedBy(pressed.paneTop - pane.getBoundingClientRect().top, pressed.anchor);
      this.rememberPlace(this.thread.sessionKey, {
        scrollTop: pane.scrollTop,
        transcriptMarker: this.transcriptMarker(),
        anchor,
      });
      this.holdAnchor(pane, anchor);
      return;
    }
    if (this.followsBottom()) {
      this.preserveBottom = false;
      this.pinnedToBottom = true;
      afterFrames(1, () => this.requestAlignment());
      afterFrames(2, () => {
        if (this.pinnedToBottom) this.requestAlignment();
      });
      return;
    }
    const anchor = this.lastOffBottom.get(this.thread.sessionKey)?.anchor;
    if (hasNewWidth && width > 0 && height > 0 && anchor) this.holdAnchor(pane, { ...anchor });
  }

  /** Text that is set anew at another width takes a few frames to settle. */
  private holdAnchor(pane: HTMLElement, anchor: TimelineViewportAnchor): void {
    const { sessionKey } = this.thread;
    this.anchorRestore = anchor;
    const pass = (passesLeft: number): void => {
      if (this.anchorRestore !== anchor || this.pane !== pane) return;
      const place = this.lastOffBottom.get(sessionKey);
      if (returnToAnchor(pane, anchor) && place) {
        this.lastScrollTop.set(sessionKey, pane.scrollTop);
        this.rememberPlace(sessionKey, { ...place, scrollTop: pane.scrollTop });
      }
      if (passesLeft > 1) requestAnimationFrame(() => pass(passesLeft - 1));
      else this.anchorRestore = undefined;
    };
    pass(ANCHOR_PASSES);
  }

  private releaseBottomAfter(frames: number): void {
    afterFrames(frames, () => {
      this.preserveBottom = false;
      if (this.pinnedToBottom) this.requestAlignment();
    });
  }

  private onNextFrame(pane: HTMLElement, go: () => void): void {
    requestAnimationFrame(() => {
      if (this.pane === pane) go();
    });
  }

  private transcriptMarker(): string {
    const { sessionKey, transcript } = this.thread;
    if (this.marker?.transcript !== transcript || this.marker.sessionKey !== sessionKey) {
      this.marker = { sessionKey, transcript, text: buildTranscriptChangeMarker(sessionKey, transcript) };
    }
    return this.marker.text;
  }
}

function movedBy(distance: number, { block, ...anchor }: TimelineViewportAnchor): TimelineViewportAnchor {
  return {
    ...anchor,
    viewportY: anchor.viewportY + distance,
    ...(block && { block: { ...block, viewportY: block.viewportY + distance } }),
  };
}

function afterFrames(count: number, go: () => void): void {
  requestAnimationFrame(() => (count > 1 ? afterFrames(count - 1, go) : go()));
}

function placeOf(pane: HTMLElement): { scrollTop: number; nearBottom: boolean } {
  return { scrollTop: pane.scrollTop, nearBottom: isNearBottom(pane) };
}

function distanceFromEnd(pane: HTMLElement): number {
  return pane.scrollHeight - pane.scrollTop - pane.clientHeight;
}

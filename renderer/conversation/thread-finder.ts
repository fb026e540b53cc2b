import { scrollSmoothly } from './keep-place.ts';
import { setActiveMark, TextMarks } from './text-marks.ts';

export interface FoundMatches {
  /** False until the first search has ended, which in a long thread waits for its rows. */
  isKnown: boolean;
  matchCount: number;
  /** Counts from 0; -1 while there is no match. */
  activeIndex: number;
}

export const noMatches: FoundMatches = { isKnown: false, matchCount: 0, activeIndex: -1 };

const TYPING_PAUSE_MS = 150;
/** What is drawn while a search stands (an answer that grows, a tool call that opens) is searched so much later. */
const REFRESH_MS = 500;

interface Surroundings {
  pane: { readonly current: HTMLElement | null };
  /** Told before the pane moves to a match. */
  onNavigate: () => void;
}

/** Finds a text in the timeline as it stands on the page, marks it and goes from one match to the next. */
export class ThreadFinder {
  private readonly onFound: (found: FoundMatches) => void;
  private surroundings: Surroundings | undefined;
  private marks: TextMarks | undefined;
  private matches: readonly Element[] = [];
  private active = -1;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(onFound: (found: FoundMatches) => void) {
    this.onFound = onFound;
  }

  /** Answers what ends the work there. */
  workIn(surroundings: Surroundings): () => void {
    this.surroundings = surroundings;
    return () => {
      this.surroundings = undefined;
    };
  }

  search(query: string): void {
    clearTimeout(this.timer);
    if (query.trim()) {
      this.timer = setTimeout(() => this.run(query), TYPING_PAUSE_MS);
    } else {
      this.clear();
      this.show([], -1);
    }
  }

  go(direction: 1 | -1): void {
    const count = this.matches.length;
    if (count > 0) this.activate((this.active + direction + count) % count);
  }

  /** Takes all marks away and ends what is pending. */
  clear(): void {
    clearTimeout(this.timer);
    this.marks?.clear();
    this.marks = undefined;
    this.matches = [];
    this.active = -1;
    this.onFound(noMatches);
  }

  private run(query: string): void {
    const pane = this.surroundings?.pane.current;
    if (pane?.querySelector('.timeline-row.is-waiting')) {
      // A long thread is still being drawn; without its rows the first match would not be the first.
      this.timer = setTimeout(() => this.run(query), TYPING_PAUSE_MS);
      return;
    }
    this.clear();
    if (!pane) return;
    this.marks = new TextMarks(pane, query, () => this.refreshLater());
    this.matches = this.marks.mark();
    if (this.matches.length > 0) this.activate(0);
    else this.show([], -1);
  }

  private activate(index: number): void {
    const match = this.matches[index]!;
    setActiveMark(this.matches[this.active], match);
    this.show(this.matches, index);
    this.surroundings?.onNavigate();
    const pane = this.surroundings?.pane.current;
    if (pane) scrollSmoothly(pane, () => offsetOfMiddle(pane, match));
  }

  private refreshLater(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.refresh(), REFRESH_MS);
  }

  /** The current match stays the current one; if it is gone, the one in its place is. */
  private refresh(): void {
    const before = this.matches[this.active];
    const matches = this.marks?.mark() ?? [];
    const kept = before ? matches.indexOf(before) : -1;
    const active = kept >= 0 ? kept : Math.min(Math.max(this.active, 0), matches.length - 1);
    if (kept < 0) setActiveMark(undefined, matches[active]);
    this.show(matches, active);
  }

  private show(matches: readonly Element[], active: number): void {
    this.matches = matches;
    this.active = active;
    this.onFound({ isKnown: true, matchCount: matches.length, activeIndex: active });
  }
}

/** Where the pane has to stand for the element to be in its middle. Tables and tool outputs around it move at once. */
function offsetOfMiddle(pane: HTMLElement, element: Element): number {
  const before = pane.scrollTop;
  element.scrollIntoView({ block: 'center', inline: 'nearest' });
  const offset = pane.scrollTop;
  pane.scrollTop = before;
  return offset;
}

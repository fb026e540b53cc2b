import { flushSync } from 'react-dom';
import { OVERSCAN_PX } from './display.ts';
import type { DisplayTimelineItem } from './display-items.ts';
import { isHeld, keepPlaceIn, readerInputs, rowBlocks } from './keep-place.ts';
import { firstIndex } from './timeline-window.ts';

/** "new" rows fade in; those drawn where nobody looks are simply there. */
export type RowState = 'waiting' | 'new' | 'drawn';

const ROWS_AT_ONCE = 80;
const CHARACTERS_AT_ONCE = 100_000;
/** How long one step of drawing may take, and how long the page then has for other things. */
const STEP_MS = 14;
const URGENT_STEP_MS = 40;
/** Every step lays out the page once, which on a slow machine takes longer than the rows. */
const FEWEST_ROWS = 12;
/** While the reader scrolls, nothing is drawn that could disturb it. */
const QUIET_MS = 150;
/** So long after a turn of the wheel or a press the pane may still be moving because of it. */
const SCROLL_MS = 1000;
const FAR = 'is-far';

/**
 * Draws a long thread bit by bit: the rows in view at once, the others from there outwards while the page has time. A
 * row that waits holds its place with the height it will probably have.
 */
export class RowDrawing {
  private readonly waiting: Set<string>;
  private readonly rows = new Map<string, (state: RowState) => void>();
  private readonly blocks = new Set<HTMLElement>();
  private rowsPerStep = FEWEST_ROWS;
  private lastInput = -Infinity;
  private lastScroll = -Infinity;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private pane: HTMLElement | undefined;
  private isUrgent = false;
  private farTimer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Blocks whose rows are all drawn may be left out by the browser while they are far from the view. That can wait: an
   * answer that grows changes its block with every line.
   */
  private readonly blockObserver = new ResizeObserver(() => {
    if (this.farTimer !== undefined) return;
    this.farTimer = setTimeout(() => {
      this.farTimer = undefined;
      this.leaveOutFarBlocks();
    }, QUIET_MS);
  });

  constructor(items: readonly DisplayTimelineItem[]) {
    const characters = items.reduce((sum, item) => sum + (item.kind === 'message' ? item.text.length : 0), 0);
    const atOnce = items.length <= ROWS_AT_ONCE && characters <= CHARACTERS_AT_ONCE;
    this.waiting = new Set(atOnce ? [] : items.map((item) => item.id));
  }

  stateOf(id: string): RowState {
    return this.waiting.has(id) ? 'waiting' : 'new';
  }

  /** The row is told when it is its turn. */
  onTurn(id: string, draw: (state: RowState) => void): () => void {
    this.rows.set(id, draw);
    return () => this.rows.delete(id);
  }

  isFinished(): boolean {
    return this.waiting.size === 0;
  }

  /** Somebody waits for the whole list: it comes as fast as the page can bear. */
  setUrgent(isUrgent: boolean): void {
    this.isUrgent = isUrgent;
    this.continueLater();
  }

  start(pane: HTMLElement): () => void {
    this.pane = pane;
    pane.addEventListener('scroll', this.handleScroll, { passive: true });
    for (const input of readerInputs) pane.addEventListener(input, this.handleInput, { passive: true });
    // By then the timeline stands where it is to open.
    queueMicrotask(() => {
      this.drawVisible();
      this.continueLater();
    });
    return () => {
      this.pane = undefined;
      clearTimeout(this.timer);
      pane.removeEventListener('scroll', this.handleScroll);
      for (const input of readerInputs) pane.removeEventListener(input, this.handleInput);
    };
  }

  /** Tells the browser which blocks it may leave out of its work while nobody sees them. */
  watchBlock(block: HTMLElement): () => void {
    this.blocks.add(block);
    this.blockObserver.observe(block);
    return () => {
      this.blocks.delete(block);
      this.blockObserver.unobserve(block);
    };
  }

  /** Draws what is in view and just beyond it. */
  readonly drawVisible = (): void => {
    const { pane } = this;
    if (!pane) return;
    this.takeInNearBlocks(pane);
    // Rows may turn out smaller than expected and let others come into view.
    for (let pass = 0; pass < 4 && !this.isFinished(); pass++) {
      const due = visibleBlocks(pane).flatMap((block) => waitingRows(block).filter((row) => isVisible(pane, row)));
      if (due.length === 0) return;
      this.draw(pane, due, 'new');
    }
  };

  /**
   * A block that was left out has the height it had when it was seen last. In a pane of another width that is wrong, so
   * it is set right before the reader comes there.
   */
  private takeInNearBlocks(pane: HTMLElement): void {
    const due = visibleBlocks(pane).filter((block) => block.classList.contains(FAR));
    if (due.length > 0) keepPlaceIn(pane, () => due.forEach((block) => block.classList.remove(FAR)));
    this.leaveOutFarBlocks();
  }

  private readonly leaveOutFarBlocks = (): void => {
    if (!this.pane) return;
    const near = new Set(visibleBlocks(this.pane));
    const far = [...this.blocks].filter(
      (block) => !near.has(block) && !block.classList.contains(FAR) && !block.querySelector('.is-waiting'),
    );
    // The browser's own memory of a size may be older than the last rows, and everything below would jump.
    const heights = far.map((block) => block.getBoundingClientRect().height);
    for (const [index, block] of far.entries()) {
      block.style.containIntrinsicHeight = `${heights[index]}px`;
      block.classList.add(FAR);
    }
  };

  private readonly handleInput = (): void => {
    this.lastInput = performance.now();
  };

  private readonly handleScroll = (): void => {
    const now = performance.now();
    if (now < this.lastInput + SCROLL_MS) this.lastScroll = now;
    this.drawVisible();
  };

  private continueLater(): void {
    clearTimeout(this.timer);
    if (this.pane && !this.isFinished()) this.timer = setTimeout(this.drawStep, this.isUrgent ? 0 : this.pause());
  }

  private pause(): number {
    if (this.pane && isHeld(this.pane)) return QUIET_MS;
    return Math.max(STEP_MS, Math.max(this.lastInput, this.lastScroll) + QUIET_MS - performance.now());
  }

  private readonly drawStep = (): void => {
    const start = performance.now();
    if (this.pane && (this.isUrgent || this.pause() === STEP_MS)) {
      this.draw(this.pane, this.nextRows(this.pane), 'drawn');
      const aim = this.isUrgent ? URGENT_STEP_MS : STEP_MS;
      const took = Math.max(1, performance.now() - start);
      this.rowsPerStep = Math.max(FEWEST_ROWS, Math.min(400, Math.round((this.rowsPerStep * aim) / took)));
    }
    this.continueLater();
  };

  /** The rows that wait nearest to the view, those above it first. */
  private nextRows(pane: HTMLElement): HTMLElement[] {
    const blocks = rowBlocks(pane);
    const first = Array.prototype.indexOf.call(blocks, visibleBlocks(pane)[0]);
    const next: HTMLElement[] = [];
    for (let distance = 0; distance <= blocks.length && next.length < this.rowsPerStep; distance++) {
      const above = blocks[first - distance];
      const below = blocks[first + distance + 1];
      if (above) next.push(...waitingRows(above).reverse());
      if (below) next.push(...waitingRows(below));
    }
    return next.slice(0, this.rowsPerStep);
  }

  private draw(pane: HTMLElement, due: readonly HTMLElement[], state: RowState): void {
    keepPlaceIn(pane, () =>
      flushSync(() => {
        for (const { dataset } of due) {
          const id = dataset['messageId']!;
          this.waiting.delete(id);
          this.rows.get(id)?.(state);
        }
      }),
    );
  }
}

/** The blocks that reach into the view or its surroundings. */
function visibleBlocks(pane: HTMLElement): HTMLElement[] {
  const blocks = rowBlocks(pane);
  const { top, bottom } = pane.getBoundingClientRect();
  const start = firstIndex(blocks.length, (at) => blocks[at]!.getBoundingClientRect().bottom >= top - OVERSCAN_PX);
  const end = firstIndex(blocks.length, (at) => blocks[at]!.getBoundingClientRect().top > bottom + OVERSCAN_PX);
  return Array.from({ length: end - start }, (_, index) => blocks[start + index]!);
}

function waitingRows(block: HTMLElement): HTMLElement[] {
  return [...block.querySelectorAll<HTMLElement>('.is-waiting')];
}

function isVisible(pane: HTMLElement, row: HTMLElement): boolean {
  const [view, place] = [pane.getBoundingClientRect(), row.getBoundingClientRect()];
  return place.bottom >= view.top - OVERSCAN_PX && place.top <= view.bottom + OVERSCAN_PX;
}

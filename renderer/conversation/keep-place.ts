import { createContext } from 'react';
import { cssEscape, isNearBottom } from './display.ts';
import { firstIndex } from './timeline-window.ts';

/** Makes a change to the rows of a timeline without moving what the reader sees. */
export type KeepPlace = (change: () => void) => void;

/** For rows that go on drawing themselves after they have appeared. */
export const PlaceKeeper = createContext<KeepPlace>((change) => change());

/** The row at the upper edge of the view, and where it stood. */
export interface TimelineViewportAnchor {
  messageId: string;
  /** From the upper edge of the pane to that of the row; negative when the row begins above. */
  viewportY: number;
  /**
   * In a long message, which may change above the view: the paragraph at the edge, and where it stood. Places of threads
   * are remembered for long, and one element would keep the whole page of its time alive.
   */
  block?: { element: WeakRef<Element>; viewportY: number };
}

/** Where the reader is: at the end, which stays in view whatever comes, or at a row. The very beginning stays by itself. */
export type ReadingPlace = 'end' | TimelineViewportAnchor | undefined;

export function keepPlaceIn(pane: HTMLElement, change: () => void): void {
  const place = readingPlace(pane);
  change();
  returnToPlace(pane, place);
}

export function readingPlace(pane: HTMLElement): ReadingPlace {
  if (isNearBottom(pane)) return 'end';
  return pane.scrollTop > 0 ? captureTimelineViewportAnchor(pane) : undefined;
}

export function returnToPlace(pane: HTMLElement, place: ReadingPlace): void {
  if (place === 'end') scrollPaneTo(pane, pane.scrollHeight);
  else if (place) returnToAnchor(pane, place);
}

/** Panes stand on whole pixels, rows do not: a place read anew after every correction would slowly drift away. */
const lastReturns = new WeakMap<HTMLElement, { offset: number; anchor: TimelineViewportAnchor }>();

export function captureTimelineViewportAnchor(pane: HTMLElement): TimelineViewportAnchor | undefined {
  if (pane.clientWidth === 0 || pane.clientHeight === 0) return undefined;
  const last = lastReturns.get(pane);
  if (last?.offset === pane.scrollTop && findRow(pane, last.anchor.messageId)) return last.anchor;
  const { top, bottom } = pane.getBoundingClientRect();
  const row = firstRowBelow(pane, top);
  const rowTop = row?.getBoundingClientRect().top ?? bottom;
  const messageId = row?.dataset['messageId'];
  if (!messageId || rowTop >= bottom) return undefined;
  const block = rowTop < top ? firstBlockBelow(row, top) : undefined;
  const anchor = { messageId, viewportY: rowTop - top };
  if (!block) return anchor;
  const viewportY = block.getBoundingClientRect().top - top;
  return { ...anchor, block: { element: new WeakRef(block), viewportY } };
}

/** What stands in a row, by its own height. */
export function anchorAt(pane: HTMLElement, element: Element): TimelineViewportAnchor | undefined {
  const row = element.closest<HTMLElement>('[data-message-id]');
  const messageId = row?.dataset['messageId'];
  if (!messageId) return undefined;
  const block = { element: new WeakRef(element), viewportY: distanceFromPaneTop(pane, element) };
  return { messageId, viewportY: distanceFromPaneTop(pane, row), block };
}

/** What holds lines that may be set anew at another width, while the one that is read has to stay. */
const holdsLines = '.message-part, .prose-table, table, tbody, ul, ol';

function firstBlockBelow(row: Element, y: number): Element | undefined {
  let found: Element | undefined;
  let around = row.querySelector('.message');
  while (around) {
    const { children } = around;
    const next = children[firstIndex(children.length, (index) => children[index]!.getBoundingClientRect().bottom > y)];
    if (!next) break;
    found = next;
    around = next.matches(holdsLines) ? next : null;
  }
  return found;
}

/** False when the row is not on the page. */
export function returnToAnchor(pane: HTMLElement, anchor: TimelineViewportAnchor): boolean {
  const row = findRow(pane, anchor.messageId);
  if (!row) return false;
  const block = anchor.block?.element.deref();
  const [element, held] = block && row.contains(block) ? [block, anchor.block!] : [row, anchor];
  scrollPaneTo(pane, pane.scrollTop + distanceFromPaneTop(pane, element) - held.viewportY);
  lastReturns.set(pane, { offset: pane.scrollTop, anchor });
  return true;
}

/** Writing an offset ends a scroll that is under way, also when nothing changes, so it is written only when needed. */
export function scrollPaneTo(pane: HTMLElement, offset: number): void {
  const reachable = Math.max(0, Math.min(offset, pane.scrollHeight - pane.clientHeight));
  if (Math.abs(pane.scrollTop - reachable) >= 0.5) pane.scrollTop = reachable;
}

/** What readers scroll with. */
export const readerInputs = ['wheel', 'pointerdown', 'touchmove', 'keydown'] as const;

/** So often it is looked again whether the reader has let go of the pane. */
export const HOLD_CHECK_MS = 50;

/** A button of the mouse is down in the pane: on its scroll bar, or while text is being marked. */
export function isHeld(pane: HTMLElement): boolean {
  return pane.matches(':active');
}

/** The longest that a smooth scroll takes, through thousands of rows on a busy machine. */
export const SMOOTH_MS = 2000;

/**
 * Scrolls smoothly to a place that is asked for again at the end: rows on the way may turn out taller than they seemed,
 * and setting the pane right for them ends the scroll early. The reader can still interrupt it.
 */
export function scrollSmoothly(pane: HTMLElement, offset: () => number): void {
  const target = offset();
  if (Math.abs(target - pane.scrollTop) < 1) return;
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) {
    scrollPaneTo(pane, target);
    return;
  }
  const arrival = new AbortController();
  const options = { signal: arrival.signal, passive: true };
  const end = () => arrival.abort();
  const arrive = () => {
    end();
    scrollPaneTo(pane, offset());
  };
  pane.addEventListener('scrollend', arrive, options);
  for (const input of readerInputs) pane.addEventListener(input, end, options);
  setTimeout(end, SMOOTH_MS);
  pane.scrollTo({ top: target, behavior: 'smooth' });
}

/** Rows stand in blocks where there are many, so that those far from the view needn't be laid out to find one. */
export function rowBlocks(pane: HTMLElement): ArrayLike<HTMLElement> {
  const blocks = pane.querySelectorAll<HTMLElement>('.timeline-block');
  return blocks.length > 0 ? blocks : [pane];
}

/** The first row that reaches below a height in the window. */
function firstRowBelow(pane: HTMLElement, y: number): HTMLElement | undefined {
  const blocks = rowBlocks(pane);
  const firstBelow = (elements: ArrayLike<HTMLElement>) =>
    firstIndex(elements.length, (index) => elements[index]!.getBoundingClientRect().bottom > y);
  const block = blocks[firstBelow(blocks)];
  const rows = block?.querySelectorAll<HTMLElement>('[data-message-id]') ?? [];
  return rows[firstBelow(rows)];
}

export function findRow(pane: HTMLElement, messageId: string): HTMLElement | null {
  return pane.querySelector<HTMLElement>(`[data-message-id="${cssEscape(messageId)}"]`);
}

export function distanceFromPaneTop(pane: HTMLElement, row: Element): number {
  return row.getBoundingClientRect().top - pane.getBoundingClientRect().top;
}

interface PlaceOptions {
  /** What is hidden and shown again; its size tells. */
  box: Element;
  scroller: Element;
  /** Goes where reading begins, as soon as the document is seen. */
  begin: () => void;
  onPosition: (position: number) => void;
}

/**
 * Keeps the place where somebody reads. A document whose panel is hidden stands at its top, and would report that: only a
 * shown one reports, and it goes back to its place when it is shown again.
 */
export function keepPlace({ box, scroller, begin, onPosition }: PlaceOptions): () => void {
  const page = scroller.ownerDocument;
  const source = scroller === page.scrollingElement ? page : scroller;
  let place: number | undefined;
  let isHidden = true;

  const report = () => {
    if (isHidden || box.clientHeight === 0) return;
    place = scroller.scrollTop;
    onPosition(place);
  };
  let height = 0;
  const observer = new ResizeObserver(() => {
    const wasHidden = isHidden;
    isHidden = box.clientHeight === 0;
    // Marked words stay in view when the field for their replacement opens below them.
    if (!isHidden && !wasHidden) followMarked(scroller, height);
    height = box.clientHeight;
    if (isHidden || !wasHidden) return;
    if (place === undefined) begin();
    else scroller.scrollTop = place;
    place = scroller.scrollTop;
  });
  observer.observe(box);
  source.addEventListener('scroll', report, { passive: true });
  return () => {
    observer.disconnect();
    source.removeEventListener('scroll', report);
  };
}

/** The document had another height before. */
function followMarked(scroller: Element, before: number): void {
  const marked = scroller.ownerDocument.getSelection();
  if (!marked || marked.isCollapsed || !scroller.contains(marked.focusNode)) return;
  const isWholePage = scroller === scroller.ownerDocument.scrollingElement;
  const top = isWholePage ? 0 : scroller.getBoundingClientRect().top;
  const box = marked.getRangeAt(0).getBoundingClientRect();
  const hidden = box.bottom - top - scroller.clientHeight;
  const wasSeen = box.bottom > top && box.top < top + before;
  if (wasSeen && hidden > 0) scroller.scrollTop += Math.min(hidden + 16, Math.max(0, box.top - top));
}

/** Scrolls nothing but the document itself, which `scrollIntoView` doesn't promise. */
export function showInMiddle(scroller: Element, element: Element): void {
  const isWholePage = scroller === scroller.ownerDocument.scrollingElement;
  const top = isWholePage ? 0 : scroller.getBoundingClientRect().top;
  const box = element.getBoundingClientRect();
  const room = Math.max(0, scroller.clientHeight - box.height) / 2;
  scroller.scrollTop += box.top - top - room;
}

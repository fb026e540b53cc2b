/**
 * Lets somebody mark passages without a mouse. Shift and an arrow begin with the cited passage, or with the paragraph at
 * the top of the view; the browser itself goes on with a mark, but begins none. Up and Down then go from paragraph to
 * paragraph; `tell` is called when they did.
 */
export function markByKeys(area: Document | Element, tell: () => void, signal: AbortSignal): void {
  const page = area instanceof Element ? area.ownerDocument : area;
  let beganByKeys = false;

  const act = (event: KeyboardEvent, selection: Selection): boolean => {
    const { key, shiftKey } = event;
    const isMarked = !selection.isCollapsed && area.contains(selection.anchorNode);
    if (!key.startsWith('Arrow') || event.ctrlKey || event.altKey || event.metaKey) return false;
    if (shiftKey && !isMarked) return (beganByKeys = markCited(area, selection) || markAtTop(area, selection));
    // Who marked with the mouse scrolls with these keys.
    if (shiftKey || !isMarked || !beganByKeys || !/Up|Down/.test(key)) return false;
    markNext(area, selection, key === 'ArrowDown' ? 'forward' : 'backward');
    tell();
    return true;
  };

  area.addEventListener('pointerdown', () => (beganByKeys = false), { signal, capture: true });
  area.addEventListener(
    'keydown',
    (event) => {
      const selection = page.getSelection();
      if (!selection || !act(event as KeyboardEvent, selection)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    { signal, capture: true },
  );
}

function markCited(area: Document | Element, selection: Selection): boolean {
  const cited = [...area.querySelectorAll('[data-citation], mark')];
  const [first, last] = [cited[0], cited.at(-1)];
  if (!first || !last) return false;
  selection.setBaseAndExtent(first, 0, last, last.childNodes.length);
  return true;
}

function markAtTop(area: Document | Element, selection: Selection): boolean {
  const page = area instanceof Element ? area.ownerDocument : area;
  const { clientWidth, clientHeight } = page.documentElement;
  const view = area instanceof Element ? area.getBoundingClientRect() : new DOMRect(0, 0, clientWidth, clientHeight);
  for (let line = view.top + 8; line < view.bottom; line += 16) {
    const place = page.caretPositionFromPoint(view.left + view.width / 2, line);
    if (!place || !isOfDocument(area, place.offsetNode) || !place.offsetNode.textContent?.trim()) continue;
    selection.setPosition(place.offsetNode, place.offset);
    if (markParagraph(selection)) return true;
  }
  return false;
}

/** Empty paragraphs are passed over; at the end the mark stays where it is. */
function markNext(area: Document | Element, selection: Selection, direction: 'forward' | 'backward'): void {
  const before = selection.getRangeAt(0).cloneRange();
  if (direction === 'forward') selection.collapseToEnd();
  else selection.collapseToStart();
  for (let step = 0; step < 20; step++) {
    selection.modify('move', direction, 'paragraph');
    if (!markParagraph(selection)) continue;
    if (!isOfDocument(area, selection.anchorNode) || !isOfDocument(area, selection.focusNode)) break;
    selection.focusNode?.parentElement?.scrollIntoView({ block: 'nearest' });
    return;
  }
  selection.removeAllRanges();
  selection.addRange(before);
}

function markParagraph(selection: Selection): boolean {
  selection.modify('move', 'backward', 'paragraphboundary');
  selection.modify('extend', 'forward', 'paragraphboundary');
  return selection.toString().trim() !== '';
}

/** Not the buttons that turn its pages. */
function isOfDocument(area: Document | Element, node: Node | null): boolean {
  return area.contains(node) && !node?.parentElement?.closest('.page-bar');
}

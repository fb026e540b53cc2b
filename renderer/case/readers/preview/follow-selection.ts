import { raiseNumbers } from '../../../../common/raised-numbers.ts';
import { markByKeys } from './mark-by-keys.ts';

/**
 * Tells what somebody marks in a document, an empty text for a mere click. Marking often ends outside the pane, and goes on
 * with Shift and the arrow keys.
 */
export function followSelection(area: Document | Element, report: (selection: Selection) => void): () => void {
  const page = area instanceof Element ? area.ownerDocument : area;
  const stop = new AbortController();
  const options = { signal: stop.signal, capture: true };
  let isMarking = false;
  let told = '';

  /** Parts of a long text that were out of view have no text to be read until they are drawn. */
  const afterPaint = (act: () => void) => requestAnimationFrame(() => setTimeout(() => !stop.signal.aborted && act()));
  const tell = (onlyIfNew: boolean) => {
    const selection = page.getSelection();
    if (!selection || !area.contains(selection.anchorNode)) return;
    const text = selection.toString();
    if (onlyIfNew && (text === '' || text === told)) return;
    told = text;
    report(selection);
  };
  area.addEventListener('pointerdown', () => (isMarking = true), options);
  // The same words may be marked again.
  page.addEventListener('selectionchange', () => page.getSelection()?.isCollapsed && (told = ''), options);
  page.addEventListener(
    'mouseup',
    (event) => {
      if (isMarking && (event as MouseEvent).detail === 3) markWholeParagraph(page);
      // A click on marked words takes the mark away only after this event.
      if (isMarking) afterPaint(() => tell(false));
      isMarking = false;
    },
    options,
  );
  page.addEventListener(
    'keyup',
    (event) => {
      const { key, shiftKey, ctrlKey, metaKey } = event as KeyboardEvent;
      if (shiftKey || key === 'Shift' || ((ctrlKey || metaKey) && key.toLowerCase() === 'a')) {
        afterPaint(() => tell(true));
      }
    },
    options,
  );
  markByKeys(area, () => tell(false), stop.signal);
  return () => stop.abort();
}

/** Three clicks mark only as far as the next deleted words, which can't be marked themselves. */
function markWholeParagraph(page: Document): void {
  const selection = page.getSelection();
  const paragraph = selection?.anchorNode?.parentElement?.closest('p');
  if (paragraph?.querySelector('del')) selection!.selectAllChildren(paragraph);
}

/** More than this is no passage to ask about. */
const maxCharacters = 20_000;

/** Without the line breaks that three clicks mark behind a paragraph: no passage holds them. */
export function markedText(selection: Selection): string {
  return writtenText(selection).trim().slice(0, maxCharacters);
}

/** Many headings are only drawn in capitals, and an edit looks for the letters that the file has. */
function writtenText(selection: Selection): string {
  const text = textWithRaised(selection);
  const page = selection.anchorNode?.ownerDocument?.documentElement;
  if (!page || !/\p{Lu}{2}/u.test(text)) return text;
  page.classList.add('as-written');
  const written = textWithRaised(selection);
  page.classList.remove('as-written');
  return written;
}

/** What stands higher must stay apart from a sum before it, as it does for agents: "£1,850²" is not £18,502. */
function textWithRaised(selection: Selection): string {
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const raised = [...(anchorNode?.ownerDocument?.querySelectorAll('sup:not(.drawn-sign)') ?? [])]
    .filter((element) => selection.containsNode(element, true))
    .flatMap(({ childNodes }) => [...childNodes])
    .map((node) => ({ node, text: node.nodeValue ?? '' }));
  if (raised.length === 0 || !anchorNode || !focusNode) return selection.toString();
  // A text that is written anew loses its mark.
  const write = (change: (text: string) => string) => {
    for (const { node, text } of raised) node.nodeValue = change(text);
    selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  };
  write(raiseNumbers);
  const text = selection.toString();
  write((before) => before);
  return text;
}

import { raiseNumbers } from '../../common/raised-numbers.ts';

/** What a copied answer keeps in another program; everything else gives only its text. */
const KEPT =
  'a b blockquote br code del em h1 h2 h3 h4 h5 h6 hr li ol p pre s strong sup table tbody td th thead tr ul'.split(
    ' ',
  );

/** Marked points or rows have lost their numbers or columns without what is around them. */
const FRAMES = 'ol, ul, table, thead, tbody, tr';

/** Buttons that are words of an answer; all others there are the window's own. */
const WORDS = '.file-link, .file-in-sentence, .citation, .file-card > button';

/**
 * Puts the marked part of a thread or a case on the clipboard as a document would hold it: the browser's own copy carries the
 * window's colours along, and the names of its `buttons`.
 */
export function copyWithoutStyles(
  event: ClipboardEvent,
  { buttons = `button:not(${WORDS})` }: { buttons?: string } = {},
): void {
  if (event.defaultPrevented) return;
  const selection = getSelection();
  if (!event.clipboardData || !selection || selection.isCollapsed || selection.rangeCount === 0) return;
  const copied = document.createElement('div');
  const marked = markedPart(selection.getRangeAt(0));
  for (const button of marked.querySelectorAll(buttons)) button.remove();
  copied.append(...cleaned(marked));
  event.clipboardData.setData('text/html', copied.innerHTML);
  event.clipboardData.setData('text/plain', plainText(copied));
  event.preventDefault();
}

function markedPart(range: Range): Element {
  const marked = document.createElement('div');
  marked.append(range.cloneContents());
  let around: Node | null = range.commonAncestorContainer;
  for (; around instanceof Element && around.matches(FRAMES); around = around.parentNode) {
    const frame = around.cloneNode() as Element;
    frame.append(...marked.childNodes);
    marked.append(frame);
  }
  return marked;
}

function cleaned(parent: Element): Node[] {
  return [...parent.childNodes].flatMap((node) => {
    if (node instanceof Text) {
      if (!parent.matches('.as-typed, .as-written')) return node.cloneNode();
      // The end of a paragraph is a new line by itself.
      return withLineBreaks(node.nextSibling ? node.data : node.data.replace(/\n$/, ''));
    }
    if (!(node instanceof Element)) return [];
    if (node.matches('li input[type=checkbox]')) return new Text(node.matches('[checked]') ? '☑' : '☐');
    if (
      node.matches('[aria-hidden="true"], [data-footnote-backref], svg, img, input, select, textarea, .visually-hidden')
    )
      return [];
    const content = cleaned(node);
    if (node.matches('.citation'))
      return ['[', ...content, ']'].map((part) => (typeof part === 'string' ? new Text(part) : part));
    const name = node.localName;
    const isBlock = node.matches(`div, section, article, button:not(${WORDS})`);
    if (!KEPT.includes(name) && !isBlock) return content;
    // What only arranges the window, and rows that held nothing but buttons.
    if (isBlock && content.every((part) => part instanceof Element || !part.textContent?.trim())) return content;
    const kept = document.createElement(isBlock ? 'div' : name);
    const href = node.getAttribute('href');
    if (href && /^(?:https?|mailto):/i.test(href)) kept.setAttribute('href', href);
    // Word processors draw a table without lines otherwise, and its columns can't be told apart.
    if (name === 'table') kept.setAttribute('border', '1');
    if (name === 'ol' && node.hasAttribute('start')) kept.setAttribute('start', node.getAttribute('start')!);
    if (name === 'li' && node.hasAttribute('value')) kept.setAttribute('value', node.getAttribute('value')!);
    kept.append(...content);
    return [kept];
  });
}

function withLineBreaks(text: string): Node[] {
  return text.split('\n').flatMap((line, at) => [...(at > 0 ? [document.createElement('br')] : []), new Text(line)]);
}

/** As the browser lays it out: cells apart by tabs, paragraphs by lines. The signs of lists are no text, and are added. */
function plainText(copied: HTMLElement): string {
  const shown = copied.cloneNode(true) as HTMLElement;
  for (const item of shown.querySelectorAll('li')) {
    const list = item.parentElement;
    const [first] = item.children;
    const isInParagraphs = first?.localName === 'p' && !first.previousSibling?.textContent?.trim();
    const beginning = isInParagraphs ? first : item;
    if (!(list instanceof HTMLOListElement)) {
      beginning.prepend('• ');
      continue;
    }
    // An item may have a number of its own, from which those behind it go on.
    const items = [...list.children].slice(0, [...list.children].indexOf(item) + 1) as HTMLLIElement[];
    const last = items.findLastIndex((one) => one.hasAttribute('value'));
    const number = last < 0 ? list.start + items.length - 1 : items[last]!.value + items.length - 1 - last;
    beginning.prepend(`${number}. `);
  }
  // "£1,850¹" would be another sum.
  for (const sign of shown.querySelectorAll('sup')) sign.textContent = raiseNumbers(sign.textContent);
  shown.style.cssText = 'position: fixed; left: -9999px';
  document.body.append(shown);
  const text = shown.innerText;
  shown.remove();
  return text;
}

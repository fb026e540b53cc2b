import { fraction, power, root } from '../../../../common/linear-formula.ts';
import { comparable } from './passage-place.ts';

export interface DrawnParagraph {
  element: HTMLElement;
  /** What the document says there, `comparable`. */
  text: string;
  kind: PassageKind;
}

/** Notes and remarks are passages behind the text, while they are drawn at the foot of their pages or beside the words. */
export type PassageKind = 'text' | 'note' | 'remark';

/**
 * The paragraphs of a drawn Word document that passages are made of: without headers and footers, and in them
 * without deleted words, hidden words and the signs of notes.
 */
export function drawnParagraphs(page: Document): DrawnParagraph[] {
  const found: DrawnParagraph[] = [];
  for (const element of page.querySelectorAll<HTMLElement>('p, .docx-comment-popover')) {
    if (element.closest('header, footer')) continue;
    const kind = element.localName !== 'p' ? 'remark' : element.closest('section > ol') ? 'note' : 'text';
    found.push({ element, text: comparable(textOf(element)), kind });
  }
  return found;
}

function textOf(parent: Element): string {
  const [first, second] = parent.children;
  if (first && second && parent.localName === 'mfrac') return fraction(textOf(first), textOf(second));
  if (first && second && parent.localName === 'msup') return power(textOf(first), textOf(second));
  if (first && /^(msqrt|mroot)$/.test(parent.localName)) return root(textOf(first), second && textOf(second));
  let text = '';
  for (const child of parent.childNodes) {
    if (child.nodeType === Node.TEXT_NODE) text += child.nodeValue;
    else if (child.nodeType === Node.ELEMENT_NODE && !isUnread(child as Element)) text += textOf(child as Element);
  }
  // A hyphen that ends no line is drawn as a place where a line may end.
  return parent.localName === 'wbr' ? '-' : text;
}

function isUnread(element: Element): boolean {
  // The paragraphs of a text box stand inside the one that holds it, and are passages of their own.
  if (element.localName === 'del' || element.localName === 'p') return true;
  if (element.matches('.drawn-sign, [class^=docx-comment-]')) return true;
  if (element.localName !== 'span') return false;
  return element.ownerDocument.defaultView?.getComputedStyle(element).display === 'none';
}

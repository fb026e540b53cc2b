import { fraction, power, root } from '../../../../common/linear-formula.ts';
import { comparable } from './passage-place.ts';

export interface DrawnParagraph {
  element: HTMLElement;
  /** What the document says there, `comparable`. */
  text: string;
  kind: PassageKind;
}

/**
 * Notes, remarks, and headers and footers, the edges, are passages behind the text, while they are drawn at the foot of
 * their pages, beside the words, or on every page.
 */
export type PassageKind = 'text' | 'note' | 'remark' | 'edge';

/**
 * The paragraphs of a drawn Word document that passages are made of, and in them no deleted words, hidden words and signs
 * of notes.
 */
export function drawnParagraphs(page: Document): DrawnParagraph[] {
  const found: DrawnParagraph[] = [];
  for (const element of page.querySelectorAll<HTMLElement>('p, .docx-comment-popover')) {
    const kind = kindOf(element);
    const text = comparable(textOf(element));
    // The number of the page is another one on each.
    found.push({ element, text: kind === 'edge' ? withoutNumbers(text) : text, kind });
  }
  return found;
}

function kindOf(element: Element): PassageKind {
  if (element.closest('header, footer')) return 'edge';
  return element.localName !== 'p' ? 'remark' : element.closest('section > ol') ? 'note' : 'text';
}

export const withoutNumbers = (text: string): string => text.replace(/\d+/g, '');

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
  return text;
}

function isUnread(element: Element): boolean {
  // The paragraphs of a text box stand inside the one that holds it, and are passages of their own.
  if (element.localName === 'del' || element.localName === 'p') return true;
  if (element.matches('.drawn-sign, [class^=docx-comment-]')) return true;
  if (element.localName !== 'span') return false;
  return element.ownerDocument.defaultView?.getComputedStyle(element).display === 'none';
}

/**
 * A paragraph that goes on over the page is drawn as two, each with the number and the indent of a whole one, even where one
 * of them is empty.
 */

interface ModelElement {
  type?: string;
  break?: string;
  className?: string;
  children?: ModelElement[];
}

/** Marks them before they are drawn. */
export function markHalves(body: ModelElement): void {
  const breaksPage = ({ break: kind = '', children = [] }: ModelElement): boolean =>
    /page/i.test(kind) || children.some(breaksPage);
  for (const [index, element] of (body.children ?? []).entries()) {
    if (element.type !== 'paragraph' || !breaksPage(element)) continue;
    element.className = `${element.className ?? ''} role:half:${index}`.trim();
  }
}

export function joinHalves(body: Element): void {
  const before = new Map<string, HTMLElement>();
  for (const half of body.querySelectorAll<HTMLElement>('[data-half]')) {
    const mark = half.dataset['half']!;
    const first = before.get(mark);
    half.removeAttribute('data-half');
    before.set(mark, half);
    if (!first) continue;
    if (isEmpty(first)) first.remove();
    else if (isEmpty(half)) half.remove();
    else {
      half.classList.add('is-continued');
      half.removeAttribute('data-number');
    }
  }
}

const isEmpty = (half: Element) => half.textContent.trim() === '' && !half.querySelector('img, svg, .undrawn, br');

/**
 * What is copied from a Word document has the numbers of its clauses, which only its looks show, and not the colour of a
 * passage that was cited: somebody puts it into a letter.
 */
export function copyWithNumbers(page: Document, signal: AbortSignal): void {
  const copy = () => {
    const selection = page.getSelection();
    if (!selection || selection.isCollapsed) return;
    const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
    const marked = selection.getRangeAt(0).cloneRange();
    const numbers = [...page.querySelectorAll<HTMLElement>('p[data-number]')]
      .filter((paragraph) => marked.intersectsNode(paragraph) && isMarkedFromStart(marked, paragraph))
      .map((paragraph) => {
        const number = page.createElement('span');
        number.textContent = `${paragraph.dataset['number']} `;
        paragraph.prepend(number);
        return number;
      });
    const [first] = numbers;
    if (first && marked.comparePoint(first, 0) < 0) marked.setStartBefore(first);
    page.documentElement.classList.add('copied');
    selection.setBaseAndExtent(marked.startContainer, marked.startOffset, marked.endContainer, marked.endOffset);
    // The browser copies what is marked as soon as this event is over.
    setTimeout(() => {
      for (const number of numbers) number.remove();
      page.documentElement.classList.remove('copied');
      selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
    });
  };
  page.addEventListener('copy', copy, { signal });
}

function isMarkedFromStart(marked: Range, paragraph: Element): boolean {
  const part = marked.cloneRange();
  part.selectNodeContents(paragraph);
  const isIn = (container: Node, offset: number) => part.comparePoint(container, offset) === 0;
  if (isIn(marked.endContainer, marked.endOffset)) part.setEnd(marked.endContainer, marked.endOffset);
  if (part.toString().trim() === '') return false;
  if (!isIn(marked.startContainer, marked.startOffset)) return true;
  part.setEnd(marked.startContainer, marked.startOffset);
  return part.toString().trim() === '';
}

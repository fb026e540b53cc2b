/** Makes the numbers by which a workpaper names its sources, such as "[13]", lead there. */
export function linkSourceNumbers(page: Document, count: number, open: (number: number) => void): void {
  // Without sources no listeners are added either.
  if (count === 0) return;
  const texts = page.createTreeWalker(page.body, NodeFilter.SHOW_TEXT);
  // Gathered before anything is changed, or the walker would also come upon the split texts and
  // the signs inside the new spans.
  const found: Text[] = [];
  while (texts.nextNode()) if (/\[\d{1,4}\]/.test(texts.currentNode.nodeValue!)) found.push(texts.currentNode as Text);
  for (const text of found) {
    // From the last to the first, as each split shortens the text: in "See [2] and [13]" the sign
    // at 12 is cut out first, and the one at 4 keeps its index.
    for (const { 0: sign, 1: digits, index } of [...text.data.matchAll(/\[(\d{1,4})\]/g)].toReversed()) {
      const number = Number(digits);
      // With five sources "[0]" and "[13]" stay plain text.
      if (number < 1 || number > count) continue;
      const link = page.createElement('span');
      Object.assign(link, { role: 'link', tabIndex: 0, textContent: sign });
      link.dataset['source'] = digits;
      // The first split cuts off what follows the sign, the second the sign itself, which the span
      // replaces.
      text.splitText(index + sign.length);
      text.splitText(index).replaceWith(link);
    }
  }
  const follow = ({ target }: Event) => {
    const link = (target as Element).closest<HTMLElement>('[data-source]');
    // A click that ends the marking of words opens nothing.
    if (link && page.getSelection()?.isCollapsed !== false) open(Number(link.dataset['source']));
  };
  page.addEventListener('click', follow);
  page.addEventListener('keydown', (event) => event.key === 'Enter' && follow(event));
}

/** At another width the lines of a text break elsewhere: the words that stood at the upper edge stay there. */
export function keepLine(scroller: HTMLElement): () => void {
  let read: { words: Range; height: number; width: number } | undefined;
  let correctedTo: number | undefined;
  const heightOf = (words: Range) => words.getBoundingClientRect().top - scroller.getBoundingClientRect().top;

  const note = () => {
    const text = scroller.querySelector('pre')?.getBoundingClientRect();
    // Noted anew after each correction, the place would slowly drift away.
    if (!text || scroller.clientWidth === 0 || scroller.scrollTop === correctedTo) return;
    const place = document.caretPositionFromPoint(text.left + 1, scroller.getBoundingClientRect().top + 1);
    read = undefined;
    if (!(place?.offsetNode instanceof Text) || place.offset >= place.offsetNode.length) return;
    const words = document.createRange();
    words.setStart(place.offsetNode, place.offset);
    words.setEnd(place.offsetNode, place.offset + 1);
    read = { words, height: heightOf(words), width: scroller.clientWidth };
  };
  const observer = new ResizeObserver(() => {
    const width = scroller.clientWidth;
    if (!read || width === 0 || width === read.width) return;
    read = { ...read, width };
    scroller.scrollTop += heightOf(read.words) - read.height;
    correctedTo = scroller.scrollTop;
  });
  observer.observe(scroller);
  scroller.addEventListener('scroll', note, { passive: true });
  return () => {
    observer.disconnect();
    scroller.removeEventListener('scroll', note);
  };
}

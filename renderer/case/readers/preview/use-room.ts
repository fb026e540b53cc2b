import { type RefObject, useLayoutEffect, useState } from 'react';

/** While a pane is being resized, its page is drawn again only when the pointer rests. */
const rest = 150;

/** The width that the element has for what stands in it; 0 while it is hidden. */
export function useRoom(element: RefObject<HTMLElement | null>): number {
  const [room, setRoom] = useState(0);
  useLayoutEffect(() => {
    const box = element.current;
    if (!box) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isMeasured = false;
    const observer = new ResizeObserver(([entry]) => {
      const width = Math.floor(entry?.contentRect.width ?? 0);
      clearTimeout(timer);
      // A hidden pane keeps what it shows.
      if (width === 0) return;
      if (isMeasured) timer = setTimeout(() => setRoom(width), rest);
      else setRoom(width);
      isMeasured = true;
    });
    observer.observe(box);
    return () => {
      clearTimeout(timer);
      observer.disconnect();
    };
  }, [element]);
  return room;
}

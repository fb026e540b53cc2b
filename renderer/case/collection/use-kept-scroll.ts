import { useLayoutEffect, useRef, type RefObject } from 'react';

/**
 * A list stands where it was left: in its own tab, after it was hidden, and after a restart. To be told of every place
 * that the lawyer has scrolled to, by the function it returns.
 */
export function useKeptScroll(list: RefObject<HTMLElement | null>, offset: number, listName: string) {
  const stands = useRef({ offset: 0, listName });

  useLayoutEffect(() => {
    // What the list itself has reported needs no scrolling, which would hold back whoever scrolls on.
    if (stands.current.offset === offset && stands.current.listName === listName) return;
    stands.current = { offset, listName };
    scrollTo(list.current, offset);
  }, [list, listName, offset]);

  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    let wasSeen = false;
    const sizes = new ResizeObserver(() => {
      const isSeen = element.clientHeight > 0;
      // A hidden list can't be scrolled.
      if (isSeen && !wasSeen) scrollTo(element, stands.current.offset);
      wasSeen = isSeen;
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [list]);

  return (scrolledTo: number) => {
    stands.current = { offset: scrolledTo, listName };
  };
}

/** The rows that are in view then are drawn at once, not when the browser tells of it with the next frame. */
function scrollTo(list: HTMLElement | null, offset: number): void {
  list?.scrollTo(0, offset);
  list?.dispatchEvent(new Event('scroll'));
}

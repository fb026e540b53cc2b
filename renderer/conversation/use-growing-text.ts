import { useLayoutEffect, useRef, useState, type RefObject } from 'react';

interface GrowingText<T> {
  ref: RefObject<T | null>;
  children: string;
}

/**
 * The only text in an element, which may be long and still be written. The browser is given nothing but its new words: a
 * text that is set anew would be laid out from its beginning, and what is marked in it would be marked no more.
 */
export function useGrowingText<T extends HTMLElement>(text: string): GrowingText<T> {
  const ref = useRef<T>(null);
  // To React it stays what it was at first.
  const [children] = useState(text);
  const shown = useRef(text);
  useLayoutEffect(() => {
    const before = shown.current;
    if (before === text) return;
    shown.current = text;
    const node = ref.current!.firstChild;
    // While words are sought in it, only its beginning stands there, and marks behind it.
    if (node instanceof Text && node.data === before && text.startsWith(before)) {
      node.appendData(text.slice(before.length));
    } else {
      ref.current!.textContent = text;
    }
  }, [text]);
  return { ref, children };
}

import { createElement, Fragment, use, useEffect, useRef, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { PlaceKeeper } from './keep-place.ts';
import { LeastRecentlyUsed } from './least-recently-used.ts';
import { drawMarkdown, type DrawnMarkdown } from './markdown-drawing.ts';

/** Messages whose rows are gone stay drawn for a while, so that a thread opened again is there at once. */
const drawnMessages = new LeastRecentlyUsed<DrawnMarkdown>(4_000_000, (text) => text.length);

interface Drawing {
  text: string;
  drawn: DrawnMarkdown;
  /** On the page's clock: until then the rest of the text waits, so that the page has time for other things. */
  pauseUntil: number;
}

/** The elements of a message. A long one, and one that grows faster than it can be drawn, comes bit by bit. */
export function useDrawnMarkdown(text: string): ReactNode {
  const [held, setHeld] = useState(() => drawFurther(undefined, text));
  const drawing = held.text === text ? held : drawFurther(held, text);
  if (drawing !== held) setHeld(drawing);

  const keepPlace = use(PlaceKeeper);
  useEffect(() => {
    if (drawing.drawn.text === drawing.text) return undefined;
    const drawOn = () => keepPlace(() => flushSync(() => setHeld(drawFurther(drawing, drawing.text))));
    const timer = setTimeout(drawOn, drawing.pauseUntil - performance.now());
    return () => clearTimeout(timer);
  }, [drawing, keepPlace]);

  const latest = useRef(drawing.drawn);
  useEffect(() => {
    latest.current = drawing.drawn;
  }, [drawing]);
  useEffect(() => () => drawnMessages.set(latest.current.text, latest.current), []);

  return [...drawing.drawn.blocks, ...drawing.drawn.openBlocks].map(({ start, element }) =>
    createElement(Fragment, { key: start }, element),
  );
}

function drawFurther(held: Drawing | undefined, text: string): Drawing {
  const known = drawnMessages.get(text);
  if (known) return { text, drawn: known, pauseUntil: 0 };
  const start = performance.now();
  if (held && start < held.pauseUntil && text.startsWith(held.drawn.text)) return { ...held, text };
  const drawn = drawMarkdown(held?.drawn, text);
  const end = performance.now();
  return { text, drawn, pauseUntil: end - start > 8 ? 2 * end - start : 0 };
}

import { createElement, use, useEffect, useRef, useState, type ReactElement, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { GrowingBlock } from './growing-block.ts';
import { PlaceKeeper } from './keep-place.ts';
import { LeastRecentlyUsed } from './least-recently-used.ts';
import { drawMarkdown, type DrawnBlock, type DrawnMarkdown } from './markdown-drawing.ts';
import { MessagePart } from './message-part.tsx';

/** Messages whose rows are gone stay drawn for a while, so that a thread opened again is there at once. */
const drawnMessages = new LeastRecentlyUsed<DrawnMarkdown>(4_000_000, (text) => text.length);

/** A message that has not grown for so long is taken for finished, until it does. */
const PAUSE_MS = 1000;

interface Drawing {
  text: string;
  drawn: DrawnMarkdown;
  /** On the page's clock: until then the rest of the text waits, so that the page has time for other things. */
  pauseUntil: number;
  /** Until then the next words may complete what is held back at the end. */
  openUntil: number;
  isGrowing: boolean;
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
    const timer = setTimeout(drawOn, Math.max(drawing.pauseUntil, drawing.openUntil) - performance.now());
    return () => clearTimeout(timer);
  }, [drawing, keepPlace]);
  useEffect(() => {
    if (!drawing.isGrowing) return undefined;
    const finish = () => keepPlace(() => flushSync(() => setHeld((now) => ({ ...now, isGrowing: false }))));
    const timer = setTimeout(finish, PAUSE_MS);
    return () => clearTimeout(timer);
  }, [drawing.text, drawing.isGrowing, keepPlace]);

  const latest = useRef(drawing.drawn);
  useEffect(() => {
    latest.current = drawing.drawn;
  }, [drawing]);
  useEffect(() => () => drawnMessages.set(latest.current.text, latest.current), []);

  return inParts(drawing);
}

/** So many blocks stand together. Those of a short answer stand alone. */
const PART = 24;

const finishedParts = new WeakMap<DrawnBlock, ReactElement>();

/**
 * The blocks of a long answer in parts, each of which stays where it is from its first block on: text that is marked
 * there stays marked. A part never begins or ends with a heading, which stands closer to what follows it.
 */
function inParts({ drawn, isGrowing }: Drawing): ReactNode[] {
  const blocks = [...drawn.blocks, ...drawn.openBlocks];
  const elementOf = (block: DrawnBlock) =>
    isGrowing && block === blocks.at(-1) && !block.isWhole ? blockElement(block, true) : finishedBlock(block);
  const elements: ReactNode[] = [];
  let start = 0;
  const endPart = (end: number) => {
    const part = blocks.slice(start, end);
    if (start === 0) elements.push(...part.map(elementOf));
    else elements.push(partElement(part, end <= drawn.blocks.length && end < blocks.length, elementOf));
    start = end;
  };
  for (let at = PART; at < blocks.length; at++) {
    if (at - start >= PART && !blocks[at - 1]!.isHeading && !blocks[at]!.isHeading) endPart(at);
  }
  endPart(blocks.length);
  return elements;
}

function partElement(
  part: readonly DrawnBlock[],
  isFinished: boolean,
  elementOf: (block: DrawnBlock) => ReactElement,
): ReactElement {
  const first = part[0]!;
  const known = isFinished && finishedParts.get(first);
  if (known) return known;
  const element = createElement(MessagePart, { key: `part ${first.start}`, isFinished }, part.map(elementOf));
  if (isFinished) finishedParts.set(first, element);
  return element;
}

const finishedBlocks = new WeakMap<DrawnBlock, ReactElement>();

/** The same element each time: of thousands of blocks only those that changed are looked at. */
function finishedBlock(block: DrawnBlock): ReactElement {
  const known = finishedBlocks.get(block) ?? blockElement(block, false);
  finishedBlocks.set(block, known);
  return known;
}

function blockElement({ start, element }: DrawnBlock, isGrowing: boolean): ReactElement {
  return createElement(GrowingBlock, { key: start, value: isGrowing }, element);
}

function drawFurther(held: Drawing | undefined, text: string): Drawing {
  // A message that is nothing but the beginning of bold words has just begun.
  const isGrowing = held
    ? held.text === text
      ? held.isGrowing
      : text.startsWith(held.text)
    : /^\*+[^*\n]*$/.test(text);
  const known = drawnMessages.get(text);
  if (known) return { text, drawn: known, pauseUntil: 0, openUntil: 0, isGrowing };
  const start = performance.now();
  if (held && start < held.pauseUntil && text.startsWith(held.drawn.text)) return { ...held, text, isGrowing };
  // The end is drawn as it stands when nothing more has come for a while.
  const ready = held?.text !== text && isGrowing ? withoutOpenEnd(text) : text;
  const drawn = drawMarkdown(held?.drawn, ready);
  const end = performance.now();
  return {
    text,
    drawn,
    pauseUntil: end - start > 8 ? 2 * end - start : 0,
    openUntil: ready === text ? 0 : end + PAUSE_MS,
    isGrowing,
  };
}

/**
 * Without a link at its end that only its next words will make one, the head of a table that has no line below it yet, and
 * asterisks that may become bold words.
 */
function withoutOpenEnd(text: string): string {
  const end = text.slice(-600);
  const open = /!?\[[^[\]\n]{0,250}(?:\](?:\([^()\n]{0,250})?)?$|(?<=^|\n\n)\|[^\n]*(?:\n[ |:-]*)?$|\*+$/.exec(end);
  return open ? text.slice(0, text.length - end.length + open.index) : text;
}

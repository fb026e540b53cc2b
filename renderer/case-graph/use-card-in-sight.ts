import { useReactFlow } from '@xyflow/react';
import { type RefObject, useEffect } from 'react';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { cardWidth } from './first-positions.ts';

/** Between the card and the edge of the canvas. */
const margin = 16;
/** The buttons lie over the canvas at its right edge. */
const buttonsWidth = 40;

const report = (failure: unknown) => console.error('corvelane: the graph could not be moved', failure);

/**
 * What a card opens stands beside the canvas and takes room from it. The canvas is then moved, by no more than it takes,
 * so that the card stays in sight. The same brings in sight whole what the keyboard reaches.
 */
export function useCardInSight(inside: RefObject<HTMLElement | null>, selectedNodeId: string | undefined): void {
  const flow = useReactFlow();
  const bringBack = useStableCallback((width: number, height: number) => {
    const card = selectedNodeId === undefined ? undefined : flow.getNode(selectedNodeId);
    if (!card || width === 0) return;
    const { x, y, zoom } = flow.getViewport();
    const cardHeight = card.measured?.height ?? 0;
    const beyond = (end: number, size: number) => Math.max(0, end + margin - size);
    const dx = beyond(x + (card.position.x + cardWidth) * zoom + buttonsWidth, width);
    const dy = beyond(y + (card.position.y + cardHeight) * zoom, height);
    if (dx === 0 && dy === 0) return;
    flow.setViewport({ x: x - dx, y: y - dy, zoom }).catch(report);
  });
  const bringReached = useStableCallback((reached: DOMRect, canvas: DOMRect) => {
    const dx = outside(reached.left - canvas.left, reached.width, canvas.width - buttonsWidth);
    const dy = outside(reached.top - canvas.top, reached.height, canvas.height);
    if (dx === 0 && dy === 0) return;
    const { x, y, zoom } = flow.getViewport();
    flow.setViewport({ x: x - dx, y: y - dy, zoom }).catch(report);
  });
  useEffect(() => {
    const canvas = inside.current?.closest('.react-flow');
    if (!canvas) return undefined;
    let before = canvas.getBoundingClientRect();
    const observer = new ResizeObserver(([entry]) => {
      const now = entry!.contentRect;
      // A hidden canvas has no size, and comes back as it was.
      if (now.width === 0) return;
      if (now.width < before.width || now.height < before.height) bringBack(now.width, now.height);
      before = now;
    });
    observer.observe(canvas);
    const reach = ({ target }: Event) => {
      if (!(target instanceof Element) || !target.matches('.react-flow__node, .react-flow__edge')) return;
      // What is pressed stays below the pointer.
      if (!target.matches(':focus-visible')) return;
      // The browser has scrolled to it, which the canvas takes back on the next frame.
      canvas.scrollTo({ top: 0, left: 0, behavior: 'instant' });
      bringReached(target.getBoundingClientRect(), canvas.getBoundingClientRect());
    };
    canvas.addEventListener('focusin', reach);
    return () => {
      observer.disconnect();
      canvas.removeEventListener('focusin', reach);
    };
  }, [inside, bringBack, bringReached]);
}

/** How far something reaches beyond the room, at its beginning or its end. What has no room shows its beginning. */
function outside(start: number, size: number, room: number): number {
  if (start < margin) return start - margin;
  return Math.min(Math.max(0, start + size + margin - room), start - margin);
}

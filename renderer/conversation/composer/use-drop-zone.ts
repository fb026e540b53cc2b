import { useEffect, useState, type RefObject } from 'react';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { hasFilesInDataTransfer } from './attachments.ts';

/**
 * The whole pane around the element takes files, since nobody aims at the composer below a long answer. True while they
 * are over it.
 */
export function useDropZone(inside: RefObject<HTMLElement | null>, onDrop: (event: DragEvent) => void): boolean {
  /** Of entered elements: the pointer leaves one when it has entered the next. */
  const [depth, setDepth] = useState(0);
  const drop = useStableCallback(onDrop);

  useEffect(() => {
    const pane = inside.current?.closest<HTMLElement>('.assistant') ?? inside.current;
    if (!pane) return undefined;
    const events = new AbortController();
    const listen = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', act: (event: DragEvent) => void) =>
      pane.addEventListener(
        type,
        (event) => {
          const hasFiles = event.dataTransfer !== null && hasFilesInDataTransfer(event.dataTransfer);
          // Dragged text stays out of the composer.
          if (hasFiles || (type === 'drop' && inside.current?.contains(event.target as Node))) event.preventDefault();
          if (!hasFiles) return;
          act(event);
        },
        { signal: events.signal },
      );
    listen('dragenter', () => setDepth((entered) => entered + 1));
    listen('dragover', (event) => {
      event.dataTransfer!.dropEffect = 'copy';
      setDepth((entered) => entered || 1);
    });
    listen('dragleave', () => setDepth((entered) => Math.max(0, entered - 1)));
    listen('drop', (event) => {
      setDepth(0);
      drop(event);
    });
    return () => events.abort();
  }, [inside, drop]);

  return depth > 0;
}

import { useEffect, useRef, type ReactNode } from 'react';

interface MessagePartProps {
  /** Nothing in it changes any more. */
  isFinished: boolean;
  children?: ReactNode;
}

/** Some blocks of a long message, which the browser leaves out of its work while nobody sees them. */
export function MessagePart({ isFinished, children }: MessagePartProps) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const part = element.current;
    const pane = part?.closest('.timeline-pane');
    return isFinished && part && pane ? leaveOutUnseen(part, pane) : undefined;
  }, [isFinished]);
  return (
    <div ref={element} className="prose message-part">
      {children}
    </div>
  );
}

/**
 * Once it has been measured. In a pane of another width it keeps the height it had until the reader comes near; when it
 * then grows above the view, what is read stays where it is.
 */
function leaveOutUnseen(part: HTMLElement, pane: Element): () => void {
  let height = 0;
  const observer = new ResizeObserver((entries) => {
    const before = height;
    height = entries.at(-1)!.borderBoxSize[0]!.blockSize;
    // In a pane that isn't shown nothing has a height.
    if (height === 0) return;
    if (before === 0) {
      part.style.containIntrinsicHeight = `auto ${height}px`;
      part.classList.add('is-finished');
      return;
    }
    const endBefore = part.getBoundingClientRect().bottom - (height - before);
    if (endBefore <= pane.getBoundingClientRect().top) pane.scrollTop += height - before;
  });
  observer.observe(part);
  return () => observer.disconnect();
}

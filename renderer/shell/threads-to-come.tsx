import { useEffect, useRef } from 'react';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** Holds the place of a project's threads until the list is scrolled to within a screen of the project. */
export function ThreadsToCome({ height, onNear }: { height: number; onNear: () => void }) {
  const place = useRef<HTMLDivElement>(null);
  const tell = useStableCallback(onNear);
  useEffect(() => {
    // The project itself: what lies in one that is out of view counts as hidden.
    const project = place.current?.closest('.project');
    return project ? whenNear(project, tell) : undefined;
  }, [tell]);
  return <div ref={place} style={{ height }} />;
}

const listeners = new WeakMap<Element, () => void>();
const observers = new WeakMap<Element, IntersectionObserver>();

/** One observer for all projects of a list: the browser asks each observer anew in every frame that it draws. */
function whenNear(project: Element, tell: () => void): () => void {
  const list = project.closest('.sidebar-lists');
  const key = list ?? document.documentElement;
  const observer =
    observers.get(key) ?? new IntersectionObserver(tellListeners, { root: list, rootMargin: '100% 0px' });
  observers.set(key, observer);
  listeners.set(project, tell);
  observer.observe(project);
  return () => observer.unobserve(project);
}

function tellListeners(entries: readonly IntersectionObserverEntry[]): void {
  for (const { isIntersecting, target } of entries) if (isIntersecting) listeners.get(target)?.();
}

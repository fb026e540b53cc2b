import { useEffect, useRef } from 'react';
import { useStableCallback } from '../ui/use-stable-callback.ts';

/** Holds the place of a project's threads until the list is scrolled to within a screen of the project. */
export function ThreadsToCome({ height, onNear }: { height: number; onNear: () => void }) {
  const place = useRef<HTMLDivElement>(null);
  const tell = useStableCallback(onNear);
  useEffect(() => {
    // The project itself: what lies in one that is out of view counts as hidden.
    const project = place.current?.closest('.project');
    if (!project) return undefined;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && tell(),
      { root: project.closest('.sidebar-lists'), rootMargin: '100% 0px' },
    );
    observer.observe(project);
    return () => observer.disconnect();
  }, [tell]);
  return <div ref={place} style={{ height }} />;
}

import { useEffect, useReducer } from 'react';
import { withRest } from './display-items.ts';

/** How long the selected thread has been working, told anew every second while it works. */
export function useRunningLabel(startedAt: string | undefined): string {
  const [, countOn] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!startedAt) return undefined;
    const timer = setInterval(countOn, 1000);
    return () => clearInterval(timer);
  }, [startedAt]);
  return formatRunningLabel(startedAt);
}

/** Not translated: the label reads the same in both languages. */
function formatRunningLabel(startedAt: string | undefined): string {
  const elapsed = startedAt ? Date.now() - Date.parse(startedAt) : Number.NaN;
  if (Number.isNaN(elapsed)) return 'Working…';
  const seconds = Math.max(1, Math.floor(elapsed / 1000));
  if (seconds < 60) return `Working for ${seconds}s`;
  return `Working for ${withRest(`${Math.floor(seconds / 60)}m`, seconds % 60, 's')}`;
}

import { useCallback, useLayoutEffect, useRef } from 'react';

/**
 * One function for the life of the component that always does what the latest one would. For callbacks handed to long
 * lists, whose rows are drawn again when any of their props changes. Not to be called while drawing.
 */
export function useStableCallback<Args extends readonly unknown[], Result>(
  callback: (...args: Args) => Result,
): (...args: Args) => Result {
  const latest = useRef(callback);
  useLayoutEffect(() => {
    latest.current = callback;
  });
  return useCallback((...args: Args) => latest.current(...args), []);
}

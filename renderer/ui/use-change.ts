import { useState } from 'react';

/**
 * Reacts to another value before anything is drawn with it. `react` may set state of the calling component, and does
 * nothing else: it runs while the component is being drawn.
 */
export function useChange<Value>(value: Value, react: (before: Value) => void): void {
  const [seen, setSeen] = useState(value);
  if (Object.is(seen, value)) return;
  setSeen(value);
  react(seen);
}

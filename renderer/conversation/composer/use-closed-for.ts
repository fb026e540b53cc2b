import { useState } from 'react';
import { useChange } from '../../ui/use-change.ts';

/** Keeps a menu closed while the draft is one certain text. Any other text lifts that, for this text too. */
export function useClosedFor(text: string): [isClosed: boolean, closeFor: (text: string | undefined) => void] {
  const [closed, setClosed] = useState<string>();
  useChange(text, () => {
    if (closed !== text) setClosed(undefined);
  });
  return [closed === text, setClosed];
}

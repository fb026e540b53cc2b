import type { KeyboardEvent } from 'react';

/**
 * While an input method composes, its keys choose and confirm characters and mean nothing to the page. The first key of
 * a composition has only the code that stands for "the input method has taken it".
 */
export function isComposing(event: KeyboardEvent): boolean {
  return event.nativeEvent.isComposing || event.keyCode === 229;
}

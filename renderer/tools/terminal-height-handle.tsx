/*
 * Changes the terminal's height by pointer or arrow keys and reports each new height, clamped,
 * through onResize. It keeps no height itself but measures its parent element. One AbortController
 * ends a drag by removing all its window listeners.
 */
import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { clampTerminalHeight } from '../ui/terminal-keys.ts';

/** The strip along the terminal's upper edge, by which its height is dragged. */
export function TerminalHeightHandle({ onResize }: { onResize: (height: number) => void }) {
  const { t } = useI18n();
  const drag = useRef<AbortController>(undefined);
  // Without this, listeners on the window would outlive the strip.
  useEffect(() => () => drag.current?.abort(), []);

  const startResize = (press: PointerEvent<HTMLDivElement>) => {
    if (press.button !== 0) return;
    press.preventDefault();
    drag.current?.abort();
    const events = new AbortController();
    drag.current = events;
    // Measured once, as moves are counted from the press: from 300, pressed at 500 and moved to
    // 460, it asks for 340.
    const startHeight = heightOf(press.currentTarget);
    const options = { signal: events.signal };
    window.addEventListener(
      'pointermove',
      ({ clientY }) => onResize(clampTerminalHeight(startHeight + press.clientY - clientY)),
      options,
    );
    // Losing the window's focus ends the drag too, since the release may then go unheard.
    for (const end of ['pointerup', 'pointercancel', 'blur'] as const)
      window.addEventListener(end, () => events.abort(), options);
  };
  const moveByKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const direction = { ArrowUp: 1, ArrowDown: -1 }[event.key];
    // Other keys keep their usual effect.
    if (!direction) return;
    event.preventDefault();
    onResize(clampTerminalHeight(heightOf(event.currentTarget) + direction * (event.shiftKey ? 40 : 10)));
  };

  return (
    <div
      className="splitter is-top"
      role="separator"
      tabIndex={0}
      aria-orientation="horizontal"
      aria-label={t('Terminal height')}
      onPointerDown={startResize}
      onKeyDown={moveByKey}
    />
  );
}

/** As shown: the page may have less room than was asked for. */
function heightOf(handle: HTMLElement): number {
  return handle.parentElement?.getBoundingClientRect().height ?? 0;
}

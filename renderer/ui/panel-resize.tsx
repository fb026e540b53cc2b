/*
 * Lets the user set a side panel's width by pointer or keyboard and remembers it between page
 * loads. The hook holds the preferred width and the handle reports changes to its owner: onResize
 * for passing widths during a drag, onCommit for final ones. A press starts one drag, whose
 * listeners live outside React's rendering and read the newest props through a ref. Release
 * commits; any other ending goes back to the preferred width.
 */
import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type PointerEvent as ReactPointerEvent,
} from 'react';
import { useI18n } from './i18n.tsx';
import { readStorage, writeStorage } from './page-storage.ts';

export interface PanelWidth {
  /** What the user asked for, also while the window has no room for it. */
  preferred: number;
  /** Changes the width for the running page alone. */
  resize: (width: number) => void;
  /** Changes the width and stores it. */
  commit: (width: number) => void;
}

/** The width that the user gave a side panel. */
export function usePanelWidth(id: string, initial: number, min: number, max: number): PanelWidth {
  const key = `corvelane:panel-width:${id}:v1`;
  // Storage is read for the first render alone. Blank text must become NaN, because Number('') is
  // 0 and would be clamped to min instead of giving initial. The initial width itself isn't
  // clamped.
  const [preferred, setPreferred] = useState(() => {
    const stored = readStorage(key);
    const width = stored?.trim() ? Number(stored) : Number.NaN;
    return Number.isFinite(width) ? clampPanelWidth(width, min, max) : initial;
  });
  const resize = useCallback((width: number) => setPreferred(clampPanelWidth(width, min, max)), [min, max]);
  const commit = useCallback(
    (width: number) => {
      resize(width);
      writeStorage(key, String(clampPanelWidth(width, min, max)));
    },
    [key, min, max, resize],
  );
  return { preferred, resize, commit };
}

/**
 * The minimum is applied last and so wins when the two cross: with min 200 and max 180, every
 * finite width becomes 200.
 */
export function clampPanelWidth(width: number, min: number, max: number): number {
  return Math.round(Math.max(min, Math.min(width, max)));
}

export function useWindowWidth(): number {
  return useSyncExternalStore(onWindowResize, () => window.innerWidth);
}

/**
 * Stands outside the hook to stay the same function, or useSyncExternalStore would subscribe anew
 * after each render.
 */
function onWindowResize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

interface PanelResizeHandleProps {
  /** The width as shown. */
  width: number;
  /** What a cancelled drag goes back to. */
  preferredWidth?: number;
  min: number;
  max: number;
  /** The panel's edge on which the handle lies. */
  edge: 'left' | 'right';
  defaultWidth: number;
  label: string;
  onResize: (width: number) => void;
  onCommit: (width: number) => void;
}

export function PanelResizeHandle(props: PanelResizeHandleProps) {
  const { width, min, max, edge, defaultWidth, label, onCommit } = props;
  const { t } = useI18n();
  // A drag outlives many renders, and through this ref its listeners find the present limits and
  // callbacks.
  const current = useRef(props);
  const cancelDrag = useRef<(() => void) | undefined>(undefined);

  useLayoutEffect(() => {
    current.current = props;
  });

  // A panel that goes away in mid-drag would otherwise leave its window listeners and the class on
  // the root element behind.
  useEffect(() => () => cancelDrag.current?.(), []);

  const startDrag = (event: ReactPointerEvent<HTMLDivElement>) => {
    // A second pointer is ignored while a drag is running.
    if (event.button !== 0 || cancelDrag.current) return;
    event.preventDefault();
    event.currentTarget.focus();
    cancelDrag.current = followPointer(event, current, () => {
      cancelDrag.current = undefined;
    });
  };

  const moveByKey = (event: KeyboardEvent) => {
    // Arrows move the edge, not the width: at a left edge with width 300, Shift+ArrowRight gives
    // 260.
    const step = (event.shiftKey ? 40 : 10) * (edge === 'right' ? 1 : -1);
    const next = { Home: min, End: max, ArrowRight: width + step, ArrowLeft: width - step }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    onCommit(clampPanelWidth(next, min, max));
  };

  return (
    <div
      className={`splitter is-${edge}`}
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={Math.round(width)}
      aria-valuemin={Math.round(min)}
      aria-valuemax={Math.round(max)}
      title={t('Drag to resize. Arrow keys adjust width; double-click resets.')}
      onPointerDown={startDrag}
      onKeyDown={moveByKey}
      onDoubleClick={() => onCommit(defaultWidth)}
    />
  );
}

/** One drag, from the press to its release. Returns what cancels it. */
function followPointer(
  press: ReactPointerEvent<HTMLDivElement>,
  handle: { readonly current: PanelResizeHandleProps },
  onEnd: () => void,
): () => void {
  const element = press.currentTarget;
  const { pointerId, clientX: startX } = press;
  // The drag counts from the width as shown, so that the edge stays under the pointer even where
  // the preferred width is larger.
  const { width: startWidth, preferredWidth = startWidth, edge } = handle.current;
  const direction = edge === 'right' ? 1 : -1;
  const events = new AbortController();
  const options = { signal: events.signal };
  let frame = 0;
  let latest = startWidth;

  // With a left edge, a start at width 300 and x 500, moving to x 460 gives 300 + (-40 × -1) =
  // 340.
  const widthAt = (x: number) =>
    clampPanelWidth(startWidth + (x - startX) * direction, handle.current.min, handle.current.max);

  const end = () => {
    cancelAnimationFrame(frame);
    // First, or letting the pointer go would count as losing it.
    events.abort();
    document.documentElement.classList.remove('panel-resizing');
    if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId);
    onEnd();
  };

  // Nothing is committed here, only shown again. Ending first drops a waiting frame that could
  // bring back the dragged width.
  const cancel = () => {
    end();
    handle.current.onResize(preferredWidth);
  };

  const ofThisPointer = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) act(event);
  };

  element.setPointerCapture(pointerId);
  document.documentElement.classList.add('panel-resizing');
  window.addEventListener(
    'pointermove',
    ofThisPointer((event) => {
      latest = widthAt(event.clientX);
      // At most one frame waits at a time; further moves only replace the latest width, which it
      // reads when it runs.
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        handle.current.onResize(latest);
      });
    }),
    options,
  );
  window.addEventListener(
    'pointerup',
    ofThisPointer((event) => {
      // The waiting frame is dropped before the commit, which takes its width from the point of
      // release.
      end();
      handle.current.onCommit(widthAt(event.clientX));
    }),
    options,
  );
  window.addEventListener('pointercancel', ofThisPointer(cancel), options);
  element.addEventListener('lostpointercapture', ofThisPointer(cancel), options);
  window.addEventListener('blur', cancel, options);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      cancel();
    },
    options,
  );
  return cancel;
}

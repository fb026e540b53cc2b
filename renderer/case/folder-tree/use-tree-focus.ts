import { useCallback, useLayoutEffect, useRef, useState, type FocusEvent } from 'react';
import { afterMove } from './folder-paths.ts';

/**
 * The whole tree is one stop of the Tab key. When the row that has the focus leaves, the same row at its new place gets
 * it, or else its neighbour: whoever works by keyboard stays where they were.
 */
export function useTreeFocus(paths: readonly string[], preferred: string) {
  const list = useRef<HTMLDivElement>(null);
  const [last, setLast] = useState<string>();
  const focused = useRef<{ path: string; index: number }>(undefined);
  const lastMove = useRef<{ from: string; to: string }>(undefined);

  // After every drawing: the row may leave while a dialog or menu that it opened still has the focus.
  useLayoutEffect(() => {
    const held = focused.current;
    if (!held) return;
    const index = paths.indexOf(held.path);
    if (index >= 0) focused.current = { path: held.path, index };
    if (document.activeElement !== document.body || paths.length === 0) return;
    const { from, to } = lastMove.current ?? { from: held.path, to: held.path };
    const path = [afterMove(held.path, from, to), held.path].find((one) => paths.includes(one));
    rowOf(list.current, path ?? paths[Math.min(held.index, paths.length - 1)])?.focus();
  });

  // Once for each row: the tree stays where the lawyer has scrolled it since.
  const toShow = useRef<string>(undefined);
  const bringIntoView = useCallback(() => {
    const row = rowOf(list.current, toShow.current);
    if (!row?.checkVisibility()) return;
    row.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    toShow.current = undefined;
  }, []);
  useLayoutEffect(bringIntoView);

  return {
    list,
    /** Brings a row into view, as soon as it is there. */
    show: useCallback(
      (path: string) => {
        toShow.current = path;
        bringIntoView();
      },
      [bringIntoView],
    ),
    tabStop: [last, preferred].find((path) => path !== undefined && paths.includes(path)) ?? paths[0],
    focus: (path: string | undefined) => rowOf(list.current, path)?.focus(),
    noteMove: (from: string, to: string) => {
      lastMove.current = { from, to };
    },
    handlers: {
      onFocus: ({ target }: FocusEvent<HTMLElement>) => {
        const path = target.dataset['path'];
        if (path === undefined) return;
        focused.current = { path, index: paths.indexOf(path) };
        setLast(path);
      },
      // A row that is taken away tells nothing; this one was left, unless for what it has opened.
      onBlur: ({ relatedTarget }: FocusEvent<HTMLElement>) => {
        if (!relatedTarget?.closest('[aria-modal], [role="menu"]')) focused.current = undefined;
      },
    },
  };
}

function rowOf(list: HTMLElement | null, path: string | undefined): HTMLElement | null {
  if (path === undefined) return null;
  return list?.querySelector<HTMLElement>(`[data-path="${CSS.escape(path)}"]`) ?? null;
}

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { writeStorage, writeWindowStorage } from '../../ui/page-storage.ts';
import { useHalfWritten } from '../../ui/use-half-written.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { ReadingState } from '../case-resource.ts';
import type { ResourceLayout, ResourceTab } from './resource-layout.ts';
import {
  editedWords,
  followingEdits,
  takeEditsFromBrowser,
  unkeptEdits,
  withBegunWords,
  withEdits,
  withoutEdits,
} from './unfinished-edits.ts';

/** So long after the last change the layout is stored. */
const quietBeforeSaving = 120;

export interface HeldLayout {
  /** As drawn. */
  layout: ResourceLayout;
  /** As it is at this moment, also in a callback that was made before. */
  now: () => ResourceLayout;
  change: (update: (layout: ResourceLayout) => ResourceLayout) => void;
  /** What a reader reports of its tab. */
  report: (tabId: string, changes: ReadingState) => void;
}

/** The open documents of one case, stored after every change. Passages that are being replaced are kept in `place`. */
export function useResourceLayout(
  storageKey: string,
  place: string,
  readAtStart: () => ResourceLayout,
  onSaved: (isSaved: boolean) => void,
): HeldLayout {
  const [layout, setLayout] = useState(readAtStart);
  const latest = useRef(layout);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const save = useStableCallback(() => {
    clearTimeout(timer.current);
    onSaved(store(storageKey, latest.current));
  });
  const saveSoon = useCallback(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(save, quietBeforeSaving);
  }, [save]);

  useEffect(() => {
    saveSoon();
    window.addEventListener('pagehide', save);
    return () => {
      window.removeEventListener('pagehide', save);
      clearTimeout(timer.current);
      store(storageKey, latest.current);
    };
  }, [save, saveSoon, storageKey]);

  const { written, isRead, read, write } = useHalfWritten(place);
  const operations = useMemo(() => {
    const change: HeldLayout['change'] = (update) => {
      const next = update(latest.current);
      if (next === latest.current) return;
      latest.current = next;
      setLayout(next);
      saveSoon();
    };
    const withReading = (held: ResourceLayout, tabId: string, changes: ReadingState): ResourceLayout => ({
      ...held,
      reading: { ...held.reading, [tabId]: { ...held.reading[tabId], ...changes } },
    });
    const edit = (tab: ResourceTab, changes: ReadingState) => {
      const before = latest.current.reading[tab.id] ?? {};
      const after = { ...before, ...changes };
      const reading = changes.editing && !before.editing ? withBegunWords(tab, after, read()) : after;
      change((held) => withReading(held, tab.id, reading));
      write(editedWords(tab, before, reading));
    };
    return {
      now: () => latest.current,
      change,
      report: (tabId: string, changes: ReadingState) => {
        const isScrolling = Object.keys(changes).every((name) => name === 'position');
        if (!isScrolling) {
          const tab = latest.current.groups.flatMap(({ tabs }) => tabs).find(({ id }) => id === tabId);
          if (tab && ('editing' in changes || 'replacement' in changes)) edit(tab, changes);
          else change((held) => withReading(held, tabId, changes));
          return;
        }
        // Nothing is drawn from it, and it comes with every frame.
        latest.current = withReading(latest.current, tabId, changes);
        saveSoon();
      },
    };
  }, [saveSoon, read, write]);

  const { change } = operations;
  useEffect(() => {
    if (!isRead) return;
    takeEditsFromBrowser(storageKey, write);
    write(unkeptEdits(latest.current, read()));
    change((held) => withEdits(held, read()));
  }, [isRead, storageKey, change, read, write]);
  const followed = useRef(written);
  useEffect(() => {
    const before = followed.current;
    followed.current = written;
    change((held) => followingEdits(held, before, written));
  }, [written, change]);

  return useMemo(() => ({ layout, ...operations }), [layout, operations]);
}

/**
 * For this window, and for those that are opened later. The program keeps what is being replaced: another window may have
 * saved it before this one looks at the case again.
 */
function store(storageKey: string, layout: ResourceLayout): boolean {
  const text = JSON.stringify(withoutEdits(layout));
  writeWindowStorage(storageKey, text);
  return writeStorage(storageKey, text);
}

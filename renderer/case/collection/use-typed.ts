import { useCallback, useEffect, useState } from 'react';
import { isRecord } from '../../../common/read-json.ts';
import { readStoredRecord, removeStorage, writeStorage } from '../../ui/page-storage.ts';

/** What was typed over a record, and not saved yet: the touched fields alone, so that the others follow the record. */
export type Typed = Readonly<Record<string, unknown>>;

/**
 * Everything typed and not saved in one case, by the id of what it is about. It outlives a look at another tab or
 * project, and the window.
 */
export function useTyped(matterId: string) {
  const key = `workpaper-drafts:${matterId}`;
  const [typed, setTyped] = useState<Typed>(() => readStoredRecord(key) ?? {});

  useEffect(() => {
    if (Object.keys(typed).length > 0) writeStorage(key, JSON.stringify(typed));
    else removeStorage(key);
  }, [key, typed]);

  return {
    typedOver: (id: string): Typed | undefined => {
      const held = typed[id];
      return isRecord(held) ? held : undefined;
    },
    type: useCallback(
      (id: string, fields: Typed) =>
        setTyped((before) => ({ ...before, [id]: { ...(isRecord(before[id]) ? before[id] : {}), ...fields } })),
      [],
    ),
    forget: useCallback((id: string) => setTyped(({ [id]: _saved, ...others }) => others), []),
  };
}

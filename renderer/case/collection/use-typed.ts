import { useCallback } from 'react';
import { isRecord } from '../../../common/read-json.ts';
import { type StoredRecord, useSharedRecord } from '../../ui/shared-record.ts';

/**
 * Everything typed and not saved in one case, by the id of what it is about: the touched fields alone, so that the others
 * follow the record. It outlives a look at another tab or project, and the window.
 */
export function useTyped(matterId: string) {
  const [typed, change] = useSharedRecord(`workpaper-drafts:${matterId}`);
  return {
    typedOver: (id: string): StoredRecord | undefined => {
      const held = typed[id];
      return isRecord(held) ? held : undefined;
    },
    type: useCallback(
      (id: string, fields: StoredRecord) =>
        change((before) => ({ ...before, [id]: { ...(isRecord(before[id]) ? before[id] : {}), ...fields } })),
      [change],
    ),
    forget: useCallback((id: string) => change(({ [id]: _saved, ...others }) => others), [change]),
  };
}

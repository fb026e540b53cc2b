import { useCallback } from 'react';
import type { HalfWritten } from '../../../common/half-written.ts';
import { isRecord } from '../../../common/read-json.ts';
import { useHalfWritten } from '../../ui/use-half-written.ts';

/**
 * Everything typed and not saved in one case, by the id of what it is about: the touched fields alone, so that the others
 * follow the record.
 */
export function useTyped(matterId: string) {
  const { written, read, isRead, write } = useHalfWritten(`workpapers:${matterId}`);
  return {
    isRead,
    typedOver: (id: string) => fieldsOf(written, id),
    type: useCallback(
      (id: string, fields: HalfWritten) => write({ [id]: { ...fieldsOf(read(), id), ...fields } }),
      [read, write],
    ),
    forget: useCallback((id: string) => write({ [id]: null }), [write]),
  };
}

function fieldsOf(written: HalfWritten, id: string): HalfWritten | undefined {
  const held = written[id];
  return isRecord(held) ? held : undefined;
}

import { isRecord } from '../../common/read-json.ts';
import { readStoredRecord, removeStorage, writeStorage } from '../ui/page-storage.ts';
import type { TimelineViewportAnchor } from './keep-place.ts';

/** Where a reader is who has left the end of a thread. */
export interface ReadingPosition {
  scrollTop: number;
  anchor: TimelineViewportAnchor | undefined;
}

const KEY = 'corvelane:reading-places:v1';
/** A reader comes back to what was open; older threads begin at their end again. */
const MOST = 20;
/** Scrolling tells a new place with every frame. */
const DELAY_MS = 300;

/** The places of threads as an earlier run of the program has left them. */
export function readKeptPlaces(): Map<string, ReadingPosition> {
  return new Map(
    Object.entries(readStoredRecord(KEY) ?? {}).flatMap(([sessionKey, place]) => {
      if (!isRecord(place) || typeof place['scrollTop'] !== 'number') return [];
      const { scrollTop, messageId, viewportY } = place;
      const anchor =
        typeof messageId === 'string' && typeof viewportY === 'number' ? { messageId, viewportY } : undefined;
      return [[sessionKey, { scrollTop, anchor }]];
    }),
  );
}

const changed = new Map<string, ReadingPosition | undefined>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** Keeps a thread's place over the end of the program; none while its reader is at its end. */
export function keepPlaceOfThread(sessionKey: string, place: ReadingPosition | undefined): void {
  changed.set(sessionKey, place);
  timer ??= setTimeout(writeChanged, DELAY_MS);
}

/** Other windows keep the places of their own threads in the same record. */
function writeChanged(): void {
  timer = undefined;
  const stored = Object.entries(readStoredRecord(KEY) ?? {}).filter(([sessionKey]) => !changed.has(sessionKey));
  const own = [...changed].flatMap(([sessionKey, place]) => {
    if (!place) return [];
    const { messageId, viewportY } = place.anchor ?? {};
    return [[sessionKey, { scrollTop: place.scrollTop, messageId, viewportY }] as const];
  });
  changed.clear();
  const places = [...stored, ...own].slice(-MOST);
  if (places.length > 0) writeStorage(KEY, JSON.stringify(Object.fromEntries(places)));
  else removeStorage(KEY);
}

import { useSyncExternalStore } from 'react';
import type { HalfWritten } from '../../common/half-written.ts';
import { useHalfWrittenWords } from './app-state.tsx';

export interface HeldWords {
  /** By their names; the same record until something changes. */
  written: HalfWritten;
  /** The same as it is now, also before anything was drawn with it. */
  read: () => HalfWritten;
  /** False until it is known what was written before. */
  isRead: boolean;
  /** Null takes a name away. The function stays the same for a place. */
  write: (words: HalfWritten) => void;
}

/**
 * What is half-written in a place, such as "workpapers:<case>". It is there again in every window and after every end of the
 * program, until it is taken away: when it is saved, sent or cancelled.
 */
export function useHalfWritten(place: string): HeldWords {
  const words = useHalfWrittenWords().at(place);
  const written = useSyncExternalStore(words.subscribe, words.read);
  return { written, read: words.read, isRead: words.isRead(), write: words.change };
}

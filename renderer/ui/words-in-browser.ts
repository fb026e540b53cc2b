import type { HalfWritten } from '../../common/half-written.ts';
import { readStoredRecord, removeStorage } from './page-storage.ts';

interface FoundWords {
  words: HalfWritten;
  /** For when the program has them. */
  forget: () => void;
}

/** Earlier versions kept half-written words in the browser's storage. What still lies there for a place is taken over once. */
export function wordsInBrowser(place: string): FoundWords | undefined {
  const key = place.replace(/^workpapers:/, 'workpaper-drafts:');
  const words = readStoredRecord(key);
  return words && { words, forget: () => removeStorage(key) };
}

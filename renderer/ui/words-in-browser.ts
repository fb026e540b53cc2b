import type { ComposerAttachment } from '../../common/composer.ts';
import type { HalfWritten } from '../../common/half-written.ts';
import { newThreadPlace, wordsOfAttached, wordsOfNewThread } from '../../common/new-thread-draft.ts';
import { isRecord } from '../../common/read-json.ts';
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
  return words ? { words, forget: () => removeStorage(key) } : newThreadsIn(place);
}

const NEW_THREADS = 'corvelane:new-conversation:v1:';

/** Each window had one of its own, and they may have been for the same project. */
function newThreadsIn(place: string): FoundWords | undefined {
  const found = Object.keys(localStorage)
    .filter((key) => key.startsWith(NEW_THREADS))
    .map((key) => ({ key, stored: readStoredRecord(key) ?? {} }))
    .filter(({ stored }) => newThreadPlace(String(stored['rootWorkspaceId'])) === place);
  if (found.length === 0) return undefined;
  const prompts = found.map(({ stored }) => stored['prompt']).filter((prompt) => typeof prompt === 'string');
  const attachments = found
    .flatMap(({ stored }): unknown[] => (Array.isArray(stored['attachments']) ? stored['attachments'] : []))
    .filter((one) => isRecord(one) && typeof one['id'] === 'string') as ComposerAttachment[];
  const prompt = prompts.filter(Boolean).join('\n\n');
  return {
    words: { ...(prompt && wordsOfNewThread({ prompt })), ...wordsOfAttached(attachments, {}) },
    forget: () => found.forEach(({ key }) => removeStorage(key)),
  };
}

import { isRecord, parseJson } from '../../common/read-json.ts';

/** The page's own preferences. Where storage is missing or refuses, the defaults serve. */

export function readStorage(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

/** False when the storage is full or forbidden: a preference then holds until the page is closed. */
export function writeStorage(key: string, text: string): boolean {
  try {
    localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

export function removeStorage(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Then there is nothing stored either.
  }
}

/** Undefined when nothing, or something else than a record, is stored there. */
export function readStoredRecord(key: string): Readonly<Record<string, unknown>> | undefined {
  const value = parseJson(readStorage(key));
  return isRecord(value) ? value : undefined;
}

/** What this window alone remembers, also when its page loads anew, and forgets when it is closed. */
export function readWindowStorage(key: string): string | undefined {
  try {
    return sessionStorage.getItem(key) ?? undefined;
  } catch {
    return undefined;
  }
}

export function writeWindowStorage(key: string, text: string): void {
  try {
    sessionStorage.setItem(key, text);
  } catch {
    // Then the window begins with what all windows share.
  }
}

const PROMPT_RAIL_KEY = 'corvelane:prompt-rail-visible:v1';

export function loadPromptRailVisible(): boolean {
  return readStorage(PROMPT_RAIL_KEY) !== 'false';
}

export function savePromptRailVisible(visible: boolean): void {
  writeStorage(PROMPT_RAIL_KEY, String(visible));
}

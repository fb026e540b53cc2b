import { replaceCaseContextText, splitCaseContext } from '../../../common/case-context.ts';

/** What the user sees of a draft. Writing it leaves the case contexts alone that travel behind it. */
export interface DraftText {
  text: string;
  /** The text as it is now, also before the page has been drawn again. */
  read: () => string;
  write: (text: string) => void;
}

export function draftText(raw: string, readRaw: () => string, writeRaw: (raw: string) => void): DraftText {
  return {
    text: splitCaseContext(raw).text,
    read: () => splitCaseContext(readRaw()).text,
    write: (text) => writeRaw(replaceCaseContextText(readRaw(), text)),
  };
}

export interface TextChange {
  quote: string;
  replacement: string;
  /** The numbers of the passages in one of which the quotation stands, from 1. Without them it stands in the text once. */
  passages?: readonly number[];
  /** Whoever read the file found the quotation there, once. */
  isOnce?: boolean;
}

/** Makes one change after the other. Of several, the one that can't be made is named: none of them has been made then. */
export function changeEach(
  text: string,
  changes: readonly TextChange[],
  change: (text: string, change: TextChange) => string,
): string {
  return changes.reduce((changed, one, index) => {
    try {
      return change(changed, one);
    } catch (error) {
      if (changes.length === 1 || !(error instanceof Error)) throw error;
      throw new Error(`第 ${index + 1} 处（${one.quote.slice(0, 40)}）：${error.message}`, { cause: error });
    }
  }, text);
}

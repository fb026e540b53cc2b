/**
 * Where the last run of characters without white space begins; the text's length when it ends in white space. Read from
 * the end, because Chinese text has hardly any white space and a pattern would search every run over and over.
 */
export function lastWordStart(text: string): number {
  let start = text.length;
  while (start > 0 && /\S/.test(text[start - 1]!)) start--;
  return start;
}

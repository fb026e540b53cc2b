import type { PhrasingContent, Root } from 'mdast';
import { replaceTexts } from './replace-texts.ts';

/** Where Markdown has no line break, as in a table's cell, models write this. */
const LINE_BREAK = /\n|<br *\/?>/i;

/** Where a text begins a new line it means one: the lines of a signature block, or "1、…" below "1、…". */
export function remarkKeepLineBreaks() {
  return (tree: Root): void => replaceTexts(tree, linesOf, { inLinks: true });
}

function linesOf(text: string): PhrasingContent[] {
  if (!LINE_BREAK.test(text)) return [];
  return text
    .split(LINE_BREAK)
    .flatMap<PhrasingContent>((line, at) => [
      ...(at > 0 ? [{ type: 'break' } as const] : []),
      ...(line ? [{ type: 'text', value: line } as const] : []),
    ]);
}

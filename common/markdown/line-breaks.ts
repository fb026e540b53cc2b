import type { PhrasingContent, Root } from 'mdast';
import { visit } from 'unist-util-visit';

/** Where Markdown has no line break, as in a table's cell, models write this. */
const LINE_BREAK = /\n|<br *\/?>/i;

/** Where a text begins a new line it means one: the lines of a signature block, or "1、…" below "1、…". */
export function remarkKeepLineBreaks() {
  return (tree: Root): void => {
    visit(tree, 'text', ({ value }, index, parent) => {
      if (!parent || index === undefined || !LINE_BREAK.test(value)) return undefined;
      const parts = value
        .split(LINE_BREAK)
        .flatMap<PhrasingContent>((line, at) => [
          ...(at > 0 ? [{ type: 'break' } as const] : []),
          ...(line ? [{ type: 'text', value: line } as const] : []),
        ]);
      parent.children.splice(index, 1, ...parts);
      return index + parts.length;
    });
  };
}

import type { PhrasingContent, Root } from 'mdast';
import { visit } from 'unist-util-visit';

/** Where an answer begins a new line it means one: the lines of a signature block, or "1、…" below "1、…". */
export function remarkKeepLineBreaks() {
  return (tree: Root): void => {
    visit(tree, 'text', ({ value }, index, parent) => {
      if (!parent || index === undefined || !value.includes('\n')) return undefined;
      const parts = value
        .split('\n')
        .flatMap<PhrasingContent>((line, at) => [
          ...(at > 0 ? [{ type: 'break' } as const] : []),
          ...(line ? [{ type: 'text', value: line } as const] : []),
        ]);
      parent.children.splice(index, 1, ...parts);
      return index + parts.length;
    });
  };
}

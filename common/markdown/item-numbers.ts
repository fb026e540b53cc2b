import type { List, Root } from 'mdast';
import type { Parser, Processor } from 'unified';
import { walk } from './walk.ts';

/**
 * Who quotes clauses 4, 7 and 12 means these. Markdown numbers every list through from its first item. Only where the
 * numbers don't grow they are left to it: many write "1." before each item.
 */
export function remarkKeepItemNumbers(this: Processor): void {
  const parse = this.parser as Parser<Root>;
  this.parser = (text, file) => {
    const tree = parse(text, file);
    walk(tree, (node) => {
      if (node.type === 'list' && node.ordered) keepNumbers(node, text);
    });
    return tree;
  };
}

function keepNumbers({ start, children }: List, text: string): void {
  let next = start ?? 1;
  for (const item of children) {
    const { offset = 0 } = item.position!.start;
    const written = Number(/^\d+/.exec(text.slice(offset, offset + 9))?.[0]);
    // Every one, not only those that leave some out: an answer that is still written is drawn in parts.
    const isMeant = written > 1 && written >= next;
    if (isMeant) item.data = { ...item.data, hProperties: { value: written } } as typeof item.data;
    next = (isMeant ? written : next) + 1;
  }
}

/** The numbers of a list's items, as they are to be shown. */
export function itemNumbers({ start, children }: List): number[] {
  let next = start ?? 1;
  return children.map(({ data }) => {
    const { value = next } = (data as { hProperties?: { value?: number } } | undefined)?.hProperties ?? {};
    next = value + 1;
    return value;
  });
}

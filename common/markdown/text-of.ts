import type { Nodes } from 'mdast';
import { itemNumbers } from './item-numbers.ts';

const holdsBlocks: ReadonlySet<string> = new Set(
  'root list listItem blockquote table tableRow footnoteDefinition'.split(' '),
);

/** The words of a part of a text, without any sign but numbers: each paragraph and each cell on a line of its own. */
export function textOf(node: Nodes): string {
  if (node.type === 'break') return '\n';
  if (node.type === 'list' && node.ordered) {
    const numbers = itemNumbers(node);
    return node.children.map((item, index) => `${numbers[index]}. ${textOf(item)}`).join('\n');
  }
  if ('children' in node) return node.children.map(textOf).join(holdsBlocks.has(node.type) ? '\n' : '');
  return 'value' in node ? node.value : 'alt' in node ? (node.alt ?? '') : '';
}

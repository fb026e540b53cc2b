import type { Root } from 'mdast';
import { visit } from 'unist-util-visit';

/**
 * "[证据1]: 租赁合同" is a line of the answer. Markdown takes it for the address of a link, or for a footnote, and shows
 * nothing of it where no link and no sign asks for it.
 */
export function remarkShowUnusedDefinitions() {
  return (tree: Root): void => {
    const used = new Set<string>();
    visit(tree, ['linkReference', 'imageReference', 'footnoteReference'], (node) => {
      if ('identifier' in node) used.add(node.identifier);
    });
    visit(tree, (node, index, parent) => {
      if (node.type !== 'definition' && node.type !== 'footnoteDefinition') return;
      if (!parent || index === undefined || used.has(node.identifier)) return;
      const name = node.label ?? node.identifier;
      if (node.type === 'definition') {
        const value = `[${name}]: ${node.url}${node.title ? ` "${node.title}"` : ''}`;
        parent.children[index] = { type: 'paragraph', children: [{ type: 'text', value }] };
        return;
      }
      const sign = { type: 'text', value: `[^${name}]: ` } as const;
      const [first] = node.children;
      if (first?.type === 'paragraph') first.children.unshift(sign);
      parent.children.splice(index, 1, ...node.children);
    });
  };
}

import type { Nodes } from 'mdast';

/** Shows every node to `look`, parents first. It only looks: what changes the tree takes `visit`, which costs more. */
export function walk(node: Nodes, look: (node: Nodes) => void): void {
  look(node);
  if ('children' in node) for (const child of node.children) walk(child, look);
}

import type { SessionTree, SessionTreeNode } from '../common/session-tree.ts';

/**
 * A long thread is a tree as deep as the thread has entries: too deep for JSON and for functions that call
 * themselves. So it travels as a list, in which each entry names the place of its parent.
 */
export interface FlatSessionTree {
  leafId?: string;
  entries: { parent: number; node: Omit<SessionTreeNode, 'children'> }[];
}

export function flattenSessionTree({ roots, ...rest }: SessionTree): FlatSessionTree {
  const entries: FlatSessionTree['entries'] = [];
  // A parent always stands before its children, and children keep their order.
  const waiting = roots.map((node) => ({ parent: -1, node })).reverse();
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { children, ...node } = next.node;
    const parent = entries.push({ parent: next.parent, node }) - 1;
    for (let index = children.length - 1; index >= 0; index--) waiting.push({ parent, node: children[index]! });
  }
  return { ...rest, entries };
}

export function rebuildSessionTree({ entries, ...rest }: FlatSessionTree): SessionTree {
  const roots: SessionTreeNode[] = [];
  const childrenOf: SessionTreeNode[][] = [];
  for (const { parent, node } of entries) {
    const children: SessionTreeNode[] = [];
    childrenOf.push(children);
    (childrenOf[parent] ?? roots).push({ ...node, children });
  }
  return { ...rest, roots };
}

/** Where the panes of open documents stand: side by side or one above the other, as deep as the lawyer splits them. */
export type SplitTree = PaneLeaf | PaneSplit;
export type Direction = 'horizontal' | 'vertical';
export type Edge = 'left' | 'right' | 'top' | 'bottom';

export interface PaneLeaf {
  readonly kind: 'group';
  readonly groupId: string;
}

export interface PaneSplit {
  readonly kind: 'split';
  readonly id: string;
  /** "horizontal" stands the first part left of the second, "vertical" above it. */
  readonly direction: Direction;
  /** The first part's share. */
  readonly ratio: number;
  readonly first: SplitTree;
  readonly second: SplitTree;
}

/** In percent of the area of all panes. */
export interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export const minimumRatio = 0.15;
export const maximumRatio = 0.85;

export function leaf(groupId: string): PaneLeaf {
  return { kind: 'group', groupId };
}

/** All groups in their order along one direction, each with its share of the whole. */
export function arrangeResourceGroups(
  groups: readonly { readonly id: string; readonly size?: number }[],
  direction: Direction,
): SplitTree {
  const [first, ...rest] = groups;
  if (!first) throw new Error('There is always a pane.');
  if (rest.length === 0) return leaf(first.id);
  const whole = groups.reduce((sum, { size = 1 }) => sum + size, 0);
  return {
    kind: 'split',
    id: crypto.randomUUID(),
    direction,
    ratio: (first.size ?? 1) / whole,
    first: leaf(first.id),
    second: arrangeResourceGroups(rest, direction),
  };
}

export function splitLeaf(tree: SplitTree, groupId: string, edge: Edge, newGroupId: string): SplitTree {
  if (tree.kind === 'split') {
    const first = splitLeaf(tree.first, groupId, edge, newGroupId);
    const second = splitLeaf(tree.second, groupId, edge, newGroupId);
    return first === tree.first && second === tree.second ? tree : { ...tree, first, second };
  }
  if (tree.groupId !== groupId) return tree;
  const isBefore = edge === 'left' || edge === 'top';
  return {
    kind: 'split',
    id: crypto.randomUUID(),
    direction: edge === 'left' || edge === 'right' ? 'horizontal' : 'vertical',
    ratio: 0.5,
    first: isBefore ? leaf(newGroupId) : tree,
    second: isBefore ? tree : leaf(newGroupId),
  };
}

/** Undefined when nothing else is left. What stood beside the group takes its room. */
export function withoutGroups(tree: SplitTree, isGone: (groupId: string) => boolean): SplitTree | undefined {
  if (tree.kind === 'group') return isGone(tree.groupId) ? undefined : tree;
  const first = withoutGroups(tree.first, isGone);
  const second = withoutGroups(tree.second, isGone);
  if (!first || !second) return first ?? second;
  return first === tree.first && second === tree.second ? tree : { ...tree, first, second };
}

/** What stands side by side in a part of the tree, each with its share of the width. */
export function columnsOf(tree: SplitTree, share = 1): readonly { readonly tree: SplitTree; readonly share: number }[] {
  if (tree.kind === 'group' || tree.direction === 'vertical') return [{ tree, share }];
  return [...columnsOf(tree.first, share * tree.ratio), ...columnsOf(tree.second, share * (1 - tree.ratio))];
}

export function groupsIn(tree: SplitTree): string[] {
  return tree.kind === 'group' ? [tree.groupId] : [...groupsIn(tree.first), ...groupsIn(tree.second)];
}

export function resizeResourceSplit(tree: SplitTree, splitId: string, ratio: number): SplitTree {
  if (tree.kind === 'group') return tree;
  if (tree.id === splitId) return { ...tree, ratio: Math.min(maximumRatio, Math.max(minimumRatio, ratio)) };
  const first = resizeResourceSplit(tree.first, splitId, ratio);
  const second = resizeResourceSplit(tree.second, splitId, ratio);
  return first === tree.first && second === tree.second ? tree : { ...tree, first, second };
}

export interface Geometry {
  readonly groups: ReadonlyMap<string, Box>;
  /** Each before those inside it, the first part's before the second's. */
  readonly splits: readonly { readonly node: PaneSplit; readonly bounds: Box }[];
}

export function resourceGeometry(tree: SplitTree): Geometry {
  const groups = new Map<string, Box>();
  const splits: { node: PaneSplit; bounds: Box }[] = [];
  const place = (node: SplitTree, box: Box) => {
    if (node.kind === 'group') {
      groups.set(node.groupId, box);
      return;
    }
    splits.push({ node, bounds: box });
    const { x, y, width, height } = box;
    if (node.direction === 'horizontal') {
      const left = width * node.ratio;
      place(node.first, { ...box, width: left });
      place(node.second, { ...box, x: x + left, width: width - left });
    } else {
      const top = height * node.ratio;
      place(node.first, { ...box, height: top });
      place(node.second, { ...box, y: y + top, height: height - top });
    }
  };
  place(tree, { x: 0, y: 0, width: 100, height: 100 });
  return { groups, splits };
}

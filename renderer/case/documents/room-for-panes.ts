import { drawnTree, type ResourceLayout } from './resource-layout.ts';
import {
  columnsOf,
  groupsIn,
  resourceGeometry,
  withoutGroups,
  type Box,
  type Geometry,
  type PaneSplit,
  type SplitTree,
} from './split-tree.ts';

/** In pixels. In less the lines of a page on A4 have letters of less than 11 px, when they are written in 12 points. */
const readableWidth = 450;

/** In less a pane shows neither its text nor all of its buttons, so that it isn't drawn even if it was put there by hand. */
const narrowestByHand = 240;

/** So narrow that panes one above the other are drawn in turn, too. */
const narrowest = 460;

export interface PanePlace {
  readonly box: Box;
  /** Another pane is drawn in its place. It keeps its size, so that nothing in it is laid out anew. */
  readonly isBehind: boolean;
  /** The panes whose tabs stand above this one; none when they stand above another. */
  readonly tabsOf: readonly string[];
  /** The pane that is seen below these tabs. */
  readonly shownId: string;
}

export interface PlacedPanes {
  readonly panes: ReadonlyMap<string, PanePlace>;
  readonly splits: Geometry['splits'];
  /** Not all panes have room beside each other. */
  readonly isTight: boolean;
}

/** Whether panes side by side would be too narrow to be read, so that one of them is drawn at a time. */
function isOneAtATime(tree: SplitTree, width: number): boolean {
  return columnsOf(tree).some(({ share }) => share < 1 && share * width < readableWidth);
}

/** Where the panes are drawn in so many pixels. The layout itself stays: in a wider window they stand as before. */
export function placePanes(layout: ResourceLayout, width: number): PlacedPanes {
  const together = width > narrowest ? besideActive(layout) : new Set([layout.activeGroupId]);
  /** Panes that take turns, of which some are shown. */
  const turns: { all: readonly string[]; shown: readonly string[] }[] = [];

  const fit = (node: SplitTree, room: number): SplitTree => {
    if (node.kind === 'group') return node;
    const { direction, ratio, first, second } = node;
    const isStacked = direction === 'vertical';
    if (room <= narrowest || (!isStacked && isOneAtATime(node, room))) return takeTurns(node, room);
    const [left, right] = isStacked ? [room, room] : [room * ratio, room * (1 - ratio)];
    return { ...node, first: fit(first, left), second: fit(second, right) };
  };
  const takeTurns = (node: PaneSplit, room: number): SplitTree => {
    const all = groupsIn(node);
    const parts = room > narrowest ? columnsOf(node).map(({ tree }) => groupsIn(tree)) : all.map((id) => [id]);
    const asked = parts.filter((part) => part.some((id) => together.has(id)));
    const shown = asked.length > 0 ? withRoom(asked, room, layout.activeGroupId) : parts.slice(0, 1);
    turns.push({ all, shown: shown.flat() });
    const drawn = withoutGroups(node, (id) => !shown.flat().includes(id)) ?? node;
    return shown.length === 1 ? fit(drawn, room) : withLeastWidths(drawn, room);
  };

  const { groups, splits } = resourceGeometry(fit(drawnTree(layout), width));
  const panes = new Map<string, PanePlace>(
    Array.from(groups, ([id, box]) => [id, { box, isBehind: false, tabsOf: [id], shownId: id }]),
  );
  for (const { all, shown } of turns) {
    const [first = ''] = shown;
    const hidden = all.filter((id) => !panes.has(id));
    if (hidden.length === 0) continue;
    const box = around(shown.flatMap((id) => groups.get(id) ?? []));
    for (const id of hidden) panes.set(id, { box, isBehind: true, tabsOf: [], shownId: id });
    // The row of tabs stays the same element, whichever of the panes is seen below it.
    const holder = shown.length === 1 ? all[0]! : first;
    const tabsOf = shown.length === 1 ? all : [first, ...hidden];
    panes.set(first, { ...panes.get(first)!, tabsOf: [] });
    panes.set(holder, { ...panes.get(holder)!, tabsOf, shownId: first });
  }
  return { panes, splits, isTight: turns.length > 0 };
}

/** As many of these panes as can be used, with the active one among them. */
function withRoom(asked: readonly (readonly string[])[], room: number, activeId: string) {
  const count = Math.max(1, Math.floor(room / narrowestByHand));
  const active = asked.findIndex((part) => part.includes(activeId));
  const from = Math.max(0, active - count + 1);
  return asked.slice(from, from + count);
}

/** Halved twice, a pane would be too narrow to be used, though all of them have room. */
function withLeastWidths(node: SplitTree, room: number): SplitTree {
  if (node.kind === 'group') return node;
  const { direction, first, second } = node;
  const leastShare = (part: SplitTree) => (columnsOf(part).length * narrowestByHand) / room;
  const isStacked = direction === 'vertical';
  const ratio = isStacked ? node.ratio : Math.max(leastShare(first), Math.min(node.ratio, 1 - leastShare(second)));
  const [left, right] = isStacked ? [room, room] : [room * ratio, room * (1 - ratio)];
  return { ...node, ratio, first: withLeastWidths(first, left), second: withLeastWidths(second, right) };
}

function around(boxes: readonly Box[]): Box {
  const [x, y] = [Math.min(...boxes.map((box) => box.x)), Math.min(...boxes.map((box) => box.y))];
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** The active pane and those that the lawyer has put beside it. */
function besideActive({ groups, activeGroupId }: ResourceLayout): ReadonlySet<string> {
  const found = new Set([activeGroupId]);
  for (let before = 0; before < found.size;) {
    before = found.size;
    for (const { id, beside } of groups) {
      if (beside !== undefined && (found.has(id) || found.has(beside))) found.add(id).add(beside);
    }
  }
  return found;
}

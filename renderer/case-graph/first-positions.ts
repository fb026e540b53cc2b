import dagre from '@dagrejs/dagre';

interface Link {
  readonly id: string;
  readonly kind: string;
  readonly from: string;
  readonly to: string;
}

export type Direction = 'LR' | 'TB';
export type Positions = Readonly<Record<string, { readonly x: number; readonly y: number }>>;

/** Cards are drawn as wide as they are placed here, and may grow into the gap below them. */
export const cardWidth = 210;
const cardHeight = 104;
const cardGap = 32;

/** Above this number of relations the layout takes seconds, and those of the workflow say enough. */
const maxLinks = 400;

/** Places the cards in layers, each behind or below what leads to it: the top left corner of each by its node. */
export function firstPositions(
  nodes: readonly { readonly id: string }[],
  relations: readonly Link[],
  direction: Direction = 'LR',
): Positions {
  const graph = new dagre.graphlib.Graph({ multigraph: true });
  graph.setGraph({ rankdir: direction, nodesep: cardGap, ranksep: 74, marginx: 25, marginy: 25, acyclicer: 'greedy' });
  graph.setDefaultEdgeLabel(() => ({}));
  for (const { id } of nodes) graph.setNode(id, { width: cardWidth, height: cardHeight });
  for (const { id, kind, from, to } of relations.length > maxLinks ? mainLinks(relations) : relations) {
    if (!graph.hasNode(from) || !graph.hasNode(to)) continue;
    // The work is read from its first step on: what waits for another stands behind it.
    const [before, after] = kind === 'dependsOn' ? [to, from] : [from, to];
    graph.setEdge(before, after, {}, id);
  }
  // No lines of a hierarchy cross, and what belongs to a node stands there in its order.
  dagre.layout(graph, direction === 'TB' ? { disableOptimalOrderHeuristic: true } : { customOrder: asPlanned });
  const placed = nodes.map(({ id }) => {
    const { x = 0, y = 0 } = graph.node(id) as { x?: number; y?: number };
    return { x, y };
  });
  const joined = nodes.map(({ id }) =>
    JSON.stringify([graph.predecessors(id)?.toSorted(), graph.successors(id)?.toSorted()]),
  );
  const places = direction === 'TB' ? placed : inTheirOrder(fromTheTop(placed, joined), joined);
  return Object.fromEntries(
    places.map(({ x, y }, index) => [nodes[index]!.id, { x: x - cardWidth / 2, y: y - cardHeight / 2 }]),
  );
}

type Order = NonNullable<NonNullable<Parameters<typeof dagre.layout>[1]>['customOrder']>;

/** In the order of the plan. Only where many lines cross, as between results and their sources, another one is looked for. */
const asPlanned: Order = (graph, order) => {
  order(graph, { disableOptimalOrderHeuristic: true });
  const places = new Map(graph.nodes().map((id) => [id, graph.node(id) as { rank: number; order: number }]));
  const lines = graph.edges().map(({ v, w }) => [places.get(v)!, places.get(w)!] as const);
  // Only those between the same two columns can cross: a long plan has thousands, and all pairs of them would take a minute.
  const columns = new Map<number, (typeof lines)[number][]>();
  let crossings = 0;
  for (const [from, to] of lines) {
    const others = columns.get(from.rank) ?? [];
    for (const [otherFrom, otherTo] of others)
      if ((from.order - otherFrom.order) * (to.order - otherTo.order) < 0) crossings++;
    others.push([from, to]);
    columns.set(from.rank, others);
  }
  if (crossings > lines.length) order(graph, {});
};

interface Place {
  readonly x: number;
  readonly y: number;
}

/**
 * Where any order of a column would do, the layout begins at the wrong end: then the whole drawing is turned over. The tasks
 * within a stage tell nothing of that.
 */
function fromTheTop(placed: readonly Place[], joined: readonly string[]): readonly Place[] {
  const lastOf = new Map<number, number>();
  const neighbours = placed.flatMap(({ x, y }, index) => {
    const before = lastOf.get(x);
    lastOf.set(x, index);
    return before === undefined || joined[before] === joined[index] ? [] : [placed[before]!.y < y];
  });
  if (neighbours.filter((isBelow) => !isBelow).length * 2 <= neighbours.length) return placed;
  const heights = placed.map(({ y }) => y);
  const bothEnds = Math.min(...heights) + Math.max(...heights);
  return placed.map(({ x, y }) => ({ x, y: bothEnds - y }));
}

/** Cards of a column that are joined to the same others can change places: the tasks of a stage stand as they were planned. */
function inTheirOrder(placed: readonly Place[], joined: readonly string[]): readonly Place[] {
  const groups = placed.map(({ x }, index) => `${x} ${joined[index]}`);
  return placed.map((_, index) => {
    const isOfGroup = (group: string | undefined) => group === groups[index];
    const places = placed.filter((_place, other) => isOfGroup(groups[other])).toSorted((one, other) => one.y - other.y);
    return places[groups.slice(0, index).filter(isOfGroup).length]!;
  });
}

/** The workflow itself, and one relation for each node that has no part in it. */
function mainLinks(relations: readonly Link[]): Link[] {
  const main = relations.filter(({ kind }) => kind === 'contains' || kind === 'dependsOn');
  const linked = new Set(main.flatMap(({ from, to }) => [from, to]));
  const others = relations.filter(({ from, to }) => {
    if (linked.has(from) && linked.has(to)) return false;
    linked.add(from).add(to);
    return true;
  });
  return [...main, ...others];
}

/** Puts cards that are new below those that stand where they would, however the lawyer has arranged them. */
export function placeAmong(stored: Positions, computed: Positions): Positions {
  const taken = Object.values(stored);
  const covers = (x: number, y: number) =>
    taken.some((other) => Math.abs(other.x - x) < cardWidth && Math.abs(other.y - y) < cardHeight);
  const added = Object.entries(computed).filter(([id]) => !Object.hasOwn(stored, id));
  const free = added.map(([id, { x, y }]) => {
    let below = y;
    while (covers(x, below)) below += cardHeight + cardGap;
    const place = { x, y: below };
    taken.push(place);
    return [id, place] as const;
  });
  return { ...stored, ...Object.fromEntries(free) };
}

/** The last results: a page is drawn anew at every change of a text or a mark, which moves no card. */
export function rememberPositions(): typeof firstPositions {
  const known = new Map<string, Positions>();
  return (nodes, relations, direction = 'LR') => {
    const links = relations.map(({ kind, from, to }) => `${kind} ${from} ${to}`);
    const key = [direction, ...nodes.map(({ id }) => id), ...links].join('\n');
    const positions = known.get(key) ?? firstPositions(nodes, relations, direction);
    known.delete(key);
    known.set(key, positions);
    if (known.size > 6) known.delete(known.keys().next().value!);
    return positions;
  };
}

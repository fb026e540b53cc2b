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
  for (const { id, from, to } of relations.length > maxLinks ? mainLinks(relations) : relations) {
    if (graph.hasNode(from) && graph.hasNode(to)) graph.setEdge(from, to, {}, id);
  }
  dagre.layout(graph);
  return Object.fromEntries(
    nodes.map(({ id }) => {
      const { x = 0, y = 0 } = graph.node(id) as { x?: number; y?: number };
      return [id, { x: x - cardWidth / 2, y: y - cardHeight / 2 }];
    }),
  );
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

/**
 * What is known about the records of a list that only grows, worked out once for each record. A change of a graph makes
 * new lists of ten thousands of records, nearly all of them the old ones; building maps of them anew would take longer
 * than everything else.
 */
export class ListIndex<Item, Known> {
  private readonly create: () => Known;
  private readonly learn: (known: Known, item: Item, position: number) => void;

  constructor(create: () => Known, learn: (known: Known, item: Item, position: number) => void) {
    this.create = create;
    this.learn = learn;
  }

  /** May tell also of positions behind the end of the list: those of records that came later. */
  of(list: readonly Item[]): Known {
    const { indexes } = lineageOf(list);
    let entry = indexes.get(this) as { known: Known; length: number } | undefined;
    if (!entry) indexes.set(this, (entry = { known: this.create(), length: 0 }));
    for (; entry.length < list.length; entry.length++) this.learn(entry.known, list[entry.length]!, entry.length);
    return entry.known;
  }
}

/** Lists that grew one out of the other, without a fork: a position means the same record in all that reach so far. */
interface Lineage {
  /** The only one that may still grow. */
  last: object;
  readonly indexes: Map<unknown, unknown>;
}

const lineages = new WeakMap<object, Lineage>();

function lineageOf(list: readonly unknown[]): Lineage {
  let lineage = lineages.get(list);
  if (!lineage) lineages.set(list, (lineage = { last: list, indexes: new Map() }));
  return lineage;
}

/** A copy of the list that may grow and replace its records by others with the same identity. */
export function growList<Item>(list: readonly Item[]): Item[] {
  const copy = [...list];
  const lineage = lineageOf(list);
  // Where somebody went on from the same list already, with other records, a new line begins.
  if (lineage.last === list) {
    lineage.last = copy;
    lineages.set(copy, lineage);
  }
  return copy;
}

/** Lets `list` be gone on from again, when its copy stayed as it was. */
export function ungrowList(list: readonly unknown[], copy: readonly unknown[]): void {
  const lineage = lineageOf(list);
  if (lineage.last === copy && copy.length === list.length) lineage.last = list;
}

/** Says that `other` has the same records at the same places as the beginning of `list`, in another form. */
export function alignList(list: readonly unknown[], other: readonly unknown[]): void {
  lineages.set(other, lineageOf(list));
}

/**
 * Another form of each record of a growing list. What was made for the list before is taken over for the records that
 * are still the same.
 */
export class ListForm<Item, Form> {
  private readonly last = new ListIndex<Item, { items: readonly Item[]; forms: readonly Form[] }>(
    () => ({ items: [], forms: [] }),
    () => undefined,
  );

  /** Whether only what is new would have to be made. */
  isBegun(list: readonly Item[]): boolean {
    return this.last.of(list).items.length > 0;
  }

  of(list: readonly Item[], make: (item: Item) => Form): readonly Form[] {
    const last = this.last.of(list);
    if (last.items === list) return last.forms;
    const { items, forms } = last;
    const next = list.map((item, position) => (item === items[position] ? forms[position]! : make(item)));
    alignList(list, next);
    last.items = list;
    last.forms = next;
    return next;
  }
}

interface Identified {
  readonly id: string;
}

const positions = new ListIndex<Identified, Map<string, number>>(
  () => new Map(),
  (known, { id }, position) => {
    // The first one counts: another with the same id is an error, and must not hide it from older lists.
    if (!known.has(id)) known.set(id, position);
  },
);

export function positionById(list: readonly Identified[], id: string): number | undefined {
  const position = positions.of(list).get(id);
  return position !== undefined && position < list.length ? position : undefined;
}

export function findById<Item extends Identified>(list: readonly Item[], id: string): Item | undefined {
  const position = positionById(list, id);
  return position === undefined ? undefined : list[position];
}

/** Puts records of a list into its order. */
export function byPlace(list: readonly Identified[]): (one: Identified, other: Identified) => number {
  return (one, other) => positionById(list, one.id)! - positionById(list, other.id)!;
}

const kinds = new ListIndex<{ readonly kind: string }, Map<string, number[]>>(
  () => new Map(),
  (known, { kind }, position) => {
    const positions = known.get(kind);
    if (positions) positions.push(position);
    else known.set(kind, [position]);
  },
);

/** The records of these kinds, kind by kind. Nearly all records of a large case are passages and what holds them. */
export function ofKinds<Item extends { readonly kind: string }>(
  list: readonly Item[],
  ...wanted: readonly Item['kind'][]
): Item[] {
  const known = kinds.of(list);
  const positions = wanted.flatMap((kind) => known.get(kind) ?? []);
  return positions.flatMap((position) => list[position] ?? []);
}

/**
 * `next`, in which every part that equals its counterpart in `previous` is that counterpart. A rebuild makes all
 * records anew; windows are sent what is not identical to what they have.
 */
export function reuseUnchanged<Value>(previous: unknown, next: Value): Value {
  return reuse(previous, next, undefined) as Value;
}

/** The same for what names one object at many places, as all projects have the same models: it stays one object. */
export function reuseUnchangedShared<Value>(previous: unknown, next: Value): Value {
  return reuse(previous, next, new Map()) as Value;
}

/** What was made of each object, and of which counterpart. */
type Made = Map<object, { previous: object; value: unknown }> | undefined;

function reuse(previous: unknown, next: unknown, made: Made): unknown {
  if (previous === next || !isObject(previous) || !isObject(next)) return next;
  const known = made?.get(next);
  if (known?.previous === previous) return known.value;
  const value = reuseParts(previous, next, made);
  made?.set(next, { previous, value });
  return value;
}

function reuseParts(previous: Fields, next: Fields, made: Made): unknown {
  if (Array.isArray(next)) return Array.isArray(previous) ? reuseItems(previous, next, made) : next;
  return Array.isArray(previous) ? next : reuseFields(previous, next, made);
}

function reuseItems(previous: readonly unknown[], next: readonly unknown[], made: Made): readonly unknown[] {
  if (previous.length === 0) return next.length === 0 ? previous : next;
  let byId: Map<unknown, unknown> | undefined;
  /** Lists are reordered and grow at the front, so a record is looked for by its id. */
  const counterpart = (item: unknown, index: number): unknown => {
    const id = idOf(item);
    if (id === undefined || idOf(previous[index]) === id) return previous[index];
    byId ??= new Map(previous.map((other) => [idOf(other), other]));
    return byId.get(id);
  };
  const items = next.map((item, index) => reuse(counterpart(item, index), item, made));
  return items.length === previous.length && items.every((item, index) => item === previous[index]) ? previous : items;
}

function reuseFields(previous: Fields, next: Fields, made: Made): Fields {
  const names = Object.keys(next);
  let same = names.length === Object.keys(previous).length;
  const copy: Fields = {};
  for (const name of names) {
    const value = reuse(previous[name], next[name], made);
    copy[name] = value;
    if (value !== previous[name] || (value === undefined && !(name in previous))) same = false;
  }
  return same ? previous : copy;
}

type Fields = Record<string, unknown>;

function isObject(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null;
}

function idOf(value: unknown): unknown {
  return isObject(value) ? value['id'] : undefined;
}

/*
 * Takes values through the channel's steps within one process: difference or pack, then JSON text,
 * then applyChange or unpack, and compares what was built with what was meant. Some tests also
 * check object identity and the size of the change, because an equal result may still have been
 * copied or sent whole.
 */
import { describe, expect, test } from 'vitest';
import type { SessionTreeNode } from '../common/session-tree.ts';
import { applyChange, difference } from './differences.ts';
import { flattenSessionTree, rebuildSessionTree } from './session-tree.ts';
import { pack, unpack } from './values.ts';

/**
 * JSON text keeps no reference, so an object that is still the same afterwards came from the held
 * side. Undefined, which means no change, goes past it because JSON.parse would throw.
 */
const travel = <T>(value: T): T => (value === undefined ? value : (JSON.parse(JSON.stringify(value)) as T));
const rows = (...ids: string[]) => ids.map((id) => ({ id, text: `text of ${id}` }));

describe('a value is rebuilt from its change', () => {
  const abc = rows('a', 'b', 'c');
  // Name, held value, next value. Lists are first stripped of their equal ends: in "the same name
  // twice" the first a is kept as [0, 1], the two new ones find no place and travel whole, and b,
  // equal in content, is kept as [1, 1].
  const cases: [string, unknown, unknown][] = [
    ['a field', { a: 1, b: { c: 2 } }, { a: 1, b: { c: 3 } }],
    ['a field that went, one that came', { a: 1, b: 2 }, { b: 2, c: 3 }],
    ['a field that lost its value', { a: 1 }, { a: undefined }],
    ['a field without value that went', { a: undefined, b: 1 }, { b: 1 }],
    ['names that every object inherits', { toString: 1, b: 1 }, { constructor: 'x', b: 1 }],
    ['a grown text, also over half a character', { text: 'a\ud83d' }, { text: 'a\ud83d\ude00b' }],
    ['a shortened text', 'abc', 'ab'],
    ['a text from nothing', '', 'abc'],
    ['another kind', { a: [1] }, { a: { 0: 1 } }],
    ['null', { a: null, b: {} }, { a: {}, b: null }],
    ['a row more in front', abc, [...rows('z'), ...abc]],
    ['rows gone', abc, [abc[0], abc[2]]],
    ['all gone', abc, []],
    ['another order, one of them changed', abc, [abc[2], { id: 'a', text: 'new' }, abc[1]]],
    ['the same name twice', abc, [abc[0], ...rows('a', 'a', 'b')]],
    ['names of a moved list', ['x', 'y', 'z'], ['z', 'x', 'y', 'w']],
    ['items without a name', [{ a: 1 }, { a: 2 }], [{ a: 0 }, { a: 1 }, { a: 2 }]],
    ['undefined in a list', [1, 2], [undefined, 2, undefined]],
    ['from nothing', undefined, { a: [undefined, { b: undefined }] }],
  ];
  test.each(cases)('%s', (_, from, to) => {
    // Unlike toEqual, this tells { a: undefined } from {}.
    expect(applyChange(from, travel(difference(from, to)))).toStrictEqual(to);
  });

  test('any two values', () => {
    let seed = 7;
    // The fixed seed gives the same values in each run, so a failure can be repeated. The first
    // draw is 7 * 48271 = 337897, and below 8 that leaves 1, a text.
    const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
    const make = (depth: number): unknown => {
      // From depth 4 on only kinds 0 to 4 are drawn, texts and plain values, which ends the
      // recursion.
      const kind = random(depth > 3 ? 5 : 8);
      if (kind < 2) return ['', 'a', 'ab', 'abc'][random(4)];
      if (kind < 5) return [undefined, null, 0, 1, true][random(5)];
      if (kind < 6) return Array.from({ length: random(5) }, () => make(depth + 1));
      // With so few ids and keys, two unrelated values often meet, and one list can hold an id
      // twice.
      const record: Record<string, unknown> = random(2) ? { id: 'abc'[random(3)] } : {};
      for (let count = random(4); count > 0; count--) record['wxyz'[random(4)]!] = make(depth + 1);
      return record;
    };
    for (let round = 0; round < 5000; round++) {
      const [from, to] = [make(0), make(0)];
      expect(applyChange(from, travel(difference(from, to)))).toStrictEqual(to);
    }
  });
});

test('what did not change stays the same object, also when it comes as an equal copy', () => {
  const held = { rows: rows('a', 'b', 'c'), settings: { theme: 'dark' } };
  const next = structuredClone(held);
  // Travels as a tail for row 1, between the kept runs [0, 1] and [2, 1].
  next.rows[1]!.text += ' and more';
  const built = applyChange(held, travel(difference(held, next))) as typeof held;
  expect(built).toStrictEqual(next);
  expect(built.settings).toBe(held.settings);
  expect([built.rows[0], built.rows[2]]).toEqual([held.rows[0], held.rows[2]]);
  expect(built.rows[0]).toBe(held.rows[0]);
  expect(built.rows[2]).toBe(held.rows[2]);
  expect(difference(held, structuredClone(held))).toBeUndefined();
});

test('what many projects have in common travels once, and is one object at the other end too', () => {
  const projects = (models: object[], count: number) =>
    Object.fromEntries(
      rows(...Array.from({ length: count }, (_, n) => `case ${n}`)).map((row) => [row.id, { row, models }]),
    );
  const steps = [{}, projects(rows('model a', 'model b'), 50), projects(rows('model c'), 60), projects([], 60)];
  steps.reduce((held, next) => {
    const change = difference(held, next);
    const built = applyChange(held, travel(change)) as ReturnType<typeof projects>;
    expect(built).toStrictEqual(next);
    expect(new Set(Object.values(built).map(({ models }) => models)).size).toBe(1);
    // Splitting gives one piece more than there are matches, so at most two model texts may
    // travel; 50 projects with two models each would otherwise send 100.
    expect(JSON.stringify(change).split('"text of model').length).toBeLessThan(4);
    return next;
  });
});

test('undefined survives the way, wherever it stands', () => {
  // Plain JSON would drop the field and turn the list's entries into null.
  const value = [undefined, { model: { default: undefined }, list: [1, undefined] }];
  expect(unpack(travel(pack(value)))).toStrictEqual(value);
  expect(unpack(travel(pack(undefined)))).toBeUndefined();
});

test('a session tree of any depth travels and keeps its order', () => {
  const entry = (id: string, children: SessionTreeNode[] = []): SessionTreeNode => ({
    id,
    kind: 'message',
    title: id,
    children,
  });
  let deep = entry('leaf');
  for (let depth = 0; depth < 50_000; depth++) deep = entry(`${depth}`, [deep]);
  const back = rebuildSessionTree(travel(flattenSessionTree({ roots: [deep], leafId: 'leaf' })));
  let depth = 0;
  // Counted in a loop, since a comparison that recurses could exhaust the stack here: 50,000
  // wrappers and the leaf.
  for (let node = back.roots[0]; node; node = node.children[0]) depth++;
  expect(depth).toBe(50_001);

  const wide = { roots: [entry('1', [entry('2', [entry('3')]), entry('4')]), entry('5')] };
  expect(rebuildSessionTree(flattenSessionTree(wide))).toStrictEqual(wide);
});

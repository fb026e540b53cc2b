/*
 * Checks by identity, not just equality, which parts of a new value are swapped for their old
 * counterparts, and that changed parts keep the new contents.
 */
import { expect, test } from 'vitest';
import { reuseUnchanged, reuseUnchangedShared } from './reuse-unchanged.ts';

test('equal parts keep their identity, also when their list is reordered', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, sessions: [{ id: `${id}1`, title: id }], tags: [id] }));
  const before = { workspaces: [a, b], rest: { n: 1 } };
  // `b` is matched at its own index, `a` moved from 0 to 2 and is found by id, and `c` has no
  // counterpart.
  const after = reuseUnchanged(before, {
    workspaces: [structuredClone(c), structuredClone(b), { ...structuredClone(a), tags: ['new'] }],
    rest: { n: 1 },
  });
  expect(after.rest).toBe(before.rest);
  expect(after.workspaces[1]).toBe(b);
  expect(after.workspaces[2]?.sessions).toBe(a?.sessions);
  expect(after.workspaces[2]?.tags).toEqual(['new']);
  expect(reuseUnchanged(before, structuredClone(before))).toBe(before);
});

// `toStrictEqual` matters for the third pair, since `toEqual` ignores members that are undefined.
test.each([
  [[1, 2], [1]],
  [{ a: 1, b: 2 }, { a: 1 }],
  [{ a: undefined }, { b: undefined }],
  [{ a: null }, { a: {} }],
  [[], {}],
])('%j and %j differ', (previous, next) => {
  expect(reuseUnchanged(previous, next)).toStrictEqual(next);
});

test('what many name stays one object, also when it has changed', () => {
  // Both records name the same `models` object; its changed list forces a copy, which must be made
  // once and not per record.
  const naming = (models: object) => ({ a: { id: 'a', models }, b: { id: 'b', models } });
  const before = naming({ list: ['x'], of: { firm: 1 } });
  const after = reuseUnchangedShared(before, naming({ list: ['y'], of: { firm: 1 } }));
  expect(after.a.models).toEqual({ list: ['y'], of: { firm: 1 } });
  expect(after.a.models).toBe(after.b.models);
});

/*
 * Checks how readResourceLayout turns a stored value back into a layout. Each test writes one
 * value under a single localStorage key through read and compares the result: an intact layout
 * returns as it was, an unusable one gives the initial layout, and a partly damaged one loses only
 * what is damaged. The small builders make tabs, groups and splits with just enough fields to pass
 * the checks, so that each case can break one thing.
 */
import { beforeEach, expect, test } from 'vitest';
import { initialResourceLayout, openResource } from './resource-layout.ts';
import { leaf, type SplitTree } from './split-tree.ts';
import { readResourceLayout } from './stored-layout.ts';

const key = 'layout-under-test';
/**
 * Text is stored raw, so that a case can hold broken JSON such as a lone brace; anything else is
 * serialised first.
 */
const read = (stored: unknown) => {
  localStorage.setItem(key, typeof stored === 'string' ? stored : JSON.stringify(stored));
  return readResourceLayout(key);
};
const tab = (id: string, fileId = id) => ({
  id,
  pinned: false,
  resource: { kind: 'file', ref: { fileId, versionId: 'v' }, title: fileId },
});
const group = (id: string, ...tabs: unknown[]) => ({ id, tabs });
const split = (ratio: number, first: SplitTree, second: SplitTree): SplitTree => ({
  kind: 'split',
  id: 's',
  direction: 'vertical',
  ratio,
  first,
  second,
});

beforeEach(() => localStorage.removeItem(key));

test('a layout comes back as it was stored', () => {
  const resource = { kind: 'workspace-file', workspaceId: 'w', path: 'a/b.txt', title: 'b.txt' } as const;
  const layout = openResource(initialResourceLayout(), resource);
  const tabId = layout.groups[0]!.tabs[0]!.id;
  const reading = { [tabId]: { position: 40, editing: true, replacement: 'new words' } };
  expect(read({ ...layout, reading })).toMatchObject({ ...layout, reading });
});

test.each([
  ['nothing', 'null'],
  ['no JSON', '{'],
  ['a version to come', { version: 3, groups: [group('a')] }],
  ['a version as text', { version: '2', groups: [group('a')] }],
  ['no list of panes', { version: 2, groups: {} }],
  ['only damaged panes', { version: 2, groups: [{ id: 7, tabs: [] }, null, { id: 'a' }] }],
])('%s is a fresh start', (_what, stored) => expect(read(stored)).toEqual(initialResourceLayout()));

test('panes and tabs that stand there twice or are damaged are left out', () => {
  const broken = [
    { id: 'x', resource: { kind: 'file', ref: { fileId: 'x' } } },
    { id: 'y', resource: { kind: 'film' } },
  ];
  // The first "a" keeps only tab 1, since x lacks a versionId and y has an unknown kind. The
  // second "a" falls away whole, tab 2 included. Tab 1 is already taken when "b" is read, so only
  // 3 stays there.
  const stored = {
    version: 2,
    activeGroupId: 'gone',
    groups: [
      { ...group('a', tab('1'), ...broken), activeId: 'x' },
      group('a', tab('2')),
      group('b', tab('1'), tab('3')),
    ],
  };
  const { groups, activeGroupId } = read(stored);
  expect(groups.map(({ id, tabs, activeId }) => [id, tabs.map((one) => one.id), activeId])).toEqual([
    ['a', ['1'], '1'],
    ['b', ['3'], '3'],
  ]);
  expect(activeGroupId).toBe('a');
});

/**
 * deep(2) nests leaf 2 beside a split of leaf 1 and "b", so "b" lies as many levels down as the
 * depth given.
 */
const deep = (depth: number): SplitTree => (depth === 0 ? leaf('b') : split(0.5, leaf(`${depth}`), deep(depth - 1)));

test.each<[string, SplitTree, boolean, string[]?]>([
  ['a narrow split is kept', split(0.05, leaf('b'), leaf('a')), true],
  ['a pane placed twice', split(0.5, leaf('a'), leaf('a')), false],
  ['a pane left out', leaf('a'), false],
  ['no room for one', split(1, leaf('a'), leaf('b')), false],
  ['32 splits inside each other are kept', deep(32), true, Array.from({ length: 32 }, (_, at) => `${at + 1}`)],
  ['33 are not', deep(33), false, Array.from({ length: 33 }, (_, at) => `${at + 1}`)],
])('the stored tree: %s', (_what, tree, isKept, ids = ['a']) => {
  const groups = [...ids, 'b'].map((id) => group(id));
  // The built trees are vertical, so a horizontal split in the result can only come from arranging
  // the groups anew.
  const found = read({ version: 2, groups, tree, direction: 'horizontal' }).tree;
  if (isKept) expect(found).toEqual(tree);
  else expect(found).toMatchObject({ kind: 'split', direction: 'horizontal', first: leaf(groups[0]!.id) });
});

test('a layout of the first version gains a pane, and its reading places go to the tabs', () => {
  // The old key joins kind, file id "f" and version id "v". Its state moves to tab id 1, while
  // "other" fits no tab and is dropped.
  const stored = {
    version: 1,
    groups: [group('a', tab('1', 'f'))],
    tree: leaf('a'),
    reading: { 'file:f:v': { page: 3 }, other: {} },
  };
  const { version, groups, tree, reading } = read(stored);
  expect([version, groups.length, tree.kind]).toEqual([2, 2, 'split']);
  expect(reading).toEqual({ 1: { page: 3 } });
});

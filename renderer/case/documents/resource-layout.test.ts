/*
 * Checks the pure layout functions without drawing anything: opening, moving, closing and
 * splitting panes. Most layouts are built by `open`, which chains `openResource` calls from the
 * initial two panes, and are compared as short strings made by `drawn`. Where boxes matter,
 * `resourceGeometry` turns the tree into percentages instead. Tab ids are random, so the tests
 * look them up by title through `tabId`.
 */
import { describe, expect, test } from 'vitest';
import type { Anchor } from '../../../common/case.ts';
import type { CaseResource } from '../case-resource.ts';
import {
  closeResourceGroup,
  closeTab,
  drawnTree,
  initialResourceLayout,
  moveResourceTab,
  openResource,
  splitResourceGroup,
  type OpenResourceOptions,
  type ResourceLayout,
} from './resource-layout.ts';
import { arrangeResourceGroups, resizeResourceSplit, resourceGeometry } from './split-tree.ts';

const file = (name: string): CaseResource => ({ kind: 'file', ref: { fileId: name, versionId: 'v' }, title: name });

/** Panes by their tabs: `*` is pinned, `>` is shown; the active pane stands in brackets. */
const drawn = ({ groups, activeGroupId }: ResourceLayout) =>
  groups
    .map(({ id, tabs, activeId }) => {
      const names = tabs.map((tab) => `${tab.id === activeId ? '>' : ''}${tab.resource.title}${tab.pinned ? '*' : ''}`);
      // An empty pane becomes an empty string, which is why many expected values end in ' | ' :
      // the unused secondary pane follows the separator.
      return id === activeGroupId ? `[${names.join(' ')}]` : names.join(' ');
    })
    .join(' | ');

/**
 * Each step works on the layout the step before it left, so the order of the names matters.
 */
const open = (...steps: readonly (readonly [string, OpenResourceOptions?])[]) =>
  steps.reduce((layout, [name, options]) => openResource(layout, file(name), options), initialResourceLayout());
const tabId = (layout: ResourceLayout, name: string) =>
  layout.groups.flatMap(({ tabs }) => tabs).find(({ resource }) => resource.title === name)!.id;
/**
 * Replaces the reading states of the whole layout by this single one.
 */
const editing = (layout: ResourceLayout, name: string): ResourceLayout => ({
  ...layout,
  reading: { [tabId(layout, name)]: { editing: true } },
});
const pin = { pin: true };

describe('opening', () => {
  // The layouts are built while the table is evaluated, before a test runs. In the case behind a
  // pinned document, `b` is added unpinned in the background and `c` is pinned and shown. Opening
  // `d` can't replace `c`, so it takes the first tab that may go, `b`, and stands between `a` and
  // `c`.
  test.each<[string, ResourceLayout, string]>([
    ['the next document takes the place of an unpinned one', open(['a'], ['b']), '[>b] | '],
    ['a pinned one is added', open(['a'], ['b', pin]), '[a >b*] | '],
    ['one that is open is shown, and stays pinned', open(['a', pin], ['b', pin], ['a']), '[>a* b*] | '],
    [
      'behind a pinned document the first unpinned one is replaced in its place',
      open(['a', pin], ['b', { activate: false }], ['c', pin], ['d']),
      '[a* >d c*] | ',
    ],
    ['in the background nothing else changes', open(['a'], ['b', { activate: false }]), '[>a b] | '],
    ['what is being edited is never replaced', openResource(editing(open(['a']), 'a'), file('b')), '[a >b] | '],
    ['beside a document, which is kept', open(['a'], ['b', { adjacentTo: 'primary' }]), '>a* | [>b]'],
    ['in a pane that is gone nothing happens', open(['a'], ['b', { groupId: 'gone' }]), '[>a] | '],
  ])('%s', (_what, layout, expected) => expect(drawn(layout)).toBe(expected));

  test('another version of what is read begins at the same place, a cited passage where it stands', () => {
    const version = (versionId: string, source?: Anchor): CaseResource => ({
      kind: 'file',
      ref: { fileId: 'a', versionId },
      title: 'a',
      ...(source && { source }),
    });
    const read = openResource(initialResourceLayout(), version('1'), pin);
    // `editing` is set to show that it isn't carried over: only the position, and a page if there
    // is one, pass to the new tab.
    const before = { ...read, reading: { [read.groups[0]!.activeId!]: { position: 900, editing: false } } };
    const placeOf = (resource: CaseResource, options = {}) => {
      const layout = openResource(before, resource, options);
      return layout.reading[layout.groups[0]!.activeId!];
    };
    expect(placeOf(version('2'))).toEqual({ position: 900 });
    // A cited source suppresses the remembered position, since the passage decides where reading
    // begins.
    expect(placeOf(version('2', {} as Anchor))).toBeUndefined();
    expect(placeOf(file('b'))).toBeUndefined();
    // `copyOf` makes a different file count as the one being read, so 900 is taken over from `a`.
    expect(placeOf(file('b'), { copyOf: 'a' })).toEqual({ position: 900 });
  });

  test('beside the only pane a new one is made on its right', () => {
    // With the secondary pane closed, `adjacentTo` names the sole pane, which makes `openResource`
    // split it before opening.
    const alone = closeResourceGroup(open(['a']), 'secondary');
    const layout = openResource(alone, file('b'), { adjacentTo: 'primary' });
    expect(drawn(layout)).toBe('>a* | [>b]');
    expect(resourceGeometry(layout.tree).groups.get(layout.activeGroupId)).toEqual({
      x: 50,
      y: 0,
      width: 50,
      height: 100,
    });
  });
});

describe('moving and closing', () => {
  // `a` survives because pinned documents are appended instead of replacing it. The last step
  // makes `secondary` active.
  const three = open(['a'], ['b', pin], ['c', pin], ['d', { groupId: 'secondary' }]);
  // The tab shown next depends on how `c` leaves: moving it to another pane shows the first
  // remaining tab, `a`, while closing it shows the last, `b`. Closing `secondary` pins its tab `d`
  // on the way to `primary`, which keeps showing `c` and becomes active.
  test.each<[string, ResourceLayout, string]>([
    ['as it was', three, 'a b* >c* | [>d]'],
    [
      'to the front of its own pane',
      moveResourceTab(three, tabId(three, 'c'), 'primary', tabId(three, 'a')),
      '[>c* a b*] | >d',
    ],
    [
      'before itself: nothing',
      moveResourceTab(three, tabId(three, 'c'), 'primary', tabId(three, 'c')),
      'a b* >c* | [>d]',
    ],
    [
      'to another pane, whose first tab is then shown',
      moveResourceTab(three, tabId(three, 'c'), 'secondary'),
      '>a b* | [d >c*]',
    ],
    ['a closed tab shows the last one', closeTab(three, tabId(three, 'c')), 'a >b* | [>d]'],
    ['a closed pane gives its tabs away', closeResourceGroup(three, 'secondary'), '[a b* >c* d*]'],
    ['the last pane stays', closeResourceGroup(closeResourceGroup(three, 'secondary'), 'primary'), '[a b* >c* d*]'],
  ])('%s', (_what, layout, expected) => expect(drawn(layout)).toBe(expected));
});

describe('panes', () => {
  test('an empty pane gives its room to the others until it is used', () => {
    const boxes = (layout: ResourceLayout) => [...resourceGeometry(drawnTree(layout)).groups.keys()];
    const one = open(['a']);
    expect(boxes(initialResourceLayout())).toEqual(['primary']);
    expect(boxes(one)).toEqual(['primary']);
    // The same empty pane is drawn once it is active, as `drawnTree` leaves out only empty panes
    // that aren't.
    expect(boxes({ ...one, activeGroupId: 'secondary' })).toEqual(['primary', 'secondary']);
    expect(boxes(open(['a'], ['b', { adjacentTo: 'primary' }]))).toEqual(['primary', 'secondary']);
  });

  test('a split divides the box of its pane, and a ratio keeps both parts usable', () => {
    const layout = splitResourceGroup(initialResourceLayout(), 'secondary', 'top', 'third');
    // The asked 0.1 is raised to 0.15, so `primary` gets 15 and the rest 85. The second split
    // halves the height of that rest, with `third` on top.
    const tree = resizeResourceSplit(layout.tree, 'initial', 0.1);
    const { groups, splits } = resourceGeometry(tree);
    expect(Object.fromEntries(groups)).toEqual({
      primary: { x: 0, y: 0, width: 15, height: 100 },
      third: { x: 15, y: 0, width: 85, height: 50 },
      secondary: { x: 15, y: 50, width: 85, height: 50 },
    });
    // The bounds of a split are the whole box it divides: 100 for the outer one, 85 for the inner.
    expect(splits.map(({ bounds }) => bounds.width)).toEqual([100, 85]);
    // An unknown split id gives back the very same tree object.
    expect(resizeResourceSplit(tree, 'gone', 0.5)).toBe(tree);
  });

  test('arranged panes share the room by their sizes', () => {
    // A missing size counts as 1: of 2 + 1 + 1 parts, `a` gets half and the others a quarter each.
    const tree = arrangeResourceGroups([{ id: 'a', size: 2 }, { id: 'b' }, { id: 'c' }], 'vertical');
    expect([...resourceGeometry(tree).groups.values()].map(({ height }) => height)).toEqual([50, 25, 25]);
  });
});

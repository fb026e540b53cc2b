import { resourceKey, type CaseResource, type OpenOptions, type ReadingState } from '../case-resource.ts';
import {
  arrangeResourceGroups,
  leaf,
  splitLeaf,
  withoutGroups,
  type Direction,
  type Edge,
  type SplitTree,
} from './split-tree.ts';

/** One open document. A tab that isn't pinned gives its place to the next document opened there. */
export interface ResourceTab {
  /** Unique in the whole layout. */
  readonly id: string;
  readonly resource: CaseResource;
  readonly pinned: boolean;
}

/** The tabs of one pane. */
export interface ResourceGroup {
  readonly id: string;
  readonly tabs: readonly ResourceTab[];
  /** The tab that is shown; none without tabs. */
  readonly activeId?: string | undefined;
  readonly size?: number;
  /** The pane that the lawyer has put this one beside: both are drawn, also where there is little room. */
  readonly beside?: string | undefined;
}

/** The open documents of one case and where they stand. Every function here answers a new one. */
export interface ResourceLayout {
  readonly version: 2;
  /** Never empty, in the order of their making: it numbers the panes, wherever the tree places them. */
  readonly groups: readonly ResourceGroup[];
  readonly activeGroupId: string;
  readonly tree: SplitTree;
  /** The arrangement chosen last. */
  readonly direction: Direction;
  /** Whether the documents stand after or before the graph. */
  readonly dock: 'after' | 'before';
  /** By tab. */
  readonly reading: Readonly<Record<string, ReadingState>>;
}

export function initialResourceLayout(): ResourceLayout {
  const [primary, secondary] = ['primary', 'secondary'] as const;
  return {
    version: 2,
    groups: [
      { id: primary, tabs: [] },
      { id: secondary, tabs: [] },
    ],
    activeGroupId: primary,
    tree: {
      kind: 'split',
      id: 'initial',
      direction: 'horizontal',
      ratio: 0.5,
      first: leaf(primary),
      second: leaf(secondary),
    },
    direction: 'horizontal',
    dock: 'after',
    reading: {},
  };
}

export function shownTab(group: ResourceGroup | undefined): ResourceTab | undefined {
  return group?.tabs.find((tab) => tab.id === group.activeId);
}

export function groupOf(layout: ResourceLayout, groupId: string): ResourceGroup | undefined {
  return layout.groups.find((group) => group.id === groupId);
}

function changeGroup(
  layout: ResourceLayout,
  groupId: string,
  update: (group: ResourceGroup) => ResourceGroup,
): ResourceLayout {
  return { ...layout, groups: layout.groups.map((group) => (group.id === groupId ? update(group) : group)) };
}

export function splitResourceGroup(
  layout: ResourceLayout,
  groupId: string,
  edge: Edge,
  newGroupId: string = crypto.randomUUID(),
): ResourceLayout {
  if (!groupOf(layout, groupId)) return layout;
  return {
    ...layout,
    groups: [...layout.groups, { id: newGroupId, tabs: [] }],
    activeGroupId: newGroupId,
    tree: splitLeaf(layout.tree, groupId, edge, newGroupId),
  };
}

/** As the lawyer asks for it: a pane on the left or right stands there also where there is little room. */
export function splitByHand(
  layout: ResourceLayout,
  groupId: string,
  edge: Edge,
  newGroupId: string = crypto.randomUUID(),
): ResourceLayout {
  const split = splitResourceGroup(layout, groupId, edge, newGroupId);
  return edge === 'left' || edge === 'right' ? putBeside(split, newGroupId, groupId) : split;
}

/** Both panes are seen from now on. */
export function putBeside(layout: ResourceLayout, groupId: string, beside: string): ResourceLayout {
  return { ...changeGroup(layout, groupId, (group) => ({ ...group, beside })), activeGroupId: groupId };
}

export function sideBySide(layout: ResourceLayout): ResourceLayout {
  const groups = layout.groups.map((group, index, all) => ({ ...group, beside: all[index - 1]?.id }));
  return { ...layout, groups, direction: 'horizontal', tree: arrangeResourceGroups(groups, 'horizontal') };
}

export interface OpenResourceOptions extends OpenOptions {
  /** Opens beside this pane, in another one, and keeps what this one shows. */
  readonly adjacentTo?: string | undefined;
}

export function openResource(
  before: ResourceLayout,
  resource: CaseResource,
  { groupId, adjacentTo, copyOf, pin = false, activate = true, focus = true }: OpenResourceOptions = {},
): ResourceLayout {
  const isAlone = adjacentTo !== undefined && before.groups.every((group) => group.id === adjacentTo);
  const layout = isAlone ? splitResourceGroup(before, adjacentTo, 'right') : before;
  const target =
    adjacentTo === undefined
      ? groupOf(layout, groupId ?? layout.activeGroupId)
      : layout.groups.find((group) => group.id !== adjacentTo);
  if (!target) return before;

  const opened = openTab(layout, target, resource, pin, activate);
  const groups = layout.groups.map((group) => {
    if (group === target) return opened;
    return group.id === adjacentTo ? pinTab(group, group.activeId) : group;
  });
  const added = opened.tabs.find(({ id }) => !target.tabs.some((tab) => tab.id === id));
  const place = added && placeInOtherVersion(layout, added, copyOf);
  const reading = place ? { ...layout.reading, [added.id]: place } : layout.reading;
  return { ...layout, groups, reading, activeGroupId: activate && focus ? target.id : layout.activeGroupId };
}

function openTab(
  layout: ResourceLayout,
  group: ResourceGroup,
  resource: CaseResource,
  pin: boolean,
  activate: boolean,
): ResourceGroup {
  const show = (tabId: string) => (activate ? { activeId: tabId } : {});
  const key = resourceKey(resource);
  const open = group.tabs.find((tab) => resourceKey(tab.resource) === key);
  if (open) {
    // The cited passage may be another one.
    const tabs = group.tabs.map((tab) => (tab === open ? { ...tab, resource, pinned: tab.pinned || pin } : tab));
    return { ...group, tabs, ...show(open.id) };
  }
  const tab = { id: crypto.randomUUID(), resource, pinned: pin };
  const canGo = (one: ResourceTab) => !one.pinned && !layout.reading[one.id]?.editing;
  const shown = shownTab(group);
  const replaced = pin || !activate ? undefined : shown && canGo(shown) ? shown : group.tabs.find(canGo);
  const tabs = replaced ? group.tabs.map((one) => (one === replaced ? tab : one)) : [...group.tabs, tab];
  return { ...group, tabs, ...show(tab.id) };
}

/** Another version of what is read begins at the same place; one that is cited goes to its passage. */
function placeInOtherVersion(
  before: ResourceLayout,
  { resource }: ResourceTab,
  copyOf: string | undefined,
): ReadingState | undefined {
  if (resource.kind !== 'file' || resource.source) return undefined;
  const fileIds = [resource.ref.fileId, copyOf];
  const active = groupOf(before, before.activeGroupId);
  const tabs = [shownTab(active), ...before.groups.flatMap((group) => group.tabs)];
  const read = tabs.find((tab) => {
    const other = tab?.resource;
    const isSameFile = other?.kind === 'file' && fileIds.includes(other.ref.fileId);
    return isSameFile && other.ownerMatterId === resource.ownerMatterId;
  });
  const { position, page } = (read && before.reading[read.id]) ?? {};
  return position === undefined ? undefined : { position, ...(page !== undefined && { page }) };
}

function pinTab(group: ResourceGroup, tabId: string | undefined): ResourceGroup {
  return { ...group, tabs: group.tabs.map((tab) => (tab.id === tabId ? { ...tab, pinned: true } : tab)) };
}

/** The moved tab is pinned and shown, and its new pane is the active one. Without `beforeId` it comes last. */
export function moveResourceTab(
  layout: ResourceLayout,
  tabId: string,
  targetId: string,
  beforeId?: string,
): ResourceLayout {
  const moved = layout.groups.flatMap((group) => group.tabs).find((tab) => tab.id === tabId);
  if (!moved || beforeId === tabId || !groupOf(layout, targetId)) return layout;
  const groups = layout.groups.map((group): ResourceGroup => {
    const others = group.tabs.filter((tab) => tab !== moved);
    if (group.id === targetId) {
      const place = others.findIndex((tab) => tab.id === beforeId);
      const tabs = others.toSpliced(place < 0 ? others.length : place, 0, { ...moved, pinned: true });
      return { ...group, tabs, activeId: tabId };
    }
    if (others.length === group.tabs.length) return group;
    return { ...group, tabs: others, activeId: group.activeId === tabId ? others[0]?.id : group.activeId };
  });
  return { ...layout, groups, activeGroupId: targetId };
}

/** The tabs go to the first other pane; the last pane stays. */
export function closeResourceGroup(layout: ResourceLayout, groupId: string): ResourceLayout {
  const closed = groupOf(layout, groupId);
  const receiver = layout.groups.find((group) => group.id !== groupId);
  const tree = withoutGroups(layout.tree, (id) => id === groupId);
  if (!closed || !receiver || !tree) return layout;
  const received: ResourceGroup = {
    ...receiver,
    tabs: [...receiver.tabs, ...closed.tabs.map((tab) => ({ ...tab, pinned: true }))],
    activeId: receiver.activeId ?? closed.activeId,
  };
  return {
    ...layout,
    groups: layout.groups.flatMap((group) => (group === closed ? [] : group === receiver ? [received] : [group])),
    tree,
    activeGroupId: layout.activeGroupId === groupId ? receiver.id : layout.activeGroupId,
  };
}

/** The pane then shows its last tab. */
export function closeTab(layout: ResourceLayout, tabId: string): ResourceLayout {
  const owner = layout.groups.find((group) => group.tabs.some((tab) => tab.id === tabId));
  if (!owner) return layout;
  return changeGroup(layout, owner.id, (group) => {
    const tabs = group.tabs.filter((tab) => tab.id !== tabId);
    return { ...group, tabs, activeId: group.activeId === tabId ? tabs.at(-1)?.id : group.activeId };
  });
}

/** Where there is no room for an empty pane, the document is seen again that was read before. */
export function leaveEmptyGroup(layout: ResourceLayout): ResourceLayout {
  const { activeGroupId } = layout;
  const before = layout.groups.find(({ tabs }) => tabs.length > 0);
  if (!before || (groupOf(layout, activeGroupId)?.tabs.length ?? 0) > 0) return layout;
  const groups = layout.groups.map((group) =>
    group.id === activeGroupId || group.beside === activeGroupId ? { ...group, beside: undefined } : group,
  );
  return { ...layout, groups, activeGroupId: before.id };
}

export function showTab(layout: ResourceLayout, groupId: string, tabId: string): ResourceLayout {
  return { ...changeGroup(layout, groupId, (group) => ({ ...group, activeId: tabId })), activeGroupId: groupId };
}

export function setPinned(layout: ResourceLayout, tabId: string, isPinned: (tab: ResourceTab) => boolean) {
  return changeTabs(layout, (tab) => (tab.id === tabId ? { ...tab, pinned: isPinned(tab) } : tab));
}

/** Stays the same record when no tab changes. */
export function changeTabs(layout: ResourceLayout, update: (tab: ResourceTab) => ResourceTab): ResourceLayout {
  let isChanged = false;
  const groups = layout.groups.map((group) => {
    const tabs = group.tabs.map(update);
    if (tabs.every((tab, index) => tab === group.tabs[index])) return group;
    isChanged = true;
    return { ...group, tabs };
  });
  return isChanged ? { ...layout, groups } : layout;
}

/** The panes that are drawn: an empty one that isn't active gives its room to the others, and takes it again when used. */
export function drawnTree({ tree, groups, activeGroupId }: ResourceLayout): SplitTree {
  const empty = new Set(groups.filter(({ id, tabs }) => tabs.length === 0 && id !== activeGroupId).map(({ id }) => id));
  return withoutGroups(tree, (groupId) => empty.has(groupId)) ?? tree;
}

/*
 * Turns stored JSON text into a ResourceLayout of version 2, checking it piece by piece. The order
 * matters: panes and tabs are salvaged first, then the stored split tree is held against the panes
 * that remain, and last the reading states are gathered for the surviving tabs. A damaged pane or
 * tab costs only itself, and a damaged tree is replaced by an even simpler arrangement of the
 * panes. An unknown version or no usable pane makes the whole layout undefined, which
 * readResourceLayout answers with a fresh one.
 */
import { isRecord, parseJson } from '../../../common/read-json.ts';
import { resourceKey, type CaseResource, type ReadingState } from '../case-resource.ts';
import { readStorage, readWindowStorage } from '../../ui/page-storage.ts';
import { initialResourceLayout, type ResourceGroup, type ResourceLayout, type ResourceTab } from './resource-layout.ts';
import { arrangeResourceGroups, type SplitTree } from './split-tree.ts';

/**
 * The root counts as 0, so 32 splits inside each other pass and 33 do not. This also bounds the
 * recursion over stored data.
 */
const deepestSplit = 32;

/** The stored layout, repaired where it can be; else a fresh one. */
export function readResourceLayout(key: string): ResourceLayout {
  return layoutIn(readStorage(key)) ?? initialResourceLayout();
}

/** What this window showed before its page loaded anew or went to another case; another window may have saved since. */
export function readWindowLayout(key: string): ResourceLayout | undefined {
  return layoutIn(readWindowStorage(key));
}

function layoutIn(text: string | undefined): ResourceLayout | undefined {
  return repairLayout(parseJson(text));
}

/** For what was stored, perhaps by another version. */
export function isCaseResource(value: unknown): value is CaseResource {
  if (!isRecord(value)) return false;
  const isTextOrAbsent = (field: string) => value[field] === undefined || typeof value[field] === 'string';
  switch (value['kind']) {
    case 'file': {
      const { ref } = value;
      if (!isRecord(ref) || typeof ref['fileId'] !== 'string' || typeof ref['versionId'] !== 'string') return false;
      // These two may be missing, but a value of another type rejects the resource.
      return isTextOrAbsent('ownerMatterId') && isTextOrAbsent('ownerMatterName');
    }
    case 'workspace-file':
      return typeof value['workspaceId'] === 'string' && typeof value['path'] === 'string';
    case 'node':
      return isRecord(value['node']) && isRecord(value['node']['revision']);
    default:
      return false;
  }
}

function repairLayout(stored: unknown): ResourceLayout | undefined {
  if (!isRecord(stored)) return undefined;
  const { version } = stored;
  // The comparison is strict: a version stored as the text "2" is refused.
  if ((version !== 1 && version !== 2) || !Array.isArray(stored['groups'])) return undefined;
  const kept = repairGroups(stored['groups']);
  if (kept.length === 0) return undefined;
  // Only a first-version layout with a single pane gains an empty second one; a lone pane in
  // version 2 stays alone.
  const groups = version === 1 && kept.length === 1 ? [...kept, { id: crypto.randomUUID(), tabs: [] }] : kept;
  const direction = stored['direction'] === 'vertical' ? 'vertical' : 'horizontal';
  // Tested against the repaired panes, because a tree naming a dropped pane, or missing a kept
  // one, no longer fits. A first-version tree isn't used at all, so a pane added above gets its
  // place from the new arrangement.
  const isTree = version === 2 && isTreeOf(stored['tree'], new Set(groups.map(({ id }) => id)));
  const activeGroupId = groups.find(({ id }) => id === stored['activeGroupId'])?.id ?? groups[0]!.id;
  return {
    version: 2,
    groups,
    activeGroupId,
    tree: isTree ? (stored['tree'] as SplitTree) : arrangeResourceGroups(groups, direction),
    direction,
    dock: stored['dock'] === 'before' ? 'before' : 'after',
    reading: readingOf(
      groups.flatMap(({ tabs }) => tabs),
      isRecord(stored['reading']) ? stored['reading'] : {},
      version === 1 ? keyBefore : ({ id }) => id,
    ),
  };
}

/**
 * The first holder of an id wins. Tab ids are unique across all panes, not just within one,
 * because reading states are keyed by tab id alone.
 */
function repairGroups(stored: readonly unknown[]): ResourceGroup[] {
  const groupIds = new Set<string>();
  const tabIds = new Set<string>();
  const groups: ResourceGroup[] = [];
  for (const group of stored) {
    if (!isRecord(group) || typeof group['id'] !== 'string' || !Array.isArray(group['tabs'])) continue;
    if (groupIds.has(group['id'])) continue;
    groupIds.add(group['id']);
    // Returning a list of none or one lets flatMap drop and convert in a single pass. A pane whose
    // tabs all fall away still stays, empty.
    const tabs = group['tabs'].flatMap((tab: unknown): ResourceTab[] => {
      if (!isRecord(tab) || typeof tab['id'] !== 'string' || tabIds.has(tab['id']) || !isCaseResource(tab['resource']))
        return [];
      tabIds.add(tab['id']);
      return [{ ...tab, id: tab['id'], resource: tab['resource'], pinned: tab['pinned'] === true }];
    });
    // An activeId without a surviving tab falls back to the first tab, or to undefined in an empty
    // pane. A size of 0, -2 or "3" becomes 1, as sizes are later summed and divided into ratios.
    const { size, activeId } = group;
    groups.push({
      ...group,
      id: group['id'],
      tabs,
      activeId: (tabs.find(({ id }) => id === activeId) ?? tabs[0])?.id,
      size: typeof size === 'number' && Number.isFinite(size) && size > 0 ? size : 1,
    });
  }
  return groups;
}

function readingOf(
  tabs: readonly ResourceTab[],
  stored: Readonly<Record<string, unknown>>,
  keyOf: (tab: ResourceTab) => string,
): ResourceLayout['reading'] {
  return Object.fromEntries(
    tabs.map((tab) => {
      // Under first-version keys, two tabs of the same file version find the same state and both
      // take it over.
      const state = stored[keyOf(tab)];
      return [tab.id, isRecord(state) ? (state as ReadingState) : {}];
    }),
  );
}

/** Layouts of the first version kept what was read by the resource. */
function keyBefore({ resource }: ResourceTab): string {
  return resource.kind === 'file' ? `file:${resource.ref.fileId}:${resource.ref.versionId}` : resourceKey(resource);
}

/** Whether the stored value is a tree that places each of these groups once. */
function isTreeOf(value: unknown, groupIds: ReadonlySet<string>): boolean {
  const placed = new Set<unknown>();
  const isNode = (node: unknown, depth: number): boolean => {
    if (!isRecord(node) || depth > deepestSplit) return false;
    if (node['kind'] === 'group') {
      const groupId = node['groupId'];
      // Refuses a pane that is unknown or already placed, since one id can have only one position.
      if (typeof groupId !== 'string' || !groupIds.has(groupId) || placed.has(groupId)) return false;
      placed.add(groupId);
      return true;
    }
    // The ratio must lie strictly between 0 and 1, as either end would leave one part without
    // room. The narrower limits for resizing aren't applied, so a stored 0.05 stays.
    const { kind, id, direction, ratio, first, second } = node;
    return (
      kind === 'split' &&
      typeof id === 'string' &&
      (direction === 'horizontal' || direction === 'vertical') &&
      typeof ratio === 'number' &&
      ratio > 0 &&
      ratio < 1 &&
      isNode(first, depth + 1) &&
      isNode(second, depth + 1)
    );
  };
  // Each placed id is known and counted once, so equal sizes mean that no pane was left out.
  return isNode(value, 0) && placed.size === groupIds.size;
}

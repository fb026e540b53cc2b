import { removeStorage, writeStorage } from '../../ui/page-storage.ts';
import { holdForWindow } from '../../ui/window-lock.ts';
import type { ReadingState } from '../case-resource.ts';
import type { ResourceLayout, ResourceTab } from './resource-layout.ts';
import { readResourceLayout } from './stored-layout.ts';

/**
 * Windows on one case share the stored arrangement, and the last to save wins. The replacements that are being written
 * lie beside it, each window's own in a place of its own, so that none is written over.
 */
const thisWindow = crypto.randomUUID();
const placeIn = (storageKey: string, owner: string) => `${storageKey}:edits:${owner}`;

const isEdited = ({ reading }: ResourceLayout, { id }: ResourceTab) => reading[id]?.editing === true;

/** The arrangement as every window may begin with it. */
export function withoutEdits(layout: ResourceLayout): ResourceLayout {
  const bare = ({ editing: _begun, replacement: _words, replacementOf: _passage, ...read }: ReadingState) => read;
  const reading = Object.fromEntries(Object.entries(layout.reading).map(([id, state]) => [id, bare(state)]));
  return { ...layout, reading };
}

/** Keeps what this window's tabs have begun. */
export function keepEdits(storageKey: string, layout: ResourceLayout): boolean {
  const groups = layout.groups.map((group) => ({ ...group, tabs: group.tabs.filter((tab) => isEdited(layout, tab)) }));
  const place = placeIn(storageKey, thisWindow);
  if (groups.some(({ tabs }) => tabs.length > 0)) return writeStorage(place, JSON.stringify({ ...layout, groups }));
  removeStorage(place);
  return true;
}

/** Goes on with what closed windows have left. `take` keeps it before it is thrown away there. */
export async function takeUpEdits(storageKey: string, take: (left: ResourceLayout) => void): Promise<void> {
  const own = placeIn(storageKey, thisWindow);
  await holdForWindow(own);
  const places = Object.keys(localStorage).filter((key) => key.startsWith(placeIn(storageKey, '')) && key !== own);
  for (const place of places) {
    if (!(await holdForWindow(place))) continue;
    take(readResourceLayout(place));
    removeStorage(place);
  }
}

/** The layout with the begun replacements of another one, each in its tab or, where that holds another, in a new one. */
export function withEdits(layout: ResourceLayout, left: ResourceLayout): ResourceLayout {
  return left.groups
    .flatMap(({ tabs }) => tabs)
    .filter((tab) => isEdited(left, tab))
    .reduce((held, tab) => withEdit(held, tab, left.reading[tab.id] ?? {}), layout);
}

function withEdit(layout: ResourceLayout, tab: ResourceTab, edit: ReadingState): ResourceLayout {
  const known = layout.groups.some(({ tabs }) => tabs.some(({ id }) => id === tab.id)) && layout.reading[tab.id];
  if (known && known.editing && known.replacement === edit.replacement) return layout;
  if (known && !known.editing) return { ...layout, reading: { ...layout.reading, [tab.id]: { ...known, ...edit } } };
  const added = { ...tab, id: crypto.randomUUID(), pinned: true };
  const groups = layout.groups.map((group) =>
    group.id === layout.activeGroupId
      ? { ...group, tabs: [...group.tabs, added], activeId: group.activeId ?? added.id }
      : group,
  );
  return { ...layout, groups, reading: { ...layout.reading, [added.id]: edit } };
}

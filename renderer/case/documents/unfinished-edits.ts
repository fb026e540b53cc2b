import type { HalfWritten } from '../../../common/half-written.ts';
import { isRecord } from '../../../common/read-json.ts';
import { removeStorage } from '../../ui/page-storage.ts';
import { type CaseResource, type ReadingState, resourceKey } from '../case-resource.ts';
import type { ResourceLayout, ResourceTab } from './resource-layout.ts';
import { isCaseResource, readResourceLayout } from './stored-layout.ts';

/**
 * Passages that are being replaced. Each window arranges its documents for itself; the words belong to the passage, and so
 * to all windows.
 */
interface PassageEdit {
  readonly resource: CaseResource;
  readonly reading: ReadingState;
}

const nameOf = ({ resource }: ResourceTab, { replacementOf = '' }: ReadingState) =>
  `${resourceKey(resource)} ${replacementOf}`;

/** The arrangement as every window may begin with it. */
export function withoutEdits(layout: ResourceLayout): ResourceLayout {
  const bare = ({ editing: _begun, replacement: _words, replacementOf: _passage, ...read }: ReadingState) => read;
  const reading = Object.fromEntries(Object.entries(layout.reading).map(([id, state]) => [id, bare(state)]));
  return { ...layout, reading };
}

/** What a change in a tab makes of the words that are kept. */
export function editedWords(tab: ResourceTab, before: ReadingState, after: ReadingState): HalfWritten {
  const { position: _scrolled, page: _read, ...reading } = after;
  const edit: PassageEdit = { resource: tab.resource, reading };
  return {
    ...(before.editing && { [nameOf(tab, before)]: null }),
    ...(after.editing && { [nameOf(tab, after)]: edit }),
  };
}

/** Whoever begins to replace a passage that another window is replacing goes on with its words. */
export function withBegunWords(tab: ResourceTab, reading: ReadingState, words: HalfWritten): ReadingState {
  const begun = words[nameOf(tab, reading)];
  return isEdit(begun) ? { ...reading, replacement: begun.reading.replacement ?? '' } : reading;
}

/** The tabs follow what another window has typed, saved or cancelled of the same passage. */
export function followingEdits(layout: ResourceLayout, before: HalfWritten, words: HalfWritten): ResourceLayout {
  return tabsOf(layout).reduce((held, tab) => {
    const reading = held.reading[tab.id];
    if (!reading?.editing || before[nameOf(tab, reading)] === words[nameOf(tab, reading)]) return held;
    const isOver = !(nameOf(tab, reading) in words);
    const followed = isOver ? { ...reading, editing: false } : withBegunWords(tab, reading, words);
    if (followed.editing && followed.replacement === reading.replacement) return held;
    return { ...held, reading: { ...held.reading, [tab.id]: followed } };
  }, layout);
}

/** What the tabs have begun, as far as it isn't kept. */
export function unkeptEdits(layout: ResourceLayout, words: HalfWritten): HalfWritten {
  const edits = tabsOf(layout).map((tab) => editedWords(tab, {}, layout.reading[tab.id] ?? {}));
  return Object.fromEntries(edits.flatMap((edit) => Object.entries(edit)).filter(([name]) => !(name in words)));
}

const tabsOf = ({ groups }: ResourceLayout) => groups.flatMap(({ tabs }) => tabs);

/** A window that opens goes on with what was begun: in the document's tab or, where that holds another edit, in a new one. */
export function withEdits(layout: ResourceLayout, words: HalfWritten): ResourceLayout {
  return Object.values(words).filter(isEdit).reduce(withEdit, layout);
}

function withEdit(layout: ResourceLayout, { resource, reading }: PassageEdit): ResourceLayout {
  const known = tabsOf(layout).filter((tab) => resourceKey(tab.resource) === resourceKey(resource));
  const isBegun = ({ id }: ResourceTab) => layout.reading[id]?.editing === true;
  if (known.some((tab) => isBegun(tab) && layout.reading[tab.id]?.replacementOf === reading.replacementOf))
    return layout;
  const free = known.find((tab) => !isBegun(tab));
  const tab = free ?? { id: crypto.randomUUID(), resource, pinned: true };
  const groups = layout.groups.map((group) =>
    !free && group.id === layout.activeGroupId
      ? { ...group, tabs: [...group.tabs, tab], activeId: group.activeId ?? tab.id }
      : group,
  );
  return { ...layout, groups, reading: { ...layout.reading, [tab.id]: { ...layout.reading[tab.id], ...reading } } };
}

function isEdit(value: unknown): value is PassageEdit {
  return isRecord(value) && isCaseResource(value['resource']) && isRecord(value['reading']);
}

/** Earlier versions kept them in the browser, each window's own. What still lies there is taken over once. */
export function takeEditsFromBrowser(storageKey: string, take: (words: HalfWritten) => void): void {
  const places = Object.keys(localStorage).filter((key) => key.startsWith(`${storageKey}:edits:`));
  for (const place of places) {
    take(unkeptEdits(readResourceLayout(place), {}));
    removeStorage(place);
  }
}

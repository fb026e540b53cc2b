/*
 * Draws the row of tabs for one pane, or for several that share a place, and turns what is done to
 * a tab into changes of the layout. Each tab is paired with the pane that owns it, because
 * choosing, dropping and the menu need the owner and not the pane in which the row stands. The
 * layout is changed through `change`, with functions that take the held layout and return the
 * next. A resize observer keeps the selected tab in sight, and long titles that begin alike are
 * split so that their differing ends can be seen.
 */
import { useEffect, useRef, useState, type CSSProperties } from 'react';
import type { Matter } from '../../../common/case.ts';
import type { MenuAnchor } from '../../ui/context-menu.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import { PlacedTabStrip } from '../../ui/tab-strip.tsx';
import { resourceKey, type CaseResource } from '../case-resource.ts';
import {
  closeResourceGroup,
  closeTab,
  leaveEmptyGroup,
  setPinned,
  showTab,
  type ResourceGroup,
  type ResourceTab,
} from './resource-layout.ts';
import { TabMenu } from './tab-menu.tsx';
import type { Documents } from './use-documents.ts';
import { tabDragType, type DropTarget, type ResourceDrag } from './use-resource-drag.ts';

interface DocumentTabsProps {
  matter: Matter;
  /** The pane that they stand in. */
  group: ResourceGroup;
  /** The panes whose tabs these are, and the one that is seen below them. */
  groups: readonly ResourceGroup[];
  shownId: string;
  /** As the lawyer counts the panes. */
  number: number;
  /** No other pane is drawn. */
  isAlone: boolean;
  /** There is no room for all panes. */
  isTight: boolean;
  documents: Documents;
  drag: ResourceDrag;
  onDrop: (data: DataTransfer, at: DropTarget, beforeId: string) => void;
}

/** The open documents of one pane, or of several that are drawn in turn. */
export function DocumentTabs(props: DocumentTabsProps) {
  const { matter, group, groups, shownId, number, isAlone, isTight, documents, drag, onDrop } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  const strip = useRef<HTMLDivElement>(null);
  // Keeps the id and not the tab, which is looked up again at each drawing: the menu shows the tab
  // as it is now, and goes away with it.
  const [menu, setMenu] = useState<{ tabId: string; anchor: MenuAnchor }>();
  const { layout, change } = documents;
  const tabs = groups.flatMap((owner) => owner.tabs.map((tab) => ({ tab, owner })));
  // Each pane has an active tab of its own, but only that of the pane seen below is marked as
  // selected.
  const selected = groups.find(({ id }) => id === shownId)?.activeId;
  const inMenu = tabs.find(({ tab }) => tab.id === menu?.tabId);

  // Joined into one string because the effect compares by value: an array would be new at each
  // drawing and start the observer again each time.
  const row = tabs.map(({ tab }) => tab.id).join(' ');
  // Also when the strip is shown first, becomes narrower or gets the tabs of another pane: the open paper's stays in sight.
  useEffect(() => {
    const shown = strip.current;
    if (!shown) return undefined;
    // An observer also reports once when it starts to observe, so the row is scrolled after a
    // change of tab even if no size has changed.
    const sizes = new ResizeObserver(() => keepOpenTabInSight(shown));
    sizes.observe(shown);
    return () => sizes.disconnect();
  }, [selected, row]);

  const titles = tabs.map(({ tab }) => tab.resource.title);
  // Taken from all panes of the layout, not only from those in this row, since the same document
  // may be open in another one.
  const keys = layout.groups.flatMap((one) => one.tabs.map(({ resource }) => resourceKey(resource)));
  /** Which version of what: " · Version 2". Where it is open twice, a cited passage says which one it is. */
  const versionOf = (resource: CaseResource) => {
    if (resource.kind !== 'file') return '';
    const key = resourceKey(resource);
    // The list of keys includes this tab's own, so only a count above one means that it is open
    // twice.
    if (resource.source && keys.filter((one) => one === key).length > 1) return ` · ${sourceLabel(resource.source, t)}`;
    // Comes before the search below, which knows only the files of this matter.
    if (resource.ownerMatterId) return ` · ${resource.ownerMatterName ?? l('原项目', 'Original project')}`;
    const file = matter.files?.find(({ id }) => id === resource.ref.fileId);
    // Counted from one for the reader: the second entry of `versions` has index 1 and gives
    // 'Version 2'. A file that isn't in the matter and a version that isn't in the file both come
    // to -1, and the tab then says nothing of a version.
    const place = file?.versions.findIndex(({ id }) => id === resource.ref.versionId) ?? -1;
    return place < 0 ? '' : ` · ${t('Version')} ${place + 1}`;
  };
  const choose = (tabId: string) => {
    const chosen = tabs.find(({ tab }) => tab.id === tabId);
    if (!chosen) return;
    documents.chose(chosen.tab.resource);
    // The owner goes along, since the chosen tab may belong to another pane than the one that is
    // seen.
    change((held) => showTab(held, chosen.owner.id, tabId));
  };
  const close = (tab: ResourceTab) => {
    // Asked of `documents.now()` at the moment of closing, not of the layout last drawn. While an
    // edit is open the tab stays and the lawyer gets the message instead; the menu closes tabs
    // through this function too.
    if (documents.now().reading[tab.id]?.editing) {
      const error = l('请先保存或取消修改，再关闭文档。', 'Save or cancel this edit before closing the document.');
      documents.update({ error });
      return;
    }
    change((held) => (isTight ? leaveEmptyGroup(closeTab(held, tab.id)) : closeTab(held, tab.id)));
    // The pressed button is gone, and the keyboard with it.
    requestAnimationFrame(() => strip.current?.querySelector<HTMLElement>('[aria-selected=true]')?.focus());
  };

  // Must stay below the hooks, which React needs in the same order at each drawing. An empty pane
  // among others keeps its row, because the button that closes the pane stands there.
  if (isAlone && tabs.length === 0) return null;
  return (
    <>
      <div className="document-tabs-row">
        <PlacedTabStrip
          ref={strip}
          className="document-tabs"
          style={{ '--tabs': tabs.length } as CSSProperties}
          label={l('已打开资源', 'Open resources')}
          selected={selected}
          onSelect={choose}
          tabs={tabs.map(({ tab, owner }) => {
            const { id, resource, pinned } = tab;
            const { title } = resource;
            // The title is cut in two at this point: the first part goes into the `one-line` span,
            // the end into a span of its own.
            const ownEnd = ownEndOf(title, titles);
            return {
              id,
              title,
              children: (
                <>
                  <span className="one-line">
                    {pinned && '◆ '}
                    {title.slice(0, title.length - ownEnd.length)}
                  </span>
                  {ownEnd && <span className="own-end">{ownEnd}</span>}
                  <span className="origin">{versionOf(resource)}</span>
                  {layout.reading[id]?.editing && (
                    <span role="img" aria-label={l('未保存修改', 'Unsaved edit')}>
                      {' ●'}
                    </span>
                  )}
                </>
              ),
              // A double click pins whatever the state was, so repeating it changes nothing; the
              // pin button turns the state round instead.
              onDoubleClick: () => change((held) => setPinned(held, id, () => true)),
              place: {
                className: `document-tab${id === selected ? ' is-active' : ''}${pinned ? '' : ' is-preview'}`,
                draggable: true,
                // The id travels under a type of its own, which tells a dragged tab from other
                // things that may be dropped.
                onDragStart: (event) => {
                  event.dataTransfer.setData(tabDragType, id);
                  event.dataTransfer.effectAllowed = 'move';
                },
                // Gives no edge: over a tab the target is the pane as a whole.
                onDragOver: (event) => drag.over(event, { groupId: owner.id }),
                onDrop: (event) => {
                  event.preventDefault();
                  // The pane around the row has a drop handler as well. Without this it would
                  // handle the same drop a second time, and without the tab to put it before.
                  event.stopPropagation();
                  onDrop(event.dataTransfer, { groupId: owner.id }, id);
                },
                onContextMenu: (event) => {
                  // Holds back the browser's own menu, in whose place `TabMenu` opens at the
                  // pointer.
                  event.preventDefault();
                  setMenu({ tabId: id, anchor: { x: event.clientX, y: event.clientY } });
                },
              },
              beside: (
                <>
                  <button
                    type="button"
                    className="button is-quiet is-icon is-small is-pin"
                    aria-label={pinned ? l(`取消固定 ${title}`, `Unpin ${title}`) : l(`固定 ${title}`, `Pin ${title}`)}
                    onClick={() => change((held) => setPinned(held, id, (one) => !one.pinned))}
                  >
                    {pinned ? '◆' : '◇'}
                  </button>
                  <button
                    type="button"
                    className="button is-quiet is-icon is-small"
                    aria-label={l(`关闭 ${title}`, `Close ${title}`)}
                    onClick={() => close(tab)}
                  >
                    <span className="glyph">×</span>
                  </button>
                </>
              ),
            };
          })}
        />
        {!isAlone && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={l(`关闭文档分屏 ${number}`, `Close document pane ${number}`)}
            title={l('将已打开文档移至其他分屏', 'Move open documents to another pane')}
            onClick={() => change((held) => closeResourceGroup(held, group.id))}
          >
            <span className="glyph">×</span>
          </button>
        )}
      </div>
      {menu && inMenu && (
        <TabMenu
          anchor={menu.anchor}
          matterId={matter.id}
          group={inMenu.owner}
          tab={inMenu.tab}
          documents={documents}
          onCloseTab={close}
          onClose={() => setMenu(undefined)}
        />
      )}
    </>
  );
}

/** Long names that begin alike, as those of a contract and its working copy do, are told apart by this part of them. */
function ownEndOf(title: string, titles: readonly string[]): string {
  // Equal titles are left out: they would be alike to the last letter and leave no end to show.
  const alike = titles.filter((other) => other !== title).map((other) => lengthOfSameStart(title, other));
  // The 0 is for a title with no others to compare, where `Math.max` of nothing would be minus
  // infinity.
  const longest = Math.max(0, ...alike);
  // 'Lease agreement.docx' and 'Lease agreement (signed).docx' share 15 characters, so their ends
  // are '.docx' and ' (signed).docx'. 'Lease 2019.docx' and 'Lease 2020.docx' share only 8, fewer
  // than 12, and stay whole.
  return longest < 12 ? '' : title.slice(longest);
}

function lengthOfSameStart(one: string, other: string): number {
  let length = 0;
  // Needs no check of the other length: past its end `other[length]` is undefined, which equals no
  // character and ends the loop.
  while (length < one.length && one[length] === other[length]) length++;
  return length;
}

/** Scrolls nothing but the row, where `scrollIntoView` would take the document out of a low window. */
function keepOpenTabInSight(row: HTMLElement): void {
  // Finds the tab by the class that the row above gives to the selected one. With none selected
  // nothing is scrolled.
  const tab = row.querySelector('.is-active')?.getBoundingClientRect();
  if (!tab) return;
  const { left, right } = row.getBoundingClientRect();
  // Both boxes are measured in the window, so their difference is the way to scroll. In a row from
  // 100 to 500, a tab that starts at 40 moves it by -60, and one that ends at 560 by 60. A tab
  // wider than the row is set to its left edge, so that the beginning of the title is seen.
  if (tab.left < left || tab.width > right - left) row.scrollLeft += tab.left - left;
  else if (tab.right > right) row.scrollLeft += tab.right - right;
}

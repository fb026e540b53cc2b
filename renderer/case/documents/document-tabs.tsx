import { useEffect, useRef, useState, type CSSProperties } from 'react';
import type { Matter } from '../../../common/case.ts';
import type { MenuAnchor } from '../../ui/context-menu.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { PlacedTabStrip } from '../../ui/tab-strip.tsx';
import type { CaseResource } from '../case-resource.ts';
import {
  closeResourceGroup,
  closeTab,
  setPinned,
  showTab,
  type ResourceGroup,
  type ResourceTab,
} from './resource-layout.ts';
import { TabMenu } from './tab-menu.tsx';
import type { Documents } from './use-documents.ts';
import { tabDragType, type ResourceDrag } from './use-resource-drag.ts';

interface DocumentTabsProps {
  matter: Matter;
  group: ResourceGroup;
  /** As the lawyer counts the panes. */
  number: number;
  /** No other pane is drawn. */
  isAlone: boolean;
  documents: Documents;
  drag: ResourceDrag;
  onDrop: (data: DataTransfer, beforeId: string) => void;
}

/** The open documents of one pane. */
export function DocumentTabs({ matter, group, number, isAlone, documents, drag, onDrop }: DocumentTabsProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const strip = useRef<HTMLDivElement>(null);
  const [menu, setMenu] = useState<{ tabId: string; anchor: MenuAnchor }>();
  const { layout, change } = documents;
  const menuTab = group.tabs.find(({ id }) => id === menu?.tabId);

  // Also when the strip is shown first, or becomes narrower: the open paper's tab stays in sight.
  useEffect(() => {
    const tabs = strip.current;
    if (!tabs) return undefined;
    const sizes = new ResizeObserver(() =>
      tabs.querySelector('.is-active')?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
    );
    sizes.observe(tabs);
    return () => sizes.disconnect();
  }, [group.activeId]);

  /** Which version of what: " · Version 2". */
  const versionOf = (resource: CaseResource) => {
    if (resource.kind !== 'file') return '';
    if (resource.ownerMatterId) return ` · ${resource.ownerMatterName ?? l('原项目', 'Original project')}`;
    const file = matter.files?.find(({ id }) => id === resource.ref.fileId);
    const place = file?.versions.findIndex(({ id }) => id === resource.ref.versionId) ?? -1;
    return place < 0 ? '' : ` · ${t('Version')} ${place + 1}`;
  };
  const choose = (tabId: string) => {
    const tab = group.tabs.find(({ id }) => id === tabId);
    if (!tab) return;
    documents.chose(tab.resource);
    change((held) => showTab(held, group.id, tabId));
  };
  const close = (tab: ResourceTab) => {
    if (documents.now().reading[tab.id]?.editing) {
      const error = l('请先保存或取消修改，再关闭文档。', 'Save or cancel this edit before closing the document.');
      documents.update({ error });
      return;
    }
    change((held) => closeTab(held, tab.id));
    // The pressed button is gone, and the keyboard with it.
    requestAnimationFrame(() => strip.current?.querySelector<HTMLElement>('[aria-selected=true]')?.focus());
  };

  return (
    <>
      <PlacedTabStrip
        ref={strip}
        className="document-tabs"
        style={{ '--tabs': group.tabs.length } as CSSProperties}
        label={l('已打开资源', 'Open resources')}
        selected={group.activeId}
        onSelect={choose}
        tabs={group.tabs.map((tab) => {
          const { id, resource, pinned } = tab;
          const { title } = resource;
          return {
            id,
            title,
            children: (
              <>
                <span className="one-line">
                  {pinned && '◆ '}
                  {title}
                </span>
                <span className="origin">{versionOf(resource)}</span>
                {layout.reading[id]?.editing && (
                  <span role="img" aria-label={l('未保存修改', 'Unsaved edit')}>
                    {' ●'}
                  </span>
                )}
              </>
            ),
            onDoubleClick: () => change((held) => setPinned(held, id, () => true)),
            place: {
              className: `document-tab${id === group.activeId ? ' is-active' : ''}${pinned ? '' : ' is-preview'}`,
              draggable: true,
              onDragStart: (event) => {
                event.dataTransfer.setData(tabDragType, id);
                event.dataTransfer.effectAllowed = 'move';
              },
              onDragOver: (event) => drag.over(event, { groupId: group.id }),
              onDrop: (event) => {
                event.preventDefault();
                event.stopPropagation();
                onDrop(event.dataTransfer, id);
              },
              onContextMenu: (event) => {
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
      >
        {!isAlone && (
          <button
            type="button"
            className="button is-quiet is-icon is-small document-tabs-end"
            aria-label={l(`关闭文档分屏 ${number}`, `Close document pane ${number}`)}
            title={l('将已打开文档移至其他分屏', 'Move open documents to another pane')}
            onClick={() => change((held) => closeResourceGroup(held, group.id))}
          >
            <span className="glyph">×</span>
          </button>
        )}
      </PlacedTabStrip>
      {menu && menuTab && (
        <TabMenu
          anchor={menu.anchor}
          matterId={matter.id}
          group={group}
          tab={menuTab}
          documents={documents}
          onCloseTab={close}
          onClose={() => setMenu(undefined)}
        />
      )}
    </>
  );
}

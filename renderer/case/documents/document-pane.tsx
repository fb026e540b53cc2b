/*
 * Draws one pane at the place it is given: a box in percent, a row of tabs if it has any to show,
 * and a panel for each document that has been seen. Which tabs there are and which is active comes
 * from the layout in `documents`; the pane itself remembers only the tabs it has shown. Drags over
 * it become a target of group and edge, and a drop is passed up to `onDrop`. Panes that share one
 * place tell by `shownId` which of them is seen.
 */
import { useRef, useState, type ReactNode, type SyntheticEvent } from 'react';
import type { Matter } from '../../../common/case.ts';
import { useLabels } from '../../ui/i18n.tsx';
import { DocumentTabs } from './document-tabs.tsx';
import type { ResourceGroup, ResourceTab } from './resource-layout.ts';
import type { PanePlace } from './room-for-panes.ts';
import type { Documents } from './use-documents.ts';
import { edgeAt, type DropTarget, type ResourceDrag } from './use-resource-drag.ts';

interface DocumentPaneProps {
  matter: Matter;
  group: ResourceGroup;
  number: number;
  /** None while it gives its room to the others. */
  place: PanePlace | undefined;
  /** There is no room for all panes. */
  isTight: boolean;
  isActive: boolean;
  /** The panes are seen. */
  isShown: boolean;
  documents: Documents;
  drag: ResourceDrag;
  onActivate: (groupId: string) => void;
  /**
   * `beforeId` is given when the drop lands on a tab, and left out when it lands on the pane.
   */
  onDrop: (data: DataTransfer, at: DropTarget, beforeId?: string) => void;
  /** The reader of a tab, told whether it is the one that is seen. */
  renderReader: (group: ResourceGroup, tab: ResourceTab, isSeen: boolean) => ReactNode;
}

/** One pane of open documents. Readers are made when first shown, and stay. */
export function DocumentPane(props: DocumentPaneProps) {
  const { matter, group, number, place, isTight, isActive, documents, drag, onActivate, onDrop, renderReader } = props;
  // Without a place there is no box, which hides the section, and the pane counts as the one shown
  // in its own place.
  const { box, isBehind = false, tabsOf = [], shownId = group.id } = place ?? {};
  const isShown = props.isShown && !isBehind;
  const { l } = useLabels();
  const { groups } = documents.layout;
  const [seen, setSeen] = useState<ReadonlySet<string>>(new Set());
  // Sets state while drawing, which React allows for a component's own state: it draws again at
  // once, before the children. The check of `seen` is what ends this. Ids of closed tabs stay in
  // the set and do no harm, since the panels are taken from `group.tabs`.
  if (isShown && group.activeId !== undefined && !seen.has(group.activeId)) setSeen(new Set([...seen, group.activeId]));
  const panels = useRef<HTMLDivElement>(null);
  const activate = () => {
    if (!isActive) onActivate(group.id);
  };
  /** Tabs of several panes say themselves which one they mean. */
  const activateFrom = ({ target }: SyntheticEvent) => {
    // With the tabs of two or more panes in the row, a press there may mean another pane, so only
    // a press inside the panels activates this one. With fewer, a press anywhere does.
    if (tabsOf.length < 2 || panels.current?.contains(target as Node)) activate();
  };
  const name = l(`文档组 ${number}`, `Document group ${number}`);
  const target = drag.target?.groupId === group.id ? drag.target : undefined;
  // The tabs follow the order of the panes in the layout, whatever the order in `tabsOf`.
  const tabs = groups.filter(({ id }) => tabsOf.includes(id));
  // Where they stand above another pane, they take the same room here.
  const above = tabsOf.length === 0 ? 'var(--space-32)' : '0px';
  const className = [
    'document-pane',
    documents.layout.activeGroupId === shownId && 'is-active',
    isBehind && 'is-behind',
  ];

  // What `above` adds to the top is taken from the height, so the lower edge stays put: a box at
  // 0% with a height of 50% ends at 50% either way. Its zero needs the unit, as `calc` can't add a
  // bare 0 to a percentage.
  return (
    <section
      className={className.filter(Boolean).join(' ')}
      aria-label={name}
      hidden={!box}
      style={
        box && {
          left: `${box.x}%`,
          top: `calc(${box.y}% + ${above})`,
          width: `${box.width}%`,
          height: `calc(${box.height}% - ${above})`,
        }
      }
      onPointerDownCapture={activateFrom}
      onFocusCapture={activateFrom}
      onDragOver={(event) =>
        drag.over(event, { groupId: shownId, edge: edgeAt(event, event.currentTarget.getBoundingClientRect()) })
      }
      onDragLeave={drag.leave}
      onDrop={(event) => {
        // Keeps the browser from handling the dropped thing itself. The edge is worked out again
        // from where the drop happened, not taken from the last drag event.
        event.preventDefault();
        const edge = edgeAt(event, event.currentTarget.getBoundingClientRect());
        onDrop(event.dataTransfer, { groupId: shownId, edge });
      }}
    >
      {tabs.length > 0 && (
        <DocumentTabs
          matter={matter}
          group={group}
          groups={tabs}
          shownId={shownId}
          number={number}
          isAlone={box?.width === 100 && box.height === 100}
          isTight={isTight}
          documents={documents}
          drag={drag}
          onDrop={onDrop}
        />
      )}
      <div ref={panels} className="document-panels" inert={isBehind}>
        {/* In an order that never changes: a document whose element moves in the page is loaded anew. */}
        {group.tabs
          .filter(({ id }) => seen.has(id))
          .toSorted((one, other) => (one.id < other.id ? -1 : 1))
          .map((tab) => {
            // Of several seen documents only the active one can be used; the others stay mounted
            // but inert. A reader is told that it is seen only if its pane is shown too.
            const isOnTop = tab.id === group.activeId;
            return (
              <div
                key={tab.id}
                role="tabpanel"
                aria-label={tab.resource.title}
                className="document-panel"
                inert={!isOnTop}
              >
                {renderReader(group, tab, isShown && isOnTop)}
              </div>
            );
          })}
        {group.tabs.length === 0 && (
          <div className="empty is-centred">
            <h2>{l(`文档分屏 ${number}`, `Document pane ${number}`)}</h2>
            <p>
              {l('从项目目录选择文件，或将标签拖到这里。', 'Select a file from the project tree, or drop a tab here.')}
            </p>
            {!isActive && (
              <button type="button" className="button" onClick={activate}>
                {l('使用此分屏', 'Use this pane')}
              </button>
            )}
          </div>
        )}
        {drag.isDragging && <div className="drop-surface" />}
      </div>
      {target && <div className={`drop-mark is-${target.edge ?? 'whole'}`} />}
    </section>
  );
}

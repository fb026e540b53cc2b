/*
 * Draws the open documents of one case in split panes, together with the graph or the lists that
 * share the panel. The layout is held by `useResourceLayout`, and `useDocuments` adds the
 * operations that the toolbar, the panes and, through `ref`, the parent work with. In each render
 * the measured width and the held layout go through `placePanes`, which decides what is drawn and
 * leaves the held layout alone. Clicks, drops and moved splitters go back through `change`, as
 * functions from the layout before to the next one.
 */
import {
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react';
import type { Matter } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { readStorage } from '../../ui/page-storage.ts';
import { useDrawer } from '../../ui/use-drawer.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { DocumentOperations, ReadingState } from '../case-resource.ts';
import type { CaseView } from '../case-view.ts';
import { TextComparison } from '../readers/text-comparison.tsx';
import { DocumentPane } from './document-pane.tsx';
import { DocumentsBar } from './documents-bar.tsx';
import { pathResource } from './find-resource.ts';
import { layoutOfView } from './layout-of-view.ts';
import { PaneSplitter } from './pane-splitter.tsx';
import {
  groupOf,
  moveResourceTab,
  openResource,
  putBeside,
  splitByHand,
  type ResourceLayout,
} from './resource-layout.ts';
import { placePanes } from './room-for-panes.ts';
import { resizeResourceSplit } from './split-tree.ts';
import { readResourceLayout, readWindowLayout } from './stored-layout.ts';
import { TabReader } from './tab-reader.tsx';
import { useDocuments } from './use-documents.ts';
import { useFollowedFiles } from './use-followed-files.ts';
import { useFollowedNodes } from './use-followed-nodes.ts';
import { useResourceLayout } from './use-resource-layout.ts';
import { droppedResource, useResourceDrag, type DropTarget } from './use-resource-drag.ts';

export interface ResourceWorkspaceProps {
  ref: Ref<DocumentOperations>;
  matter: Matter;
  workspaceId: string;
  /** The case panel is on screen. */
  active: boolean;
  /** The view of the case graph, once it was visited. */
  graph: ReactNode;
  /**
   * When neither this nor `filesActive` is set, the lists take the panel.
   */
  graphActive: boolean;
  /** The documents have the panel to themselves. */
  filesActive: boolean;
  collection: ReactNode;
  /** What an older version of the panel had open. */
  legacy: CaseView;
  onPrompt: (text: string) => void;
  onMatter: (matter: Matter) => void;
  onOpenResource: (path?: string) => void;
}

/** In pixels: the graph and a document beside it. The style sheet knows the same number. */
export const roomForBoth = 900;

/** The open documents of one case, beside its graph or in place of its lists. Made anew for each case. */
export function ResourceWorkspace(props: ResourceWorkspaceProps) {
  const { ref, matter, workspaceId, active, graph, graphActive, filesActive, collection, onOpenResource } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  const { legal } = useRequests();
  const storageKey = `corvelane:resources:v2:${workspaceId}:${matter.id}`;
  // Begins as true, so that the banner about the layout waits for `useResourceLayout` to report
  // otherwise.
  const [isSaved, setSaved] = useState(true);
  const held = useResourceLayout(
    storageKey,
    `replacements:${matter.id}`,
    () => {
      // The first source that exists wins: what this window holds, the stored v2 layout, the
      // stored v1 layout, and last one built from `legacy`. The presence of the v2 key decides,
      // not its content, so a case that has it never falls back to v1.
      const own = readWindowLayout(storageKey);
      if (own) return own;
      const keyBefore = `corvelane:resources:v1:${workspaceId}:${matter.id}`;
      if (readStorage(storageKey) !== undefined) return readResourceLayout(storageKey);
      return readStorage(keyBefore) === undefined ? layoutOfView(matter, props.legacy) : readResourceLayout(keyBefore);
    },
    setSaved,
  );
  const documents = useDocuments({ matter, workspaceId, graphActive, held, onOpenResource });
  const drag = useResourceDrag();
  const { layout, change, browsing, collectionOpen, error, comparison } = documents;
  // The parent gets the same object that the panes use, and a new one whenever `documents`
  // changes.
  useImperativeHandle(ref, () => documents, [documents]);

  // A group may be without tabs, so counting the groups would not do.
  const hasTabs = layout.groups.some(({ tabs }) => tabs.length > 0);
  // With `filesActive` the documents show even when no tab is open. Beside the graph they need a
  // tab and give way while `browsing` is set; in place of the lists they never show.
  const documentsShown = filesActive || (hasTabs && !browsing && graphActive);
  // Excludes `collectionOpen`, so the lists either float or stand in place, never both. It is one
  // element in both cases, and only its class changes.
  const collectionInPlace = !collectionOpen && !filesActive && !graphActive;
  const collectionShown = collectionOpen || collectionInPlace;
  // Forms that were begun there are kept while a document is looked up.
  const [collectionSeen, setCollectionSeen] = useState(collectionShown);
  // Set while rendering, so React renders again before it goes on to the children. The second
  // condition ends the loop. Nothing sets it back to false: from then on the lists are hidden, not
  // unmounted.
  if (collectionShown && !collectionSeen) setCollectionSeen(true);

  const popover = useRef<HTMLDivElement>(null);
  useDrawer(popover, collectionOpen, () => documents.update({ collectionOpen: false }));

  // Documents can be chosen while the whole panel is off screen; readers count as shown only when
  // both hold.
  const readerShown = active && documentsShown;
  const panesArea = useRef<HTMLDivElement>(null);
  // Still 0 in the first render, which `placePanes` treats as room for the active pane alone. The
  // real width follows before painting.
  const width = useWidth(panesArea);
  // For a comparison only the layout that is drawn gets changed. The held one stays, so the panes
  // return to their places when the comparison ends.
  const { panes, splits, isTight } = placePanes(comparison ? withComparedInSight(layout) : layout, width);
  const place = useRef<HTMLDivElement>(null);
  // Measures the whole place, graph included, unlike `width`, which is that of the panes alone. At
  // 899 px the two are not beside each other, at 900 px they are.
  const isBesideGraph = useWidth(place) >= roomForBoth && graphActive;
  // Then the toolbar needs no line of its own: it stands at both ends of their row.
  const isBesideTabs = hasTabs && splits.length === 0 && !isBesideGraph;
  // What the documents stand in front of. With `filesActive` there is nothing, and `--bar-buttons`
  // is then 3 instead of 4.
  const behind = filesActive ? undefined : graphActive ? 'graph' : 'files';
  useFollowedNodes(matter.id, legal, held);
  useFollowedFiles({ matter, workspaceId, legal, held, isRevealing: readerShown && filesActive, onOpenResource });

  // Where one of them takes all the room, a window begins with what its tab names.
  const beginWithGraph = useStableCallback(() => {
    // The element is asked directly, because the state in `useWidth` is still 0 when this first
    // runs. A hidden panel measures 0 and so counts as narrow, too.
    if (graphActive && place.current!.clientWidth < roomForBoth) documents.update({ browsing: true });
  });
  // The callback keeps its identity, so this runs on mounting and not after each resize, which
  // would undo what the user chose since.
  useLayoutEffect(() => beginWithGraph(), [beginWithGraph]);

  // A ref, so that a report that comes between renders is judged by what was last committed.
  const isReaderShown = useRef(readerShown);
  useLayoutEffect(() => {
    isReaderShown.current = readerShown;
  });
  const report = useStableCallback((tabId: string, changes: ReadingState) => {
    // A document that is hidden says that it stands at its beginning.
    const isSeen = isReaderShown.current && held.now().groups.some(({ activeId }) => activeId === tabId);
    // The position is split off because one from a hidden document would overwrite the place where
    // reading stopped. The other changes are kept, and a hidden report with nothing but a position
    // is dropped.
    const { position, ...others } = changes;
    if (isSeen || position === undefined) held.report(tabId, changes);
    else if (Object.keys(others).length > 0) held.report(tabId, others);
  });
  // For a group that is gone the layout is returned as it is, so a late click can't make a missing
  // pane the active one.
  const activatePane = useStableCallback((groupId: string) =>
    change((before) => (groupOf(before, groupId) ? { ...before, activeGroupId: groupId } : before)),
  );

  const drop = (data: DataTransfer, { groupId, edge }: DropTarget, beforeId?: string) => {
    // Comes before the returns below, so that a drop that leads to nothing ends the drag as well.
    drag.end();
    const dropped = droppedResource(data, workspaceId);
    if (!dropped) return;
    // Taken from the current layout and not from that of the last render, since tabs may have
    // changed during the drag.
    const tabs = held.now().groups.flatMap((group) => group.tabs);
    const resource =
      'tabId' in dropped
        ? tabs.find(({ id }) => id === dropped.tabId)?.resource
        : pathResource(matter, workspaceId, dropped.path);
    // Leaving here, before the split, keeps an empty pane from being made for something that can't
    // be found.
    if (!resource) return;
    // Made outside the updater, so that the split and the move name the same pane however often
    // the updater runs. Without an edge the drop goes into the pane it was made on.
    const paneId = edge ? crypto.randomUUID() : groupId;
    // The split comes first because the new pane has to exist before anything goes into it. A path
    // dropped on the right edge of `primary` thus splits `primary`, then opens pinned in the new
    // pane. Both are one change, so the layout between them is never held.
    change((before) => {
      const split = edge ? splitByHand(before, groupId, edge, paneId) : before;
      return 'tabId' in dropped
        ? moveResourceTab(split, dropped.tabId, paneId, beforeId)
        : openResource(split, resource, { groupId: paneId, pin: true });
    });
    documents.cameForward(resource);
  };

  // Graph, panes and lists are switched with `hidden` and not taken out, so they keep their state
  // when the view changes. `useWidth` relies on this as well.
  return (
    <div ref={place} className="documents">
      {documentsShown && (
        <DocumentsBar
          documents={documents}
          hiddenPane={layout.groups.find(({ id, tabs }) => tabs.length > 0 && panes.get(id)?.isBehind)?.id}
          defaultKey={`${storageKey}:default`}
          behind={behind}
          isBesideTabs={isBesideTabs}
        />
      )}
      {!isSaved && (
        <div className="banner tone-error" role="alert">
          {l(
            '工作区布局未能保存，案件文件不受影响。',
            'Workspace layout could not be saved. Existing files are unaffected.',
          )}
        </div>
      )}
      {error && (
        <div className="banner tone-error" role="alert">
          {t(error)}
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('Dismiss')}
            onClick={() => documents.update({ error: '' })}
          >
            <span className="glyph">×</span>
          </button>
        </div>
      )}
      {documentsShown && !graphActive && comparison && (
        <TextComparison
          key={`${comparison.left.versionId}:${comparison.right.versionId}`}
          matter={matter}
          left={comparison.left}
          right={comparison.right}
        />
      )}
      {graphActive && browsing && hasTabs && (
        <button type="button" className="button is-small" onClick={() => documents.update({ browsing: false })}>
          {l('显示资源预览', 'Show resource previews')}
        </button>
      )}
      <div
        className={[
          'documents-body',
          layout.dock === 'before' && 'is-reversed',
          documentsShown && graphActive && 'is-shared',
        ]
          .filter(Boolean)
          .join(' ')}
        hidden={!documentsShown && !graphActive}
        style={{ '--case-files': JSON.stringify(t('Case files')), '--bar-buttons': behind ? 4 : 3 } as CSSProperties}
      >
        {graph && (
          <div className="graph-place" hidden={!graphActive}>
            {graph}
          </div>
        )}
        <div className="document-area" hidden={!documentsShown}>
          {layout.groups.length > 1 && (
            <div className="pane-buttons" role="group" aria-label={l('文档分屏', 'Document panes')}>
              {layout.groups.map(({ id }, index) => (
                <button
                  key={id}
                  type="button"
                  className="button is-quiet is-small"
                  aria-pressed={id === layout.activeGroupId}
                  onClick={() => activatePane(id)}
                >
                  {l(`分屏 ${index + 1}`, `Pane ${index + 1}`)}
                </button>
              ))}
            </div>
          )}
          <div ref={panesArea} className="document-panes">
            {layout.groups.map((group, index) => (
              <DocumentPane
                key={group.id}
                matter={matter}
                group={group}
                number={index + 1}
                place={panes.get(group.id)}
                isTight={isTight}
                isActive={group.id === layout.activeGroupId}
                isShown={readerShown}
                documents={documents}
                drag={drag}
                onActivate={activatePane}
                onDrop={drop}
                renderReader={(of, tab, isSeen) => (
                  <TabReader
                    matter={matter}
                    tab={tab}
                    groupId={of.id}
                    reading={layout.reading[tab.id]}
                    active={isSeen && of.id === layout.activeGroupId}
                    documents={documents}
                    onReport={report}
                    onActivate={activatePane}
                    onPrompt={props.onPrompt}
                    onMatter={props.onMatter}
                  />
                )}
              />
            ))}
            {splits.map(({ node, bounds }) => (
              <PaneSplitter
                key={node.id}
                node={node}
                bounds={bounds}
                onResize={(splitId, ratio) =>
                  change((before) => ({ ...before, tree: resizeResourceSplit(before.tree, splitId, ratio) }))
                }
              />
            ))}
          </div>
        </div>
      </div>
      {collectionSeen && (
        <div
          ref={popover}
          className={collectionOpen ? 'collection-place is-floating' : 'collection-place'}
          hidden={!collectionShown}
        >
          {collectionInPlace && browsing && hasTabs && (
            <button
              type="button"
              className="button is-quiet is-small"
              onClick={() => {
                // Beside the graph the documents would stay hidden as long as `browsing` is set.
                documents.update({ browsing: false });
                onOpenResource();
              }}
            >
              {l('返回已打开资源', 'Return to open resources')}
            </button>
          )}
          {collection}
        </div>
      )}
    </div>
  );
}

/** Two versions that are compared stand side by side, however little room there is. */
function withComparedInSight(layout: ResourceLayout): ResourceLayout {
  // The mark makes `placePanes` keep both: at 540 px each half has 270, less than the 450 for
  // reading, and would otherwise take turns. The active pane is put back as it was, and a layout
  // with fewer than two groups is returned unchanged.
  const [first, second] = layout.groups;
  return first && second ? { ...putBeside(layout, second.id, first.id), activeGroupId: layout.activeGroupId } : layout;
}

/** Known before anything is painted, and as it was while the element is hidden. */
function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const box = element.current;
    // The ref object stays the same, so the effect doesn't run again for an element that is
    // mounted later. What is measured must be there from the first render, hidden if need be.
    if (!box) return undefined;
    const measure = () => {
      // A hidden element has a width of 0. Taking that over would fold the panes into one and lay
      // them out anew on each return.
      if (box.clientWidth > 0) setWidth(box.clientWidth);
    };
    // The observer first reports after layout, so the width for the first painting is taken here.
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, [element]);
  return width;
}

/*
 * Renders the context menu of one document tab: pinning, moving it within its pane, to another
 * pane or into a new split, acting on the file, and closing it. Layout changes are handed to
 * documents.change as functions of the layout they receive, while the rendered layout decides
 * which entries are offered. File actions depend on the kind of resource, and a graph node has
 * none.
 */
import { ContextMenu, MenuItem, MenuSeparator, MenuSubmenu, type MenuAnchor } from '../../ui/context-menu.tsx';
import { FileActionMenuItems } from '../../ui/file-actions.tsx';
import { useLabels } from '../../ui/i18n.tsx';
import { moveResourceTab, setPinned, splitByHand, type ResourceGroup, type ResourceTab } from './resource-layout.ts';
import type { Edge } from './split-tree.ts';
import type { Documents } from './use-documents.ts';

interface TabMenuProps {
  anchor: MenuAnchor;
  matterId: string;
  group: ResourceGroup;
  tab: ResourceTab;
  documents: Documents;
  /**
   * Closes the tab itself, while onClose is handed to the menu for its own closing.
   */
  onCloseTab: (tab: ResourceTab) => void;
  onClose: () => void;
}

export function TabMenu({ anchor, matterId, group, tab, documents, onCloseTab, onClose }: TabMenuProps) {
  const { l } = useLabels();
  const { layout, change } = documents;
  const { resource } = tab;
  // Numbers follow the position among all panes, with the tab's own pane counted but not offered.
  // From the second of three panes, the menu lists 1 and 3.
  const others = layout.groups.flatMap(({ id }, index) => (id === group.id ? [] : [{ id, number: index + 1 }]));
  // Splits the tab's pane at the given edge and moves the tab into the new part within one change,
  // so the layout isn't set with the new pane still waiting for its tab.
  const moveToNewPane = (edge: Edge) =>
    change((held) => {
      // Made up front because both steps need it: the split creates the pane under this id, and
      // the move then names it as its target.
      const paneId = crypto.randomUUID();
      return moveResourceTab(splitByHand(held, group.id, edge, paneId), tab.id, paneId);
    });

  return (
    <ContextMenu anchor={anchor} label={l('标签操作', 'Tab actions')} onClose={onClose}>
      <MenuItem onSelect={() => change((held) => setPinned(held, tab.id, ({ pinned }) => !pinned))}>
        {tab.pinned ? l('取消固定标签', 'Unpin tab') : l('固定标签', 'Pin tab')}
      </MenuItem>
      <MenuSubmenu label={l('移动标签', 'Move tab')}>
        <MenuItem
          disabled={group.tabs[0]?.id === tab.id}
          onSelect={() => change((held) => moveResourceTab(held, tab.id, group.id, group.tabs[0]?.id))}
        >
          {l('移到最前', 'Move to first')}
        </MenuItem>
        {others.length > 0 && <MenuSeparator />}
        {others.map(({ id, number }) => (
          <MenuItem key={id} onSelect={() => change((held) => moveResourceTab(held, tab.id, id))}>
            {l(`移到分屏 ${number}`, `Move to pane ${number}`)}
          </MenuItem>
        ))}
      </MenuSubmenu>
      <MenuSubmenu label={l('移到新分屏', 'Move to new split')}>
        <MenuItem onSelect={() => moveToNewPane('left')}>{l('左侧', 'Left')}</MenuItem>
        <MenuItem onSelect={() => moveToNewPane('right')}>{l('右侧', 'Right')}</MenuItem>
        <MenuItem onSelect={() => moveToNewPane('top')}>{l('上方', 'Above')}</MenuItem>
        <MenuItem onSelect={() => moveToNewPane('bottom')}>{l('下方', 'Below')}</MenuItem>
      </MenuSubmenu>
      {resource.kind !== 'node' && (
        <>
          <MenuSeparator />
          {resource.kind === 'file' ? (
            <FileActionMenuItems resolveFile={() => ({ id: resource.ownerMatterId ?? matterId, ref: resource.ref })} />
          ) : (
            <FileActionMenuItems workspaceFile={{ workspaceId: resource.workspaceId, path: resource.path }} />
          )}
        </>
      )}
      <MenuSeparator />
      <MenuItem onSelect={() => onCloseTab(tab)}>{l('关闭标签', 'Close tab')}</MenuItem>
    </ContextMenu>
  );
}

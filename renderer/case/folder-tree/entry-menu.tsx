/*
 * Builds the context menu for one row of the tree, or for the project folder when there is no
 * entry. Opening goes straight to the app. Creating, renaming and trashing only hand a question to
 * `onAsk`, while choosing a move target calls `onMove` at once. Rename, move and trash are left
 * out for the project folder itself.
 */
import type { WorkspaceDirectoryEntry } from '../../../common/workspace-files.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { ContextMenu, MenuItem, MenuSeparator, MenuSubmenu, type MenuAnchor } from '../../ui/context-menu.tsx';
import { FileActionMenuItems } from '../../ui/file-actions.tsx';
import { useLabels } from '../../ui/i18n.tsx';
import type { EntryQuestion } from './entry-dialog.tsx';
import { moveTargets, parentOf } from './folder-paths.ts';
import type { Listings } from './use-folder-listings.ts';

export interface OpenEntryMenu {
  anchor: MenuAnchor;
  /** None for the project folder itself. */
  entry: WorkspaceDirectoryEntry | undefined;
}

interface EntryMenuProps extends OpenEntryMenu {
  workspaceId: string;
  listings: Listings;
  isBusy: boolean;
  onAsk: (question: EntryQuestion) => void;
  /**
   * Takes the target folder, not the new path: the tree adds the name, so 'a/x.txt' moved to 'b'
   * becomes 'b/x.txt'.
   */
  onMove: (path: string, folder: string) => Promise<void>;
  onClose: () => void;
}

export function EntryMenu({ anchor, entry, workspaceId, listings, isBusy, onAsk, onMove, onClose }: EntryMenuProps) {
  const { app } = useRequests();
  const { l } = useLabels();
  const path = entry?.path ?? '';
  // Where new entries are made: 'Letters' for the file 'Letters/a.txt', a directory itself when it
  // was clicked, and '' for the project folder.
  const folder = entry && entry.kind !== 'directory' ? parentOf(path) : path;
  // A symlink can be neither renamed, moved nor trashed, though new entries can still be made
  // beside it.
  const isFixed = isBusy || entry?.kind === 'symlink';
  // Drawn from the listings held so far, so a folder that has not been listed is not offered. An
  // empty result disables the submenu.
  const targets = entry ? moveTargets(listings, path) : [];

  return (
    <ContextMenu anchor={anchor} label={l('项目文件操作', 'Project file actions')} onClose={onClose}>
      <MenuItem onSelect={() => app.openWorkspaceFile(workspaceId, path)}>{l('打开', 'Open')}</MenuItem>
      <FileActionMenuItems workspaceFile={{ workspaceId, path }} />
      <MenuSeparator />
      <MenuItem disabled={isBusy} onSelect={() => onAsk({ operation: 'create-file', path: folder })}>
        {l('新建文件', 'New file')}
      </MenuItem>
      <MenuItem disabled={isBusy} onSelect={() => onAsk({ operation: 'create-directory', path: folder })}>
        {l('新建文件夹', 'New folder')}
      </MenuItem>
      {entry && (
        <>
          <MenuItem disabled={isFixed} onSelect={() => onAsk({ operation: 'rename', path })}>
            {l('重命名', 'Rename')}
          </MenuItem>
          <MenuSubmenu label={l('移动到', 'Move to')} disabled={isFixed || targets.length === 0}>
            {targets.map((target) => (
              <MenuItem key={target} title={target} onSelect={() => onMove(path, target)}>
                <span className="one-line">{target || l('项目根目录', 'Project root')}</span>
              </MenuItem>
            ))}
          </MenuSubmenu>
          <MenuSeparator />
          <MenuItem danger disabled={isFixed} onSelect={() => onAsk({ operation: 'trash', path })}>
            {l('移到废纸篓', 'Move to Trash')}
          </MenuItem>
        </>
      )}
    </ContextMenu>
  );
}

/*
 * Draws the row of controls above the open documents: a toggle for the case files, two split
 * buttons, a menu of arrangements and, where something lies behind, a way back to it. The buttons
 * and the arrangement items hand `change` a function from the held layout to the next one, so the
 * geometry stays in pure functions. Saving takes another path: it reads the layout through `now`,
 * stores a bare form of it under `defaultKey` and reports the outcome through `update`. Restoring
 * reads that same key and applies the result when its panes match the present ones.
 */
import { useState } from 'react';
import { writeStorage } from '../../ui/page-storage.ts';
import { Dropdown } from '../../ui/dropdown-menu.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { UnfoldSign } from '../../ui/icons.tsx';
import { openResource, putBeside, shownTab, sideBySide, splitByHand, type ResourceLayout } from './resource-layout.ts';
import { arrangeResourceGroups } from './split-tree.ts';
import { readResourceLayout } from './stored-layout.ts';
import type { Documents } from './use-documents.ts';

interface DocumentsBarProps {
  documents: Documents;
  /** The pane that another one is drawn in place of. */
  hiddenPane: string | undefined;
  /** Where the lawyer's own arrangement is stored. */
  defaultKey: string;
  /** What the documents stand in front of; none when they have a place of their own. */
  behind: 'graph' | 'files' | undefined;
  /** One row of tabs is drawn, and has room for it. */
  isBesideTabs: boolean;
}

export function DocumentsBar({ documents, hiddenPane, defaultKey, behind, isBesideTabs }: DocumentsBarProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const [menuOpen, setMenuOpen] = useState(false);
  const { change, now, update, collectionOpen } = documents;

  // Unlike `sideBySide`, this leaves the `beside` marks of the panes as they are; only the tree
  // and the direction change.
  const stack = (held: ResourceLayout): ResourceLayout => ({
    ...held,
    direction: 'vertical',
    tree: arrangeResourceGroups(held.groups, 'vertical'),
  });
  const saveDefault = () => {
    const held = now();
    // The default holds no documents: reading states and tabs are dropped, and each pane is cut
    // down to its id, losing `activeId`, `size` and `beside` too. The ids must stay, since
    // `restoreArrangement` compares them; tree, direction and dock are what it takes back.
    const bare: ResourceLayout = { ...held, reading: {}, groups: held.groups.map(({ id }) => ({ id, tabs: [] })) };
    const isSaved = writeStorage(defaultKey, JSON.stringify(bare));
    // A successful save also clears an error that was shown before.
    update({ error: isSaved ? '' : l('未能保存布局。', 'Layout could not be saved.') });
  };
  const item = (label: string, act: () => void) => (
    <button
      type="button"
      role="menuitem"
      className="menu-row"
      onClick={() => {
        // Closing comes first, so the menu goes away whatever the action does.
        setMenuOpen(false);
        act();
      }}
    >
      {label}
    </button>
  );
  // Worked out even when nothing lies behind; the button that uses it is then not drawn.
  const backLabel = behind === 'graph' ? l('返回办理图', 'Back to case graph') : t('Back to files');

  return (
    <div className={isBesideTabs ? 'documents-bar is-beside-tabs' : 'documents-bar'}>
      <button
        type="button"
        className="button is-quiet is-small"
        aria-expanded={collectionOpen}
        onClick={() => update({ collectionOpen: !collectionOpen, browsing: false })}
      >
        {t('Case files')}
        <UnfoldSign />
      </button>
      <span className="one-line" />
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={l('左右拆分', 'Split right')}
        onClick={() =>
          change((held) =>
            hiddenPane === undefined ? splitActive(held, 'right') : putBeside(held, hiddenPane, held.activeGroupId),
          )
        }
      >
        <span className="glyph">◫</span>
      </button>
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={l('上下拆分', 'Split down')}
        onClick={() => change((held) => splitActive(held, 'bottom'))}
      >
        <span className="glyph">⬒</span>
      </button>
      <Dropdown
        open={menuOpen}
        label={l('工作区布局', 'Workspace layout')}
        onClose={() => setMenuOpen(false)}
        button={{
          className: 'button is-quiet is-icon is-small',
          'aria-label': l('工作区布局', 'Workspace layout'),
          children: <span className="glyph">⋯</span>,
          onClick: () => setMenuOpen(!menuOpen),
        }}
      >
        {item(l('左右排列', 'Arrange side by side'), () => change(sideBySide))}
        {item(l('上下排列', 'Arrange top to bottom'), () => change(stack))}
        {item(l('预览停靠到另一侧', 'Dock previews on opposite side'), () =>
          change((held) => ({ ...held, dock: held.dock === 'after' ? 'before' : 'after' })),
        )}
        {item(l('保存律师默认布局', 'Save lawyer default layout'), saveDefault)}
        {item(l('恢复律师默认布局', 'Restore lawyer default layout'), () =>
          change((held) => restoreArrangement(held, readResourceLayout(defaultKey))),
        )}
      </Dropdown>
      {behind && (
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={backLabel}
          onClick={documents.browse}
        >
          <span className="glyph">×</span>
        </button>
      )}
    </div>
  );
}

/** What the pane shows is opened in the new one too. */
function splitActive(layout: ResourceLayout, edge: 'right' | 'bottom'): ResourceLayout {
  // The first pane stands in when the active id matches none; this relies on `groups` never being
  // empty.
  const active = layout.groups.find(({ id }) => id === layout.activeGroupId) ?? layout.groups[0]!;
  // `splitByHand` marks the new pane as beside the old one for 'right', but not for 'bottom'.
  const split = splitByHand(layout, active.id, edge);
  const shown = shownTab(active);
  // After the split the active pane is the new, empty one, so the document goes there. Pinning it
  // keeps the next opened document from taking its place. With no shown tab the new pane stays
  // empty.
  return shown ? openResource(split, shown.resource, { groupId: split.activeGroupId, pin: true }) : split;
}

/** The stored arrangement where it fits these panes, else all side by side. */
function restoreArrangement(layout: ResourceLayout, stored: ResourceLayout): ResourceLayout {
  const ids = new Set(layout.groups.map(({ id }) => id));
  // The tree names panes by id, so a stored tree can be used only if both layouts have the same
  // ids. Panes made by splitting get random ids: a default of `primary` and `secondary` doesn't
  // fit once a third pane exists, since 2 is not 3.
  const fits = stored.groups.length === ids.size && stored.groups.every(({ id }) => ids.has(id));
  // Only the arrangement is taken over; tabs, reading states and the active pane remain those of
  // the present layout.
  if (fits) return { ...layout, tree: stored.tree, direction: stored.direction, dock: stored.dock };
  return { ...layout, direction: 'horizontal', tree: arrangeResourceGroups(layout.groups, 'horizontal') };
}

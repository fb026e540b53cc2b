/*
 * Draws the project's files as a tree and ties its parts together. The open folders decide what is
 * listed, and `treeLines` flattens both into the lines that are drawn. Events are handled on the
 * container, where `lineAt` turns a target back into its line. Changes from the menu, the dialog
 * and dragging all meet in `run`, which marks and shows the result once the change has succeeded.
 * Moves reported from outside come in through `followMove`, which rewrites the held paths before
 * listing again.
 */
import { useEffect, useLayoutEffect, useMemo, useState, type KeyboardEvent, type MouseEvent, type Ref } from 'react';
import type { ProjectEntryMutation } from '../../../common/case.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { RefreshIcon } from '../../ui/icons.tsx';
import { useChange } from '../../ui/use-change.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import { onSecondClick } from '../on-second-click.ts';
import { EntryDialog, type EntryQuestion } from './entry-dialog.tsx';
import { EntryMenu, type OpenEntryMenu } from './entry-menu.tsx';
import { afterMove, ancestorsOf, inFolder, nameOf, parentOf, treeLines } from './folder-paths.ts';
import { levelStyle, TreeRow } from './tree-row.tsx';
import { useEntryChanges } from './use-entry-changes.ts';
import { useEntryDrag } from './use-entry-drag.ts';
import { useExpandedFolders } from './use-expanded-folders.ts';
import { useFolderListings } from './use-folder-listings.ts';
import { useTreeFocus } from './use-tree-focus.ts';

export interface FolderTreeProps {
  ref?: Ref<HTMLElement>;
  workspaceId: string;
  /** The pane around the tree is shown. */
  active?: boolean;
  /**
   * Hides the tree but keeps it mounted, so its open folders and its mark survive.
   */
  collapsed?: boolean;
  /** A file to show and mark: its folders are opened. */
  selectedPath?: string | undefined;
  /** Another value means that the folder may have changed. */
  refreshKey?: unknown;
  /**
   * Without it there is no collapse button.
   */
  onToggleCollapsed?: () => void;
  /**
   * A double click calls this twice, first with the path alone and then with `pin`.
   */
  onOpenFile: (path: string, options?: { pin: boolean }) => void;
}

/** The folder of a project. Its state is that of one project: made anew for each. */
export function FolderTree(props: FolderTreeProps) {
  const { workspaceId, active = true, collapsed = false, refreshKey, onToggleCollapsed, onOpenFile } = props;
  const { legal } = useRequests();
  const { t } = useI18n();
  const { l } = useLabels();
  const isShown = active && !collapsed;
  // Entry paths use "/", so 'a\b\c.txt' has to become 'a/b/c.txt' before it can match a row.
  const revealed = props.selectedPath?.replaceAll('\\', '/');

  const { expanded, setExpanded, expand, collapse } = useExpandedFolders(workspaceId);
  const { listings, refresh, retry, restart } = useFolderListings({ workspaceId, expanded, isShown, refreshKey });
  const { change, isBusy, error, setError } = useEntryChanges(workspaceId, refresh);
  const [opened, setOpened] = useState('');
  const [menu, setMenu] = useState<OpenEntryMenu>();
  const [question, setQuestion] = useState<EntryQuestion>();

  const lines = useMemo(() => treeLines(listings, expanded), [listings, expanded]);
  // A map keeps the order of insertion, so `paths` below runs in the order of the rows. The arrow
  // keys rely on that to find neighbours.
  const entries = useMemo(
    () => new Map(lines.flatMap((line) => (line.kind === 'entry' ? [[line.entry.path, line] as const] : []))),
    [lines],
  );
  const paths = useMemo(() => [...entries.keys()], [entries]);
  // A path given from outside wins over the one last opened here, so `setOpened` moves the mark
  // only while there is none.
  const selected = revealed ?? opened;
  const focus = useTreeFocus(paths, selected);

  // Climbs from an icon or label to its row. Gives undefined for empty space and for message
  // lines, which carry no `data-path`; the menu and dragging take that as the project folder.
  const lineAt = (target: EventTarget) => {
    const row = target instanceof Element ? target.closest<HTMLElement>('[data-path]') : null;
    return row ? entries.get(row.dataset['path'] ?? '') : undefined;
  };

  // A failed change throws at the first step, so nothing is marked and the question stays open
  // with the typed name. Callers have to handle the rejection.
  const run = async (mutation: ProjectEntryMutation) => {
    await change(mutation);
    if (mutation.operation !== 'trash') {
      // A move has its new place in `toPath`, a new entry only a `path`. For 'Letters/Lease.docx'
      // the folder 'Letters' is opened; at the root the parent is '', which `expand` skips.
      const target = mutation.toPath ?? mutation.path;
      setOpened(target);
      expand([parentOf(target)]);
      focus.show(target);
    }
    setQuestion(undefined);
  };
  const showFailure = (failure: unknown) => setError(failureMessage(failure));
  const move = (path: string, folder: string) =>
    run({ operation: 'move', path, toPath: inFolder(folder, nameOf(path)) });
  const ask = (next: EntryQuestion) => {
    // The dialog and the tree share one error, so an old message would otherwise appear in the new
    // dialog.
    setError('');
    setQuestion(next);
  };

  const drag = useEntryDrag({
    workspaceId,
    entryAt: (target) => lineAt(target)?.entry,
    // A folder dropped on its own row is left alone; moving 'a' into 'a' would ask for 'a/a'.
    onDrop: (path, folder) => {
      if (path !== folder) move(path, folder).catch(showFailure);
    },
    onUnreadable: () => setError(l('无法读取拖入的文件。', 'The dragged file could not be read.')),
  });

  // The menu is closed in any case, but a dialog stays while a change runs, so that `run` can
  // close it on success or a failure can be shown in it.
  useChange(isShown, () => {
    setMenu(undefined);
    if (!isBusy) setQuestion(undefined);
  });

  // For 'a/b/c.txt' this opens 'a' and 'a/b', without which the row would not exist.
  useEffect(() => {
    // A file elsewhere on the machine has no place here.
    if (revealed && !/^(\/|[A-Za-z]:)/.test(revealed)) expand(ancestorsOf(revealed));
  }, [expand, revealed]);

  // Taken out so that the effect below depends on this function and not on the whole `focus`
  // object.
  const { show } = focus;
  // New listings are not among the dependencies, so a refresh does not scroll back to a file the
  // user has moved away from.
  useLayoutEffect(() => {
    if (isShown && revealed !== undefined) show(revealed);
  }, [isShown, revealed, show]);

  // With a move from 'a' to 'b', 'a/c' becomes 'b/c' and 'ab' stays as it is. The set removes a
  // double when the new path was already open.
  const followMove = useStableCallback((from: string, to: string) => {
    const moved = [...new Set(expanded.map((path) => afterMove(path, from, to)))];
    setExpanded(moved);
    setOpened((path) => afterMove(path, from, to));
    focus.noteMove(from, to);
    // Gets the new list directly, because `expanded` still holds the old paths until the next
    // render.
    restart(moved);
  });
  useEffect(
    () =>
      legal.onProjectEntryMoved((event) => {
        // The event is sent for other projects too, whose paths could look the same as those here.
        if (event.workspaceId === workspaceId) followMove(event.fromPath, event.toPath);
      }),
    [followMove, legal, workspaceId],
  );

  // Folders toggle, while symlinks are opened like files. A click made by keyboard has a `detail`
  // of 0, so it opens the file without waiting for a second click.
  const handleClick = (event: MouseEvent) => {
    const line = lineAt(event.target);
    if (!line) return;
    const { path, kind } = line.entry;
    if (kind !== 'directory') {
      // The second half of a double click, which has been taken care of.
      if (event.detail > 1) return;
      setOpened(path);
      onOpenFile(path);
      // A tree that floats over the documents is gone by then.
      if (event.detail === 1) onSecondClick(() => onOpenFile(path, { pin: true }));
    } else if (line.expanded) collapse(path);
    else expand([path]);
  };

  const handleKey = (event: KeyboardEvent) => {
    const line = lineAt(event.target);
    if (!line) return;
    const { path, kind } = line.entry;
    // At the first or last row the neighbour is undefined; the key is still taken, so the list
    // does not scroll by itself.
    const index = paths.indexOf(path);
    const isFixed = isBusy || kind === 'symlink';
    const goTo = (next: string | undefined) => () => focus.focus(next);
    // False marks a key that does not apply to this row. The right arrow enters an open folder
    // only if the next row starts with its path and "/": after an empty 'a', the row 'ab' is not
    // its child.
    const actions: Readonly<Record<string, (() => void) | false>> = {
      F2: !isFixed && (() => ask({ operation: 'rename', path })),
      Delete: !isFixed && (() => ask({ operation: 'trash', path })),
      ArrowRight:
        kind === 'directory' &&
        (line.expanded
          ? goTo(paths[index + 1]?.startsWith(`${path}/`) ? paths[index + 1] : undefined)
          : () => expand([path])),
      ArrowLeft: line.expanded ? () => collapse(path) : goTo(parentOf(path)),
      ArrowDown: goTo(paths[index + 1]),
      ArrowUp: goTo(paths[index - 1]),
      Home: goTo(paths[0]),
      End: goTo(paths.at(-1)),
    };
    // Other keys, and those set to false, leave here before `preventDefault` and keep their usual
    // effect.
    const action = actions[event.key];
    if (!action) return;
    event.preventDefault();
    action();
  };

  return (
    <nav
      ref={props.ref}
      className={drag.dropFolder === '' ? 'tree is-drop-target' : 'tree'}
      hidden={collapsed}
      aria-label={l('项目目录树', 'Project folder tree')}
      onContextMenu={(event) => {
        event.preventDefault();
        // A click beside the rows gives no entry, which opens the menu of the project folder.
        setMenu({ anchor: { x: event.clientX, y: event.clientY }, entry: lineAt(event.target)?.entry });
      }}
      {...drag.handlers}
    >
      <div className="tree-header">
        <span>{l('项目文件', 'Project files')}</span>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('新建文件', 'New file')}
          disabled={isBusy}
          onClick={() => ask({ operation: 'create-file', path: '' })}
        >
          <span className="glyph">＋</span>
        </button>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={l('刷新项目文件', 'Refresh project files')}
          onClick={() => refresh()}
        >
          <RefreshIcon />
        </button>
        {onToggleCollapsed && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={l('收起项目文件', 'Collapse project files')}
            onClick={onToggleCollapsed}
          >
            <span className="glyph">‹</span>
          </button>
        )}
      </div>
      {error && !question && (
        <p className="tree-message error-text" role="alert">
          {t(error)}
        </p>
      )}
      <div
        ref={focus.list}
        className="tree-list"
        role="tree"
        aria-label={l('项目文件夹', 'Project folders')}
        onClick={handleClick}
        onKeyDown={handleKey}
        {...focus.handlers}
      >
        {lines.map((line) =>
          line.kind === 'entry' ? (
            <TreeRow
              key={line.entry.path}
              entry={line.entry}
              level={line.level}
              expanded={line.expanded}
              selected={line.entry.path === selected}
              isTabStop={line.entry.path === focus.tabStop}
              isDropTarget={line.entry.path === drag.dropFolder}
              canDrag={!isBusy}
            />
          ) : (
            <div
              key={`${line.kind}:${line.folder}`}
              className="tree-message"
              role="treeitem"
              aria-level={line.level}
              style={levelStyle(line.level)}
            >
              {line.kind === 'loading' && l('读取中…', 'Loading…')}
              {line.kind === 'empty' && l('空文件夹', 'Empty folder')}
              {line.kind === 'error' && (
                <>
                  <span role="alert">{t(line.message)}</span>
                  <button type="button" className="button is-quiet is-small" onClick={() => retry(line.folder)}>
                    {l('重试', 'Retry')}
                  </button>
                </>
              )}
            </div>
          ),
        )}
      </div>
      {menu && (
        <EntryMenu
          {...menu}
          workspaceId={workspaceId}
          listings={listings}
          isBusy={isBusy}
          onAsk={ask}
          onMove={move}
          onClose={() => setMenu(undefined)}
        />
      )}
      {question && (
        <EntryDialog
          key={`${question.operation}:${question.path}`}
          {...question}
          isBusy={isBusy}
          error={error}
          onSubmit={(mutation) => {
            // The dialog does not wait for the promise; a failure reaches it through `error`.
            run(mutation).catch(showFailure);
          }}
          onError={setError}
          onClose={() => setQuestion(undefined)}
        />
      )}
    </nav>
  );
}

/*
 * Draws a project in the sidebar and estimates its height for the time before it is drawn.
 * WorkspaceGroupContent passes its props whole to ProjectHeader, and that passes them on to
 * ProjectMenu. Which menu or rename form is open is held in wsMenu and compared with the project's
 * id; only isNear is state of this code. Until isNear is true, a placeholder as tall as rowsHeight
 * says takes the place of the rows.
 */
import { useDroppable } from '@dnd-kit/core';
import { useState, type CSSProperties, type HTMLAttributes } from 'react';
import type { WorktreeRecord } from '../../common/state.ts';
import { useRequests } from '../ui/app-state.tsx';
import { Dropdown } from '../ui/dropdown-menu.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronDownIcon, FolderIcon, MoreIcon, PlusIcon } from '../ui/icons.tsx';
import { DraggableThreadRow } from './draggable-thread-rows.tsx';
import { RenameForm } from './rename-form.tsx';
import { useRowActions, type ThreadActions } from './thread-actions.ts';
import { isSelected, sessionThreadKey, type Selection, type ThreadEntry, type ThreadGroup } from './thread-groups.ts';
import { ThreadSessionRow } from './thread-session-row.tsx';
import { ThreadsToCome } from './threads-to-come.tsx';
import { threadMenuFor, type ThreadMenuController } from './use-thread-menu.ts';
import type { ProjectMenuState } from './use-workspace-menu.ts';

/** What a drag in the sidebar means for one project. */
interface ConversationDrag {
  /**
   * Decides together with draggedFromWorkspaceId whether this project's header accepts a drop.
   */
  conversationDragActive: boolean;
  /** A conversation of a separate copy can also be moved into its own project. */
  draggedFromWorkspaceId: string | undefined;
  /**
   * The project whose header is marked as the target, provided that it can receive the
   * conversation at all.
   */
  dropTargetWorkspaceId: string | undefined;
  /** The thread whose move is under way. */
  movingSessionKey: string | undefined;
}

/** The selection is given to the project that it lies in, and to no other. */
export interface WorkspaceGroupProps extends ThreadActions, Selection, ConversationDrag {
  group: ThreadGroup;
  /** The project is itself a worktree, whose own project is not open. */
  linkedWorktree: WorktreeRecord | undefined;
  wsMenu: ProjectMenuState;
  collapsed: boolean;
  archiveOpen: boolean;
  /** Drawn with its threads from the beginning; others draw them when the list is scrolled near. */
  isInView: boolean;
  threadMenu: ThreadMenuController;
  /** Given while the whole project may be dragged by its name. */
  dragHandleProps?: HTMLAttributes<HTMLElement> | undefined;
  /** Without the focus on the assistant its visibility is left to the layout. */
  onNewThread: (workspaceId: string | undefined, focusAssistant?: boolean) => void;
  /**
   * Takes text that is already translated. ProjectMenu uses it for a folder that would not open
   * and for a path that was copied.
   */
  onNotice: (text: string) => void;
}

/**
 * Both heights are CSS pixels and serve estimates only. They should follow the styles of the rows,
 * or the list shifts when real rows replace the placeholder.
 */
const PROJECT_ROW = 32;
const THREAD_ROW = 48;

/** About how tall a project is that nobody has seen yet, so that the scroll bar tells the truth. */
export function projectHeight({ group, collapsed }: Pick<WorkspaceGroupProps, 'group' | 'collapsed'>): number {
  // An open project with 3 threads and 2 archived ones gives 32 + (3 + 1) * 48 = 224; collapsed it
  // gives 32.
  return PROJECT_ROW + (collapsed ? 0 : rowsHeight(group));
}

/**
 * The archive counts as one row, its toggle, however many threads it holds and whether or not it
 * is open. Pinned threads are left out because they aren't drawn in the project. Without threads
 * and archive the result is 0.
 */
function rowsHeight({ threads, archivedThreads }: ThreadGroup): number {
  return (threads.length + (archivedThreads.length > 0 ? 1 : 0)) * THREAD_ROW;
}

/**
 * With `auto` the browser prefers the size it remembers from an earlier drawing and takes the
 * estimate only when it has none. The property has an effect only on an element whose size is
 * contained, as under `content-visibility: auto`.
 */
export const heightUntilSeen = (props: Pick<WorkspaceGroupProps, 'group' | 'collapsed'>): CSSProperties => ({
  containIntrinsicHeight: `auto ${projectHeight(props)}px`,
});

/** One project of the sidebar: its name and menu, its threads, its archive. Pinned threads stand elsewhere. */
export function WorkspaceGroupContent(props: WorkspaceGroupProps) {
  const { group, wsMenu, threadMenu, collapsed, archiveOpen } = props;
  const { rootWorkspace: project, threads, archivedThreads } = group;
  const { t } = useI18n();
  // isInView counts only at the first render. From then on the value can only turn true, so rows
  // that were drawn once aren't taken away when the list scrolls on.
  const [isNear, setIsNear] = useState(props.isInView);
  // The selected project doesn't wait for scrolling, since the active row has to exist. The
  // `!isNear` test keeps this update during render from repeating without end.
  if (props.selectedWorkspace && !isNear) setIsNear(true);

  const { select, archive, restore, togglePinned } = useRowActions(props);
  // Shared by live and archived rows, which differ in onAction: `archive` for the first, `restore`
  // for the second. The key isn't in here because React wants it written on the element, not
  // spread into it.
  const rowProps = (thread: ThreadEntry) => ({
    thread,
    active: isSelected(thread, props),
    threadMenu: threadMenuFor(threadMenu, thread),
    onSelect: select,
    onTogglePinned: togglePinned,
  });

  // The rename form shows even in a collapsed project. Below it there are three cases: collapsed
  // draws nothing, open but not near draws the placeholder, whose onNear brings the rows, and open
  // and near draws the rows and, if anything is archived, the toggle. The toggle sends the state
  // it wants, `!archiveOpen`, along with the project's id.
  return (
    <>
      <ProjectHeader {...props} />
      {wsMenu.workspaceRenameId === project.id && (
        <RenameForm
          label={t('Rename {workspace}', { workspace: project.name })}
          draft={wsMenu.workspaceRenameDraft}
          onDraft={wsMenu.setWorkspaceRenameDraft}
          onSubmit={() => wsMenu.submitRename(project)}
          onCancel={wsMenu.cancelRename}
          formRef={wsMenu.workspaceRenamePanelRef}
          inputRef={wsMenu.workspaceRenameInputRef}
        />
      )}
      {!collapsed && !isNear && <ThreadsToCome height={rowsHeight(group)} onNear={() => setIsNear(true)} />}
      {!collapsed &&
        isNear &&
        threads.map((thread) => (
          <DraggableThreadRow
            key={sessionThreadKey(thread)}
            {...rowProps(thread)}
            moving={props.movingSessionKey === sessionThreadKey(thread)}
            onAction={archive}
          />
        ))}
      {!collapsed && isNear && archivedThreads.length > 0 && (
        <>
          <button
            type="button"
            className="archive-toggle"
            aria-expanded={archiveOpen}
            onClick={() => wsMenu.toggleArchived(project.id, !archiveOpen)}
          >
            <ChevronDownIcon className="chevron" />
            <span className="one-line">{t('Archived')}</span>
            <span className="row-end">{archivedThreads.length}</span>
          </button>
          {archiveOpen &&
            archivedThreads.map((thread) => (
              <ThreadSessionRow key={sessionThreadKey(thread)} {...rowProps(thread)} archived onAction={restore} />
            ))}
        </>
      )}
    </>
  );
}

/**
 * The whole row is the drop target and answers the right click, but the drag handlers sit on the
 * name button alone, so the chevron and the other buttons don't start a drag of the project. They
 * are spread before onClick, so a handler among them can't replace the click.
 */
function ProjectHeader(props: WorkspaceGroupProps) {
  const { group, wsMenu, collapsed, dragHandleProps, onNewThread } = props;
  const { rootWorkspace: project } = group;
  const { t } = useI18n();
  // wsMenu holds a single id, so at most one project has its menu open. The shared wrap ref is
  // given only to that one; otherwise the projects would overwrite each other's element in it.
  const menuOpen = wsMenu.workspaceMenuId === project.id;
  // Pinned threads count although their rows stand elsewhere, and archived ones don't: 2 pinned, 3
  // others and 4 archived give 5.
  const count = group.pinnedThreads.length + group.threads.length;
  // Leaves out the project named as the origin of the drag. When draggedFromWorkspaceId is
  // undefined, every project can receive.
  const canReceive = props.conversationDragActive && props.draggedFromWorkspaceId !== project.id;
  // A hook can't be called conditionally, so the row is registered at all times and `disabled`
  // takes it out of play. The handler of the drop has to know the same id prefix.
  const { setNodeRef } = useDroppable({ id: `project-drop:${project.id}`, disabled: !canReceive });
  return (
    <div
      ref={setNodeRef}
      className={[
        'project-row',
        props.selectedWorkspace && 'is-active',
        canReceive && 'is-ready',
        canReceive && props.dropTargetWorkspaceId === project.id && 'is-target',
      ]
        .filter(Boolean)
        .join(' ')}
      data-workspace-id={project.id}
      onContextMenu={(event) => {
        // Suppresses the browser's own context menu, in whose place the project menu opens.
        event.preventDefault();
        event.stopPropagation();
        wsMenu.showWorkspaceMenu(project.id);
      }}
    >
      <button
        type="button"
        aria-expanded={!collapsed}
        aria-label={t(collapsed ? 'Expand {workspace}' : 'Collapse {workspace}', { workspace: project.name })}
        onClick={() => wsMenu.toggleWorkspaceCollapsed(project.id)}
      >
        <ChevronDownIcon className="chevron" />
      </button>
      <button type="button" title={project.path} {...dragHandleProps} onClick={() => onNewThread(project.id, false)}>
        <FolderIcon />
        <span className="one-line">{project.name}</span>
        <span className="row-end" aria-label={t('{count} conversations', { count })} role="img">
          {count}
        </span>
      </button>
      <button
        type="button"
        className="button is-quiet is-icon is-small"
        aria-label={t('Start a conversation in {workspace}', { workspace: project.name })}
        onClick={(event) => {
          event.preventDefault();
          event.stopPropagation();
          // focusAssistant is left out here and in the menu entry, so the receiver's default
          // applies; the name button passes false.
          onNewThread(project.id);
        }}
      >
        <PlusIcon />
      </button>
      <Dropdown
        open={menuOpen}
        label={t('Project actions for {workspace}', { workspace: project.name })}
        ref={menuOpen ? wsMenu.workspaceMenuWrapRef : undefined}
        onClose={wsMenu.closeWorkspaceMenu}
        button={{
          className: 'button is-quiet is-icon is-small',
          'aria-label': t('Project actions for {workspace}', { workspace: project.name }),
          children: <MoreIcon />,
          onClick: (event) => {
            event.preventDefault();
            event.stopPropagation();
            wsMenu.openWorkspaceMenu(project.id);
          },
        }}
      >
        <ProjectMenu {...props} />
      </Dropdown>
    </div>
  );
}

/**
 * Which entries appear depends on the kind of project, and each click goes through
 * runWorkspaceMenuAction with its event and its action, so no entry has to deal with the menu
 * itself.
 */
function ProjectMenu({ group, wsMenu, linkedWorktree, onNewThread, onNotice }: WorkspaceGroupProps) {
  const { rootWorkspace: project } = group;
  const { t } = useI18n();
  const { app } = useRequests();

  // Success is silent, since the folder's window shows it; only a failure gives a notice.
  const openFolder = () => {
    app.openWorkspaceInFinder(project.id).catch(() => onNotice(t('Could not open project in Finder')));
  };
  // The other way round from openFolder: success gives the notice, and a failure goes to the
  // console.
  const copyPath = () => {
    navigator.clipboard.writeText(project.path).then(
      () => onNotice(t('Project path copied')),
      (error: unknown) => console.error('corvelane: the path could not be copied', error),
    );
  };
  // Takes the untranslated text, because `t` is applied inside; a text translated beforehand would
  // be looked up a second time. `danger` changes only the look.
  const entry = (text: string, action: () => void, danger = false) => (
    <button
      type="button"
      role="menuitem"
      className={danger ? 'menu-row is-danger' : 'menu-row'}
      onClick={(event) => wsMenu.runWorkspaceMenuAction(event, action)}
    >
      {t(text)}
    </button>
  );

  // A project with a linkedWorktree offers the removal of the copy; others offer to create one,
  // but only with Git. Without Git the expression is false, which React draws as nothing.
  return (
    <>
      {entry('New conversation in this project', () => onNewThread(project.id))}
      {entry('Open folder', openFolder)}
      {entry('Copy project path', copyPath)}
      <hr className="menu-separator" />
      {linkedWorktree
        ? entry('Remove this copy', () => wsMenu.removeWorktree(project, linkedWorktree), true)
        : project.hasGit && entry('Create a separate copy', () => wsMenu.createWorktree(project))}
      {entry('Edit name', () => wsMenu.startRename(project))}
      {entry('Remove', () => wsMenu.removeWorkspace(project), true)}
    </>
  );
}

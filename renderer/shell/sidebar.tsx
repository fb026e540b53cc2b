import { DndContext, DragOverlay, PointerSensor, useSensor, useSensors, type DndContextProps } from '@dnd-kit/core';
import { SortableContext, verticalListSortingStrategy } from '@dnd-kit/sortable';
import { memo, useEffect, useState, type ReactNode } from 'react';
import type { CorvelaneApp, MoveConversationInput } from '../../common/desktop-requests.ts';
import type { DesktopAppState, SessionRecord, WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import {
  CaseIcon,
  ChevronDownIcon,
  ConnectionIcon,
  CorvelaneLogoMark,
  ExtensionIcon,
  PinIcon,
  PlusIcon,
  RecentIcon,
  SettingsIcon,
  SkillIcon,
} from '../ui/icons.tsx';
import { getDesktopShortcutLabel, sessionThreadKey } from '../ui/page-constants.ts';
import { RelativeTime } from '../ui/relative-time.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, type SetSnapshot, type UpdateSnapshot } from './app-state.ts';
import { SortablePinnedThreadRow } from './draggable-thread-rows.tsx';
import { headerCollision } from './header-collision.ts';
import { SortableWorkspaceGroup } from './sortable-workspace-group.tsx';
import { comparePinnedThreads, newestFirst, type ThreadEntry, type ThreadGroup } from './thread-groups.ts';
import { ThreadSessionRow } from './thread-session-row.tsx';
import { useSidebarDrag } from './use-sidebar-drag.ts';
import { refOf, threadMenuFor, useThreadMenu, type ThreadMenuController } from './use-thread-menu.ts';
import type { WorkspaceMenuState } from './use-workspace-menu.ts';
import { WorkspaceGroupContent, type ThreadActions, type WorkspaceGroupProps } from './workspace-group.tsx';

export interface SidebarProps extends ThreadActions {
  selectedWorkspace: WorkspaceRecord | undefined;
  /** Undefined while a new thread is being written. */
  selectedSession: SessionRecord | undefined;
  visibleWorkspaces: readonly WorkspaceRecord[];
  threadGroups: readonly ThreadGroup[];
  pinnedSessionOrder: readonly string[];
  linkedWorktreeByWorkspaceId: ReadonlyMap<string, WorktreeRecord>;
  wsMenu: WorkspaceMenuState;
  api: CorvelaneApp;
  setSnapshot: SetSnapshot;
  updateSnapshot: UpdateSnapshot;
  onOpenSkills: (workspaceId?: string) => void;
  onOpenExtensions: (workspaceId?: string) => void;
  onOpenSettings: (workspaceId?: string) => void;
  onOpenConnections: () => void;
  onMoveConversation: (input: MoveConversationInput) => Promise<DesktopAppState>;
}

const RECENT_THREADS = 8;
const NOTICE_TIME = 2200;

/** Everything between the logo and the settings button: the ways to a thread. */
export const Sidebar = memo(function Sidebar(props: SidebarProps) {
  const { selectedWorkspace, threadGroups, wsMenu, api, setSnapshot, updateSnapshot } = props;
  const { t } = useI18n();
  const [notice, setNotice] = useState('');
  const projectId = selectedWorkspace?.rootWorkspaceId || selectedWorkspace?.id;
  const threadMenu = useThreadMenu(api, setSnapshot, updateSnapshot, (code) =>
    setNotice(t(code === 'conversation-id-copied' ? 'Conversation ID copied' : 'Could not open project in Finder')),
  );
  const pinnedThreads = threadGroups
    .flatMap((group) => group.pinnedThreads)
    .toSorted((left, right) => comparePinnedThreads(left, right, props.pinnedSessionOrder));
  const drag = useSidebarDrag({ ...props, pinnedThreads, t });

  useRenameShortcut(props, threadMenu.startRename);

  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(''), NOTICE_TIME);
    return () => clearTimeout(timer);
  }, [notice]);

  const addProject = () => {
    updateSnapshot(api, setSnapshot, () => api.pickWorkspace()).catch(reportRequest);
  };

  return (
    <>
      <div className="sidebar-identity" role="img" aria-label="Corvelane">
        <CorvelaneLogoMark />
        Corvelane
      </div>
      <div className="sidebar-start">
        <button type="button" className="button" onClick={() => props.onNewThread(projectId)}>
          <PlusIcon />
          {t('New thread')}
        </button>
        <div className="sidebar-tools">
          <button type="button" className="button is-quiet" onClick={() => props.onOpenSkills(projectId)}>
            <SkillIcon />
            {t('Skills')}
          </button>
          <button type="button" className="button is-quiet" onClick={props.onOpenConnections}>
            <ConnectionIcon />
            {t('Connections')}
          </button>
          <button type="button" className="button is-quiet" onClick={() => props.onOpenExtensions(projectId)}>
            <ExtensionIcon />
            {t('Extensions')}
          </button>
        </div>
      </div>

      <div className="sidebar-lists">
        <SidebarSection
          id="sidebar-recent-content"
          label={t('Recent')}
          icon={<RecentIcon />}
          collapsed={wsMenu.recentCollapsed}
          onToggle={wsMenu.toggleRecentCollapsed}
        >
          <RecentThreads {...props} />
        </SidebarSection>

        <SidebarSection
          id="sidebar-cases-content"
          label={t('Projects')}
          icon={<CaseIcon />}
          collapsed={wsMenu.casesCollapsed}
          onToggle={wsMenu.toggleCasesCollapsed}
          action={
            <button
              type="button"
              className="button is-quiet is-icon is-small"
              aria-label={t('Add project')}
              title={t('Add project')}
              onClick={addProject}
            >
              <PlusIcon />
            </button>
          }
        >
          {props.visibleWorkspaces.length === 0 ? (
            <div className="empty">
              <h3>{t('No projects yet')}</h3>
              <p>{t('Open a folder to create your first project and keep its conversations together.')}</p>
              <button type="button" className="button is-primary" onClick={addProject}>
                {t('Open a project folder')}
              </button>
            </div>
          ) : (
            <ProjectList {...props} {...{ pinnedThreads, threadMenu, drag }} onNotice={setNotice} />
          )}
        </SidebarSection>
      </div>

      <footer className="sidebar-footer">
        {notice && (
          <p className="sidebar-notice" role="status">
            {notice}
          </p>
        )}
        <button type="button" className="row" onClick={() => props.onOpenSettings(projectId)}>
          <SettingsIcon />
          <span className="one-line">{t('Settings')}</span>
          <span className="row-end" aria-hidden="true">
            {getDesktopShortcutLabel(api.platform, ',')}
          </span>
        </button>
        <p className="visually-hidden" role="status" aria-live="polite">
          {drag.announcement}
        </p>
      </footer>
    </>
  );
});

function SidebarSection(props: {
  id: string;
  label: string;
  icon: ReactNode;
  collapsed: boolean;
  onToggle: () => void;
  action?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section aria-label={props.label}>
      <div className="sidebar-heading">
        <button type="button" aria-expanded={!props.collapsed} aria-controls={props.id} onClick={props.onToggle}>
          {props.icon}
          {props.label}
          <ChevronDownIcon className="chevron" />
        </button>
        {props.action}
      </div>
      <div id={props.id} hidden={props.collapsed}>
        {props.children}
      </div>
    </section>
  );
}

function RecentThreads({ threadGroups, selectedWorkspace, selectedSession, onSelectSession }: SidebarProps) {
  const { t } = useI18n();
  const recent = threadGroups
    .flatMap((group) => [...group.pinnedThreads, ...group.threads])
    .toSorted(
      (left, right) => newestFirst(left, right) || sessionThreadKey(left).localeCompare(sessionThreadKey(right)),
    )
    .slice(0, RECENT_THREADS);
  const select = useStableCallback((thread: ThreadEntry) => onSelectSession(refOf(thread)));

  if (recent.length === 0) return <p className="hint sidebar-hint">{t('No recent conversations')}</p>;
  return recent.map((thread) => (
    <RecentThread
      key={sessionThreadKey(thread)}
      thread={thread}
      active={thread.workspaceId === selectedWorkspace?.id && thread.session.id === selectedSession?.id}
      onSelect={select}
    />
  ));
}

const RecentThread = memo(function RecentThread({
  thread,
  active,
  onSelect,
}: {
  thread: ThreadEntry;
  active: boolean;
  onSelect: (thread: ThreadEntry) => void;
}) {
  const { t } = useI18n();
  const { session, contextLabel } = thread;
  return (
    // Marked for assistive technology alone: to the eye the place of a thread is its row in the project.
    <div className="thread-row is-recent" onClick={() => onSelect(thread)}>
      <button
        type="button"
        aria-label={t('Open {conversation} in {project}', { conversation: session.title, project: contextLabel })}
        aria-current={active ? 'page' : undefined}
      >
        <span className="thread-title">
          <span className="one-line" title={session.title}>
            {session.title}
          </span>
        </span>
      </button>
      <span className="thread-note one-line" title={contextLabel}>
        {contextLabel}
      </span>
      <span className="thread-end">
        <RelativeTime time={session.updatedAt} />
      </span>
    </div>
  );
});

type ProjectListProps = SidebarProps & {
  pinnedThreads: readonly ThreadEntry[];
  threadMenu: ThreadMenuController;
  drag: ReturnType<typeof useSidebarDrag>;
  onNotice: (text: string) => void;
};

/** The sidebar speaks for itself in its own live region. */
const silent: NonNullable<DndContextProps['accessibility']> = {
  restoreFocus: false,
  screenReaderInstructions: { draggable: '' },
  announcements: {
    onDragStart: () => undefined,
    onDragOver: () => undefined,
    onDragEnd: () => undefined,
    onDragCancel: () => undefined,
  },
};

/** Kept outside: with new options the toolkit gives every row new listeners, and every row is drawn again. */
const pressesStayClicks = { activationConstraint: { distance: 5 } };

function ProjectList(props: ProjectListProps) {
  const { pinnedThreads, threadMenu, drag } = props;
  const { t } = useI18n();
  const sensors = useSensors(useSensor(PointerSensor, pressesStayClicks));

  const { selectedWorkspace } = props;
  const currentId = selectedWorkspace?.rootWorkspaceId || selectedWorkspace?.id;
  const isCurrent = ({ rootWorkspace: { id } }: ThreadGroup) => id === currentId || id === selectedWorkspace?.id;

  // Nothing that changes with another project: each is drawn again only for what it shows.
  const groupProps = (group: ThreadGroup): WorkspaceGroupProps => ({
    group,
    selectedWorkspace: isCurrent(group) ? selectedWorkspace : undefined,
    selectedSession: isCurrent(group) ? props.selectedSession : undefined,
    linkedWorktree: props.linkedWorktreeByWorkspaceId.get(group.rootWorkspace.id),
    wsMenu: props.wsMenu,
    api: props.api,
    threadMenu,
    onArchiveSession: props.onArchiveSession,
    onUnarchiveSession: props.onUnarchiveSession,
    onSelectSession: props.onSelectSession,
    onSetSessionPinned: props.onSetSessionPinned,
    onNewThread: props.onNewThread,
    onNotice: props.onNotice,
    conversationDragActive: Boolean(drag.dragged),
    activeConversationRootId: drag.dragged?.rootId,
    dropTargetWorkspaceId: drag.dropTargetWorkspaceId,
    movingSessionKey: drag.movingSessionKey,
  });

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={headerCollision}
      accessibility={silent}
      onDragStart={drag.onDragStart}
      onDragOver={drag.onDragOver}
      onDragCancel={drag.onDragCancel}
      onDragEnd={drag.onDragEnd}
    >
      <p className={drag.dragged ? 'hint sidebar-hint is-active' : 'hint sidebar-hint'}>
        {t(
          drag.dragged ? 'Choose a project for this conversation' : 'Drag a conversation onto a project to organize it',
        )}
      </p>
      {pinnedThreads.length > 0 && <PinnedThreadsSection {...props} />}
      <SortableContext items={drag.projectIds} strategy={verticalListSortingStrategy}>
        {drag.rootGroups.map((group) => (
          <SortableWorkspaceGroup
            key={group.rootWorkspace.id}
            {...groupProps(group)}
            draggable={drag.rootGroups.length > 1}
          />
        ))}
      </SortableContext>
      {props.threadGroups
        .filter(({ rootWorkspace }) => rootWorkspace.kind !== 'primary')
        .map((group) => (
          <section key={group.rootWorkspace.id} className="project" aria-label={group.rootWorkspace.name}>
            <WorkspaceGroupContent {...groupProps(group)} />
          </section>
        ))}
      <DragOverlay dropAnimation={null}>
        {drag.dragged && (
          <ThreadSessionRow
            thread={drag.dragged.thread}
            active={false}
            showContext
            overlay
            onAction={ignore}
            onSelect={ignore}
            onTogglePinned={ignore}
          />
        )}
        {drag.draggedProject && (
          // A context of its own: what the copy registers must not take the place of the original.
          <DndContext accessibility={silent}>
            <section className="project is-overlay">
              <WorkspaceGroupContent
                {...groupProps(drag.draggedProject)}
                conversationDragActive={false}
                movingSessionKey={undefined}
              />
            </section>
          </DndContext>
        )}
      </DragOverlay>
    </DndContext>
  );
}

function ignore(): void {}

export function PinnedThreadsSection(props: ProjectListProps) {
  const { pinnedThreads, wsMenu, threadMenu, drag, selectedWorkspace, selectedSession } = props;
  const { t } = useI18n();
  const archive = useStableCallback((thread: ThreadEntry) => props.onArchiveSession(refOf(thread)));
  const select = useStableCallback((thread: ThreadEntry) => props.onSelectSession(refOf(thread)));
  const togglePinned = useStableCallback((thread: ThreadEntry) =>
    props.onSetSessionPinned(refOf(thread), !thread.session.pinnedAt),
  );
  return (
    <section className="project" aria-label={t('Pinned threads')}>
      <button
        type="button"
        className="project-row pinned-toggle"
        aria-expanded={!wsMenu.pinnedCollapsed}
        onClick={wsMenu.togglePinnedCollapsed}
      >
        <ChevronDownIcon className="chevron" />
        <PinIcon filled />
        <span className="one-line">{t('Pinned')}</span>
        <span className="row-end">{pinnedThreads.length}</span>
      </button>
      {!wsMenu.pinnedCollapsed && (
        <SortableContext items={drag.pinnedIds} strategy={verticalListSortingStrategy}>
          {pinnedThreads.map((thread) => (
            <SortablePinnedThreadRow
              key={sessionThreadKey(thread)}
              id={`pinned:${sessionThreadKey(thread)}`}
              thread={thread}
              active={thread.workspaceId === selectedWorkspace?.id && thread.session.id === selectedSession?.id}
              moving={drag.movingSessionKey === sessionThreadKey(thread)}
              threadMenu={threadMenuFor(threadMenu, thread)}
              onAction={archive}
              onSelect={select}
              onTogglePinned={togglePinned}
            />
          ))}
        </SortableContext>
      )}
    </section>
  );
}

/** Cmd or Ctrl with Shift and R renames the thread that is shown, wherever the focus is. */
function useRenameShortcut(
  { threadGroups, selectedWorkspace, selectedSession }: SidebarProps,
  startRename: (thread: ThreadEntry) => void,
): void {
  const handleKey = useStableCallback((event: KeyboardEvent) => {
    if (!(event.metaKey || event.ctrlKey) || !event.shiftKey) return;
    if (event.key.toLowerCase() !== 'r' && event.code !== 'KeyR') return;
    const shown = threadGroups
      .flatMap((group) => [...group.pinnedThreads, ...group.threads, ...group.archivedThreads])
      .find((thread) => thread.workspaceId === selectedWorkspace?.id && thread.session.id === selectedSession?.id);
    if (!shown) return;
    event.preventDefault();
    startRename(shown);
  });

  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, [handleKey]);
}

/*
 * Draws the sidebar: buttons for a new conversation and the tools, the recent threads, the
 * projects, and a footer with a short notice and the settings. Groups built from the app state
 * feed both lists, the drag and the rename shortcut, so they agree on which threads there are.
 * What is folded lives in wsMenu, which the caller owns, while the menu for threads and the notice
 * belong here. Two hooks act on the selection: one scrolls it into view, the other starts its
 * renaming after unfolding what hides its row.
 */
import { memo, useEffect, useMemo, useState, type ReactNode, useRef } from 'react';
import type { MoveConversationInput } from '../../common/requests/threads.ts';
import type { DesktopAppState } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import {
  CaseIcon,
  ChevronDownIcon,
  ConnectionIcon,
  CorvelaneLogoMark,
  ExtensionIcon,
  PlusIcon,
  RecentIcon,
  SettingsIcon,
  SkillIcon,
} from '../ui/icons.tsx';
import { getDesktopShortcutLabel } from '../ui/shortcut-label.ts';
import { useOneTabStop } from '../ui/one-tab-stop.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useAppState, useRequests } from '../ui/app-state.tsx';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';
import { ProjectList } from './project-list.tsx';
import { RecentThreads } from './recent-threads.tsx';
import type { ThreadActions } from './thread-actions.ts';
import {
  buildThreadGroups,
  comparePinnedThreads,
  isSelected,
  type Selection,
  type ThreadEntry,
  type ThreadGroup,
} from './thread-groups.ts';
import { useSidebarDrag } from './use-sidebar-drag.ts';
import { useThreadMenu } from './use-thread-menu.ts';
import type { WorkspaceMenuState } from './use-workspace-menu.ts';

interface SidebarProps extends ThreadActions, Selection {
  wsMenu: WorkspaceMenuState;
  onNewThread: (workspaceId: string | undefined, focusAssistant?: boolean) => void;
  onOpenSkills: (workspaceId?: string) => void;
  onOpenExtensions: (workspaceId?: string) => void;
  onOpenSettings: (workspaceId?: string) => void;
  onOpenConnections: () => void;
  onMoveConversation: (input: MoveConversationInput) => Promise<DesktopAppState>;
}

/**
 * In milliseconds.
 */
const NOTICE_TIME = 2200;

/** Everything between the logo and the settings button: the ways to a thread. */
export const Sidebar = memo(function Sidebar(props: SidebarProps) {
  const { selectedWorkspace, wsMenu } = props;
  const { visibleWorkspaces, linkedWorktreeByWorkspaceId } = useWorkspaceContext();
  const threadGroups = useThreadGroups();
  const pinnedSessionOrder = useAppState((state) => state.pinnedSessionOrder);
  const { app, change } = useRequests();
  const { t } = useI18n();
  const [notice, setNotice] = useState('');
  // For a worktree this is the project it belongs to: with id a2 and rootWorkspaceId a, it gives
  // a. A project without a root gives its own id, and without a selection it is undefined.
  const projectId = selectedWorkspace?.rootWorkspaceId || selectedWorkspace?.id;
  // Any code other than the copied one is told as a project that could not be opened.
  const threadMenu = useThreadMenu((code) =>
    setNotice(t(code === 'conversation-id-copied' ? 'Conversation ID copied' : 'Could not open project in Finder')),
  );
  // Gathered from the groups into one list and sorted across projects, as the saved order spans
  // them too.
  const pinnedThreads = threadGroups
    .flatMap((group) => group.pinnedThreads)
    .toSorted((left, right) => comparePinnedThreads(left, right, pinnedSessionOrder));
  const drag = useSidebarDrag({ threadGroups, pinnedThreads, onMoveConversation: props.onMoveConversation, t });

  // This ref goes to the scrolling element around both sections, against whose edges the rows are
  // measured.
  const lists = useShownSelection(props.selectedSession?.id);
  useRenameShortcut({ ...props, threadGroups }, threadMenu.startRename);

  useEffect(() => {
    // A different notice clears the old timer and gets its full time. The same text set again
    // while it is shown changes no state, so the first timer goes on and hides it.
    if (!notice) return;
    const timer = setTimeout(() => setNotice(''), NOTICE_TIME);
    return () => clearTimeout(timer);
  }, [notice]);

  const addProject = () => {
    // Nobody waits for this promise, so a failure has to be caught here and reported.
    change(() => app.pickWorkspace()).catch(reportRequest);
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
          {t('New conversation')}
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

      <div ref={lists} className={props.selectedSession ? 'sidebar-lists shows-thread' : 'sidebar-lists'}>
        <SidebarSection
          id="sidebar-recent-content"
          label={t('Recent')}
          icon={<RecentIcon />}
          collapsed={wsMenu.recentCollapsed}
          onToggle={wsMenu.toggleRecentCollapsed}
        >
          <RecentThreads {...props} threadGroups={threadGroups} />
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
          {visibleWorkspaces.length === 0 ? (
            <div className="empty">
              <h3>{t('No projects yet')}</h3>
              <p>{t('Open the folder of a case. Its conversations stay together.')}</p>
              <button type="button" className="button" onClick={addProject}>
                {t('Open a project folder')}
              </button>
            </div>
          ) : (
            <ProjectList
              {...props}
              {...{ threadGroups, linkedWorktreeByWorkspaceId, pinnedThreads, threadMenu, drag }}
              onNotice={setNotice}
            />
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
            {getDesktopShortcutLabel(app.platform, ',')}
          </span>
        </button>
        <p className="visually-hidden" role="status" aria-live="polite">
          {drag.announcement}
        </p>
      </footer>
    </>
  );
});

/**
 * A heading that folds its content. The children stay mounted while folded and are only hidden, so
 * they keep their state and aria-controls still points to an element.
 */
function SidebarSection(props: {
  id: string;
  label: string;
  icon: ReactNode;
  collapsed: boolean;
  onToggle: () => void;
  action?: ReactNode;
  children: ReactNode;
}) {
  const list = useRef<HTMLDivElement>(null);
  // The selector names the rows among which this section's tab stop is kept; a new kind of row has
  // to be added here.
  useOneTabStop(list, '.thread-row, .project-row, .archive-toggle');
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
      <div ref={list} id={props.id} hidden={props.collapsed}>
        {props.children}
      </div>
    </section>
  );
}

/**
 * Reads three parts of the state separately, so that the memo holds while those three stay the
 * same objects. A change elsewhere in the state then hands the lists the groups they already have.
 */
function useThreadGroups(): readonly ThreadGroup[] {
  const workspaces = useAppState((state) => state.workspaces);
  const worktreesByWorkspace = useAppState((state) => state.worktreesByWorkspace);
  const workspaceOrder = useAppState((state) => state.workspaceOrder);
  return useMemo(
    () => buildThreadGroups({ workspaces, worktreesByWorkspace, workspaceOrder }),
    [workspaces, worktreesByWorkspace, workspaceOrder],
  );
}

/** Brings the row of the selected thread into view, unless it is marked where the reader is looking already. */
function useShownSelection(sessionId: string | undefined) {
  const lists = useRef<HTMLDivElement>(null);
  // Runs when the selected id changes and not on other renders, so it doesn't undo the reader's
  // own scrolling.
  useEffect(() => {
    const element = lists.current;
    if (!element || !sessionId) return;
    const { top, bottom } = element.getBoundingClientRect();
    // A thread can be marked in the recent list and in its project at once, so there may be
    // several rows, or none.
    const marked = [...element.querySelectorAll('.thread-row:is(.is-active, .is-current)')];
    const isSeen = marked.some((row) => {
      const box = row.getBoundingClientRect();
      // Rows in a folded section measure zero and don't count as seen. A row must fit entirely: in
      // a list from 100 to 700 px, one from 690 to 720 is not seen.
      return box.height > 0 && box.top >= top && box.bottom <= bottom;
    });
    // The last match stands furthest down, in the projects if it is marked there. The option
    // nearest scrolls no further than needed.
    if (!isSeen) marked.at(-1)?.scrollIntoView({ block: 'nearest' });
  }, [sessionId]);
  return lists;
}

/** Cmd or Ctrl with Shift and R renames the thread that is shown, wherever the focus is. */
function useRenameShortcut(
  props: SidebarProps & { threadGroups: readonly ThreadGroup[] },
  startRename: (thread: ThreadEntry) => void,
): void {
  const handleKey = useStableCallback((event: KeyboardEvent) => {
    if (!(event.metaKey || event.ctrlKey) || !event.shiftKey) return;
    // With Shift the key arrives as a capital, hence the lower case. The code stands for the
    // physical key and helps with layouts where it types another letter, as in Cyrillic.
    if (event.key.toLowerCase() !== 'r' && event.code !== 'KeyR') return;
    // Archived threads belong here too, as one of them may be the thread that is shown.
    const threadsOf = (group: ThreadGroup) => [...group.pinnedThreads, ...group.threads, ...group.archivedThreads];
    const group = props.threadGroups.find((one) => threadsOf(one).some((thread) => isSelected(thread, props)));
    const shown = group && threadsOf(group).find((thread) => isSelected(thread, props));
    // Without a shown thread the key keeps its usual effect, as preventDefault comes only after
    // this.
    if (!shown) return;
    event.preventDefault();
    // The form takes its place below the row, which may be folded away.
    const { wsMenu } = props;
    // This call flips the fold, so it is made only when the section is closed; otherwise it would
    // hide the list.
    if (wsMenu.casesCollapsed) wsMenu.toggleCasesCollapsed();
    if (shown.session.pinnedAt && wsMenu.pinnedCollapsed) wsMenu.togglePinnedCollapsed();
    wsMenu.expandWorkspace(group.rootWorkspace.id);
    if (shown.session.archivedAt) wsMenu.toggleArchived(group.rootWorkspace.id, true);
    // Comes last, when the folds around the row have been asked to open.
    startRename(shown);
  });

  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    // Has to get the same function that was added, or the old listener would stay and one key
    // press would start two renames.
    return () => window.removeEventListener('keydown', handleKey);
  }, [handleKey]);
}

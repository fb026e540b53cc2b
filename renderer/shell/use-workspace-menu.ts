/*
 * Joins the menus and the rename form of the projects, the top bar's folder menu and the stored
 * collapse state with the requests behind them. It is memoized in layers: the operations don't
 * depend on what is open, idle adds empty values to them, and the returned menu lays the current
 * values over idle. A project gets that full menu only while its own menu or form is open.
 * Removals wait for a confirmation, and requests about worktrees wait for askForGitTrust.
 */
import { useMemo, useRef, useState, type MouseEvent } from 'react';
import type { WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import type { Confirm } from '../ui/use-confirmation.tsx';
import { useDismiss } from '../ui/use-dismiss.ts';
import type { AskForGitTrust } from '../ui/use-git-trust.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, useRequests, type Requests } from '../ui/app-state.tsx';
import { useSidebarCollapse } from './use-sidebar-collapse.ts';

/**
 * Taken from what the hook returns, so a new operation appears here without a second list to keep.
 */
export type WorkspaceMenuState = ReturnType<typeof useWorkspaceMenu>;
/** The menu and the form of a single project. */
export type ProjectMenuState = WorkspaceMenuState['idle'];

/** A project is drawn again when a menu or a form opens or closes in it, not when that happens in another project. */
export function projectMenuFor(menu: WorkspaceMenuState, projectId: string): ProjectMenuState {
  return menu.workspaceMenuId === projectId || menu.workspaceRenameId === projectId ? menu : menu.idle;
}

/** A drive that doesn't answer at once keeps nobody waiting. */
const longestLookMs = 1000;

/**
 * A listing that fails within a second means gone. One that succeeds, or takes longer, counts as
 * still there, so a slow drive leads to the ordinary question.
 */
function isGone(app: Requests['app'], { id }: WorkspaceRecord): Promise<boolean> {
  // Both outcomes resolve, so a failed listing becomes an answer and never rejects the race.
  const look = app.listWorkspaceDirectory(id, '').then(
    () => false,
    () => true,
  );
  // The timer runs on when the listing wins, but its late result no longer changes anything.
  return Promise.race([look, new Promise<boolean>((resolve) => setTimeout(() => resolve(false), longestLookMs))]);
}

/** What the projects of the sidebar and the top bar's choice of folder remember, and the requests behind their menus. */
export function useWorkspaceMenu(confirm: Confirm, askForGitTrust: AskForGitTrust) {
  const { app, change } = useRequests();
  const { t } = useI18n();
  const collapse = useSidebarCollapse();
  /** The project whose menu is open; at most one. */
  const [workspaceMenuId, setMenuId] = useState<string>();
  const [workspaceRenameId, setRenameId] = useState<string>();
  const [workspaceRenameDraft, setDraft] = useState('');
  /** A missing entry means closed. Forgotten with the page. */
  const [expandedArchivedByWorkspace, setExpandedArchived] = useState<Readonly<Record<string, boolean>>>({});
  const [environmentMenuOpen, setEnvironmentMenuOpen] = useState(false);
  const workspaceMenuWrapRef = useRef<HTMLSpanElement>(null);
  const workspaceRenamePanelRef = useRef<HTMLFormElement>(null);
  const workspaceRenameInputRef = useRef<HTMLInputElement>(null);
  const environmentMenuRef = useRef<HTMLSpanElement>(null);
  const draft = useStableCallback(() => workspaceRenameDraft.trim());
  // Translates at the moment of asking, with the confirm and language of the latest render,
  // without making the operations below depend on either.
  const ask = useStableCallback((question: string, variables: Readonly<Record<string, string>>, action: string) =>
    confirm({ question: t(question, variables), action: t(action) }),
  );

  // One dismissal closes whichever of the three is open.
  useDismiss([workspaceMenuWrapRef, workspaceRenamePanelRef, environmentMenuRef], () => {
    setMenuId(undefined);
    setRenameId(undefined);
    setEnvironmentMenuOpen(false);
  });

  const operations = useMemo(() => {
    // Handles the failure of the request itself, so callers neither wait for it nor catch it.
    const send = (action: Parameters<Requests['change']>[0]) => {
      change(action).catch(reportRequest);
    };
    const closeRename = () => {
      setRenameId(undefined);
      setDraft('');
    };
    return {
      setWorkspaceRenameDraft: setDraft,
      setEnvironmentMenuOpen,
      workspaceMenuWrapRef,
      workspaceRenamePanelRef,
      workspaceRenameInputRef,
      environmentMenuRef,

      // Calling it again for the open project closes the menu. showWorkspaceMenu leaves it open
      // and also closes a rename form.
      openWorkspaceMenu: (id: string) => setMenuId((open) => (open === id ? undefined : id)),
      showWorkspaceMenu: (id: string) => {
        setRenameId(undefined);
        setMenuId(id);
      },
      closeWorkspaceMenu: () => setMenuId(undefined),
      runWorkspaceMenuAction: (event: MouseEvent, action: () => void) => {
        event.preventDefault();
        event.stopPropagation();
        setMenuId(undefined);
        action();
      },
      startRename: (workspace: WorkspaceRecord) => {
        setMenuId(undefined);
        setRenameId(workspace.id);
        setDraft(workspace.name);
      },
      submitRename: (workspace: WorkspaceRecord) => {
        const name = draft();
        setMenuId(undefined);
        closeRename();
        // The name comes trimmed. A blank or unchanged one only closes the form: "  Docs " for a
        // project named "Docs" sends nothing.
        if (name && name !== workspace.name) send(() => app.renameWorkspace(workspace.id, name));
      },
      cancelRename: closeRename,
      removeWorkspace: (workspace: WorkspaceRecord) => {
        setMenuId(undefined);
        setRenameId(undefined);
        const remove = async () => {
          // The folder is looked at only if the project has conversations, since otherwise there
          // are none to lose. The look can hold the question back for up to a second.
          const isLoss = workspace.sessions.length > 0 && (await isGone(app, workspace));
          const question = isLoss
            ? "Remove {workspace} from Corvelane? Its folder is no longer where it was, and without it the conversations of this project can't be opened again. To keep them, drag them onto another project first."
            : 'Remove {workspace} from Corvelane? This will not delete any files.';
          const isConfirmed = await ask(question, { workspace: workspace.name }, 'Remove');
          // Anything but a yes ends here without a request.
          if (isConfirmed) send(() => app.removeWorkspace(workspace.id));
        };
        // Catches a failure while looking or asking; send deals with that of the removal.
        remove().catch(reportRequest);
      },
      // Stores the state it is given instead of flipping it. The spread keeps the entries of the
      // other projects.
      toggleArchived: (id: string, open: boolean) => setExpandedArchived((before) => ({ ...before, [id]: open })),
      createWorktree: (project: WorkspaceRecord) => {
        setMenuId(undefined);
        setEnvironmentMenuOpen(false);
        // Without trust nothing is created and nothing is reported. The second handler covers a
        // failure of askForGitTrust itself.
        askForGitTrust(project).then((trusted) => {
          if (trusted) send(() => app.createWorktree({ workspaceId: project.id }));
        }, reportRequest);
      },
      removeWorktree: (project: WorkspaceRecord, worktree: WorktreeRecord) => {
        setEnvironmentMenuOpen(false);
        const remove = async () => {
          const question =
            'Remove the copy “{worktree}”? Its folder is deleted from the disk. Its conversations go to the project.';
          const isConfirmed = await ask(question, { worktree: worktree.name }, 'Remove this copy');
          // The order matters: askForGitTrust runs only after a yes, so somebody who declines the
          // removal isn't asked anything more.
          if (!isConfirmed || !(await askForGitTrust(project))) return;
          send(() => app.removeWorktree({ workspaceId: project.id, worktreeId: worktree.id }));
        };
        remove().catch(reportRequest);
      },
      selectWorkspace: (id: string) => {
        // Closes at once, without waiting for the answer to the request.
        setEnvironmentMenuOpen(false);
        send(() => app.selectWorkspace(id));
      },
    };
  }, [app, change, draft, ask, askForGitTrust]);

  // Taken out on its own because collapse is a new object after each fold, while this function
  // stays the same. With collapse as a dependency, idle would change on every fold and all
  // projects with it.
  const { toggleWorkspace } = collapse;
  /** The operations with nothing open. It never changes. */
  const idle = useMemo(
    () => ({
      ...operations,
      toggleWorkspaceCollapsed: toggleWorkspace,
      workspaceMenuId: undefined as string | undefined,
      workspaceRenameId: undefined as string | undefined,
      workspaceRenameDraft: '',
    }),
    [operations, toggleWorkspace],
  );

  // The order of the keys matters: the current ids and draft must follow the spread, or the empty
  // values of idle would cover them. Idle itself goes along for projectMenuFor.
  return useMemo(
    () => ({
      ...idle,
      idle,
      workspaceMenuId,
      workspaceRenameId,
      workspaceRenameDraft,
      expandedArchivedByWorkspace,
      environmentMenuOpen,
      /** A missing entry means expanded. */
      collapsedWorkspaces: collapse.workspaces,
      pinnedCollapsed: collapse.pinned,
      casesCollapsed: collapse.cases,
      recentCollapsed: collapse.recent,
      expandWorkspace: collapse.expandWorkspace,
      togglePinnedCollapsed: collapse.togglePinned,
      toggleCasesCollapsed: collapse.toggleCases,
      toggleRecentCollapsed: collapse.toggleRecent,
    }),
    [
      idle,
      collapse,
      workspaceMenuId,
      workspaceRenameId,
      workspaceRenameDraft,
      expandedArchivedByWorkspace,
      environmentMenuOpen,
    ],
  );
}

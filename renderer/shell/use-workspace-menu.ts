import { useMemo, useRef, useState, type Dispatch, type MouseEvent, type RefObject, type SetStateAction } from 'react';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { DesktopAppState, WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import type { Translate } from '../ui/i18n.tsx';
import type { Confirm } from '../ui/use-confirmation.tsx';
import { useDismiss } from '../ui/use-dismiss.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { reportRequest, type SetSnapshot, type UpdateSnapshot } from './app-state.ts';
import { useSidebarCollapse } from './use-sidebar-collapse.ts';

export interface WorkspaceMenuState {
  /** The project whose menu is open; at most one. */
  workspaceMenuId: string | undefined;
  workspaceRenameId: string | undefined;
  workspaceRenameDraft: string;
  setWorkspaceRenameDraft: (draft: string) => void;
  /** A missing entry means closed. Forgotten with the page. */
  expandedArchivedByWorkspace: Readonly<Record<string, boolean>>;
  /** A missing entry means expanded. */
  collapsedWorkspaces: Readonly<Record<string, boolean>>;
  pinnedCollapsed: boolean;
  togglePinnedCollapsed: () => void;
  casesCollapsed: boolean;
  toggleCasesCollapsed: () => void;
  recentCollapsed: boolean;
  toggleRecentCollapsed: () => void;
  environmentMenuOpen: boolean;
  setEnvironmentMenuOpen: Dispatch<SetStateAction<boolean>>;
  workspaceMenuWrapRef: RefObject<HTMLSpanElement | null>;
  workspaceRenamePanelRef: RefObject<HTMLFormElement | null>;
  workspaceRenameInputRef: RefObject<HTMLInputElement | null>;
  environmentMenuRef: RefObject<HTMLSpanElement | null>;

  openWorkspaceMenu: (workspaceId: string) => void;
  showWorkspaceMenu: (workspaceId: string) => void;
  closeWorkspaceMenu: () => void;
  runWorkspaceMenuAction: (event: MouseEvent, action: () => void) => void;
  startRename: (workspace: WorkspaceRecord) => void;
  submitRename: (workspace: WorkspaceRecord) => void;
  cancelRename: () => void;
  removeWorkspace: (workspace: WorkspaceRecord) => void;
  toggleArchived: (workspaceId: string, open: boolean) => void;
  toggleWorkspaceCollapsed: (workspaceId: string) => void;
  expandWorkspace: (workspaceId: string) => void;
  createWorktree: (workspaceId: string, fromSessionWorkspaceId?: string, fromSessionId?: string) => void;
  removeWorktree: (rootWorkspaceId: string, worktree: WorktreeRecord) => void;
  selectWorkspace: (workspaceId: string) => void;
}

interface WorkspaceMenuOptions {
  api: CorvelaneApp | undefined;
  setSnapshot: SetSnapshot;
  updateSnapshot: UpdateSnapshot;
  t: Translate;
  confirm: Confirm;
}

/** What the projects of the sidebar and the top bar's choice of folder remember, and the requests behind their menus. */
export function useWorkspaceMenu({
  api,
  setSnapshot,
  updateSnapshot,
  t,
  confirm,
}: WorkspaceMenuOptions): WorkspaceMenuState {
  const collapse = useSidebarCollapse();
  const [workspaceMenuId, setMenuId] = useState<string>();
  const [workspaceRenameId, setRenameId] = useState<string>();
  const [workspaceRenameDraft, setDraft] = useState('');
  const [expandedArchivedByWorkspace, setExpandedArchived] = useState<Readonly<Record<string, boolean>>>({});
  const [environmentMenuOpen, setEnvironmentMenuOpen] = useState(false);
  const workspaceMenuWrapRef = useRef<HTMLSpanElement>(null);
  const workspaceRenamePanelRef = useRef<HTMLFormElement>(null);
  const workspaceRenameInputRef = useRef<HTMLInputElement>(null);
  const environmentMenuRef = useRef<HTMLSpanElement>(null);
  const draft = useStableCallback(() => workspaceRenameDraft.trim());
  const ask = useStableCallback((question: string, variables: Readonly<Record<string, string>>, action: string) =>
    confirm({ question: t(question, variables), action: t(action) }),
  );

  useDismiss([workspaceMenuWrapRef, workspaceRenamePanelRef, environmentMenuRef], () => {
    setMenuId(undefined);
    setRenameId(undefined);
    setEnvironmentMenuOpen(false);
  });

  const operations = useMemo(() => {
    const change = (request: (api: CorvelaneApp) => Promise<DesktopAppState>) => {
      if (api) updateSnapshot(api, setSnapshot, request).catch(reportRequest);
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
        if (name && name !== workspace.name) change((app) => app.renameWorkspace(workspace.id, name));
      },
      cancelRename: closeRename,
      removeWorkspace: (workspace: WorkspaceRecord) => {
        setMenuId(undefined);
        setRenameId(undefined);
        const question = 'Remove {workspace} from Corvelane? This will not delete any files.';
        ask(question, { workspace: workspace.name }, 'Remove').then((confirmed) => {
          if (confirmed) change((app) => app.removeWorkspace(workspace.id));
        }, reportRequest);
      },
      toggleArchived: (id: string, open: boolean) => setExpandedArchived((before) => ({ ...before, [id]: open })),
      createWorktree: (workspaceId: string, fromSessionWorkspaceId?: string, fromSessionId?: string) => {
        setMenuId(undefined);
        setEnvironmentMenuOpen(false);
        change((app) =>
          app.createWorktree({
            workspaceId,
            ...(fromSessionWorkspaceId && { fromSessionWorkspaceId }),
            ...(fromSessionId && { fromSessionId }),
          }),
        );
      },
      removeWorktree: (rootWorkspaceId: string, worktree: WorktreeRecord) => {
        setEnvironmentMenuOpen(false);
        const question = 'Remove worktree {worktree}? This removes the git worktree from disk.';
        ask(question, { worktree: worktree.name }, 'Remove worktree').then((confirmed) => {
          if (confirmed) change((app) => app.removeWorktree({ workspaceId: rootWorkspaceId, worktreeId: worktree.id }));
        }, reportRequest);
      },
      selectWorkspace: (id: string) => {
        setEnvironmentMenuOpen(false);
        change((app) => app.selectWorkspace(id));
      },
    };
  }, [api, setSnapshot, updateSnapshot, draft, ask]);

  const { workspaces, pinned, cases, recent } = collapse;
  const { toggleWorkspace, expandWorkspace, togglePinned, toggleCases, toggleRecent } = collapse;
  return useMemo(
    () => ({
      ...operations,
      workspaceMenuId,
      workspaceRenameId,
      workspaceRenameDraft,
      expandedArchivedByWorkspace,
      environmentMenuOpen,
      collapsedWorkspaces: workspaces,
      pinnedCollapsed: pinned,
      casesCollapsed: cases,
      recentCollapsed: recent,
      toggleWorkspaceCollapsed: toggleWorkspace,
      expandWorkspace,
      togglePinnedCollapsed: togglePinned,
      toggleCasesCollapsed: toggleCases,
      toggleRecentCollapsed: toggleRecent,
    }),
    [
      operations,
      workspaceMenuId,
      workspaceRenameId,
      workspaceRenameDraft,
      expandedArchivedByWorkspace,
      environmentMenuOpen,
      workspaces,
      pinned,
      cases,
      recent,
      toggleWorkspace,
      expandWorkspace,
      togglePinned,
      toggleCases,
      toggleRecent,
    ],
  );
}

/*
 * Draws the bar above the page: the path to what is shown, the picker of the project's copies, and
 * the workbench buttons. The view and the selection arrive as props, while the list of worktrees
 * comes from the workspace context. The picker keeps no state of its own: wsMenu holds whether it
 * is open and carries out the choice or the removal. The toggle of the sidebar is a separate
 * button that Topbar doesn't draw.
 */
import type { AppView, SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { Dropdown } from '../ui/dropdown-menu.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { ChevronDownIcon, SidebarToggleIcon } from '../ui/icons.tsx';
import { reportRequest, useAppState, useRequests } from '../ui/app-state.tsx';
import { threadTitle } from '../ui/thread-title.ts';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';
import type { Panes } from './use-panes.ts';
import type { WorkspaceMenuState } from './use-workspace-menu.ts';
import { WorkbenchNavigation } from './workbench-navigation.tsx';

interface TopbarProps {
  activeView: AppView;
  /**
   * The project, which is named first in the path; the selected workspace may be this one or a
   * worktree of it.
   */
  rootWorkspace: WorkspaceRecord | undefined;
  selectedWorkspace: WorkspaceRecord | undefined;
  selectedSession: SessionRecord | undefined;
  /**
   * Goes before the title in the session record, which is used only when this is undefined.
   */
  selectedSessionTitle: string | undefined;
  wsMenu: WorkspaceMenuState;
  panes: Panes;
  onToggleAssistant: () => void;
}

/** Says where the user is, as a path, and opens the workbench. */
export function Topbar(props: TopbarProps) {
  const { activeView, rootWorkspace, selectedWorkspace, selectedSession } = props;
  const { activeWorktrees } = useWorkspaceContext();
  const { app } = useRequests();
  const { t } = useI18n();
  // The check for undefined also serves the types: where this holds, the picker can be given
  // selectedWorkspace as a definite record.
  const inThreads = activeView === 'threads' && selectedWorkspace !== undefined;
  // A selected worktree keeps the picker even when no worktree is active, as it is the way back to
  // the main folder. A plain project without copies shows none.
  const hasEnvironments = selectedWorkspace?.kind === 'worktree' || activeWorktrees.length > 0;

  return (
    <header
      className="topbar"
      onDoubleClick={(event) => {
        // Two quick clicks on the action buttons would otherwise resize the window. The search
        // starts at the clicked element and goes up, so an icon within a button counts too.
        if ((event.target as Element).closest('.topbar-actions')) return;
        app.toggleWindowMaximize().catch(reportRequest);
      }}
    >
      <div className="topbar-path">
        <span className="one-line">{rootWorkspace?.name ?? t('Open a folder to begin')}</span>
        {inThreads && hasEnvironments && (
          <>
            <span aria-hidden="true">/</span>
            <EnvironmentPicker {...props} selectedWorkspace={selectedWorkspace} />
          </>
        )}
        {inThreads && selectedSession && (
          <>
            <span aria-hidden="true">/</span>
            <strong className="one-line">{threadTitle(props.selectedSessionTitle ?? selectedSession.title, t)}</strong>
          </>
        )}
        {activeView === 'new-thread' && rootWorkspace && (
          <>
            <span aria-hidden="true">/</span>
            <strong className="one-line">{t('New conversation')}</strong>
          </>
        )}
      </div>
      <WorkbenchNavigation
        panes={props.panes}
        available={selectedWorkspace !== undefined}
        sessionAvailable={activeView === 'threads' && selectedSession !== undefined}
        onToggleAssistant={props.onToggleAssistant}
      />
    </header>
  );
}

/**
 * The intersection takes undefined out of selectedWorkspace, so the caller has to check it first.
 * Lists the main folder, then the worktrees, then those that can be removed.
 */
function EnvironmentPicker({
  selectedWorkspace,
  rootWorkspace,
  wsMenu,
}: TopbarProps & { selectedWorkspace: WorkspaceRecord }) {
  const { activeWorktrees, linkedWorktreeByWorkspaceId } = useWorkspaceContext();
  const workspaces = useAppState((state) => state.workspaces);
  // Undefined for the main folder, and for a worktree without a linked record; the label then
  // falls back to the workspace's own name or to "Main folder".
  const selectedWorktree = linkedWorktreeByWorkspaceId.get(selectedWorkspace.id);
  const { t } = useI18n();
  const label =
    selectedWorkspace.kind === 'worktree' ? (selectedWorktree?.name ?? selectedWorkspace.name) : t('Main folder');
  // The one that is shown, and those that can't be shown any more.
  const removable = activeWorktrees.filter(
    ({ id, status, linkedWorkspaceId }) =>
      id === selectedWorktree?.id || status !== 'ready' || linkedWorkspaceId === undefined,
  );
  // The main folder and the removals need the project, so the menu stays shut without one, even if
  // its state says open.
  const open = wsMenu.environmentMenuOpen && rootWorkspace !== undefined;
  return (
    <Dropdown
      open={open}
      label={label}
      ref={wsMenu.environmentMenuRef}
      onClose={() => wsMenu.setEnvironmentMenuOpen(false)}
      button={{
        className: 'button is-quiet is-small environment-button',
        children: (
          <>
            <span className="one-line">{label}</span> <ChevronDownIcon className="unfold-sign" />
          </>
        ),
        // Takes the state at the time of the update, not the one from the last render, so quick
        // clicks in a row still alternate.
        onClick: () => wsMenu.setEnvironmentMenuOpen((isOpen) => !isOpen),
      }}
    >
      {rootWorkspace && (
        <button
          type="button"
          role="menuitem"
          className="menu-row"
          onClick={() => wsMenu.selectWorkspace(rootWorkspace.id)}
        >
          {t('Main folder')}
        </button>
      )}
      {activeWorktrees.map((worktree) => {
        // A worktree that isn't linked has no id to match, so nothing is found and the button
        // below stays disabled.
        const linked = workspaces.find((workspace) => workspace.id === worktree.linkedWorkspaceId);
        // Why the worktree can't be chosen, or undefined if it can. One that is "ready" but has no
        // open workspace reads "fix (unavailable)"; any other status is shown itself, translated,
        // in the same brackets.
        const obstacle = worktree.status === 'ready' ? (linked ? undefined : 'unavailable') : worktree.status;
        return (
          <button
            key={worktree.id}
            type="button"
            role="menuitem"
            className="menu-row"
            disabled={obstacle !== undefined}
            onClick={() => linked && wsMenu.selectWorkspace(linked.id)}
          >
            {obstacle ? `${worktree.name} (${t(obstacle)})` : worktree.name}
          </button>
        );
      })}
      {rootWorkspace && removable.length > 0 && <hr className="menu-separator" />}
      {rootWorkspace &&
        removable.map((worktree) => (
          <button
            key={worktree.id}
            type="button"
            role="menuitem"
            className="menu-row is-danger"
            onClick={() => wsMenu.removeWorktree(rootWorkspace, worktree)}
          >
            {t('Remove the copy “{worktree}”…', { worktree: worktree.name })}
          </button>
        ))}
    </Dropdown>
  );
}

interface SidebarToggleButtonProps {
  /**
   * The button counts as pressed while the sidebar is visible, so this is turned round for
   * aria-pressed.
   */
  collapsed: boolean;
  /**
   * Added to the tooltip only; the spoken label stays without it.
   */
  shortcutLabel: string;
  onToggle: () => void;
}

export function SidebarToggleButton({ collapsed, shortcutLabel, onToggle }: SidebarToggleButtonProps) {
  const { t } = useI18n();
  return (
    <button
      type="button"
      className="button is-quiet is-icon sidebar-toggle"
      aria-label={t('Show or hide the sidebar')}
      aria-pressed={!collapsed}
      data-tooltip={`${t('Show or hide the sidebar')} ${shortcutLabel}`}
      onClick={onToggle}
    >
      <SidebarToggleIcon />
    </button>
  );
}

import { CloseIcon } from '../ui/icons.tsx';
import { useMemo } from 'react';
import type { SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { CaseDeskContext } from '../case/case-desk.ts';
import { ProjectCasePanel } from '../case/project-case-panel.tsx';
import { ProjectFolderTree } from '../case/project-folder-tree.tsx';
import { DiffPanel } from '../tools/diff-panel.tsx';
import { useAppState } from '../ui/app-state.tsx';
import { buildFileWorkbenchContexts } from '../ui/changed-files.ts';
import { useI18n } from '../ui/i18n.tsx';
import type { useCaseRequests } from './use-case-requests.ts';
import type { Panes } from './use-panes.ts';
import { WorkbenchTabs } from './workbench-navigation.tsx';
import type { WorkspaceContext } from './workspace-context.ts';

interface WorkbenchPaneProps {
  panes: Panes;
  cases: ReturnType<typeof useCaseRequests>;
  context: WorkspaceContext;
  /** The project whose case and files are shown. */
  workspace: WorkspaceRecord | undefined;
  /** The shown thread, whose changes can be looked at. */
  session: SessionRecord | undefined;
}

/** The pane of the case and its files. It keeps what it shows while it is hidden. */
export function WorkbenchPane({ panes, cases, context, workspace, session }: WorkbenchPaneProps) {
  const { t } = useI18n();
  const { layout, workbench, workbenchOpen, showsChanges, terminalCovers } = panes;
  const { selectedWorkspace, rootWorkspace, activeWorktrees } = context;
  const workspaces = useAppState((state) => state.workspaces);
  const changeContexts = useMemo(
    () => buildFileWorkbenchContexts(workspaces, selectedWorkspace, rootWorkspace, activeWorktrees),
    [workspaces, selectedWorkspace, rootWorkspace, activeWorktrees],
  );

  return (
    <section className="workbench" aria-label={t('Workbench')} hidden={!workbenchOpen} inert={terminalCovers}>
      <div className="pane-header">
        <button
          type="button"
          className="button is-quiet is-small"
          aria-expanded={layout.treeShown}
          onClick={panes.toggleTree}
        >
          {t('File tree')}
        </button>
        <WorkbenchTabs panes={panes} sessionAvailable={session !== undefined} />
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Close workbench')}
          onClick={workbench.close}
        >
          <CloseIcon />
        </button>
      </div>

      <div className={layout.treeFloats ? 'workbench-body has-floating-tree' : 'workbench-body'}>
        <CaseDeskContext value={cases.desk}>
          {workspace && (
            <ProjectFolderTree
              workspaceId={workspace.id}
              active={workbenchOpen}
              collapsed={!layout.treeShown}
              onToggleCollapsed={panes.toggleTreeCollapsed}
            />
          )}
          {showsChanges && session && (
            <DiffPanel session={session} contexts={changeContexts} fileRequest={cases.diffRequest} />
          )}
          {workspace && workbench.workspaceId === workspace.id && (
            <div className="case-place" hidden={showsChanges}>
              <ProjectCasePanel
                key={workspace.id}
                workspace={workspace}
                active={workbenchOpen && !showsChanges && !terminalCovers}
              />
            </div>
          )}
        </CaseDeskContext>
      </div>
    </section>
  );
}

import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { ProjectCasePanel } from '../case/project-case-panel.tsx';
import { ProjectFolderTree } from '../case/project-folder-tree.tsx';
import { DiffPanel } from '../tools/diff-panel.tsx';
import { buildFileWorkbenchContexts } from '../ui/changed-files.ts';
import { useI18n } from '../ui/i18n.tsx';
import type { useCaseRequests } from './use-case-requests.ts';
import type { Panes } from './use-panes.ts';
import { WorkbenchTabs } from './workbench-navigation.tsx';
import type { WorkspaceContext } from './workspace-context.ts';

interface WorkbenchPaneProps {
  api: CorvelaneApp;
  panes: Panes;
  cases: ReturnType<typeof useCaseRequests>;
  context: WorkspaceContext;
  workspaces: readonly WorkspaceRecord[];
  /** The project whose case and files are shown. */
  workspace: WorkspaceRecord | undefined;
  /** The shown thread, whose changes can be looked at. */
  session: SessionRecord | undefined;
  onPrompt: (text: string) => void;
}

/** The pane of the case and its files. It keeps what it shows while it is hidden. */
export function WorkbenchPane({
  api,
  panes,
  cases,
  context,
  workspaces,
  workspace,
  session,
  onPrompt,
}: WorkbenchPaneProps) {
  const { t } = useI18n();
  const { layout, workbench, workbenchOpen, showsChanges, terminalCovers } = panes;
  const { selectedWorkspace, rootWorkspace, activeWorktrees } = context;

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
          <span className="glyph">×</span>
        </button>
      </div>

      <div className={layout.treeFloats ? 'workbench-body has-floating-tree' : 'workbench-body'}>
        {workspace && (
          <ProjectFolderTree
            workspaceId={workspace.id}
            refreshKey={cases.matter?.updatedAt ?? ''}
            selectedPath={cases.revealedPath}
            active={workbenchOpen}
            collapsed={!layout.treeShown}
            onToggleCollapsed={panes.toggleTreeCollapsed}
            onOpenFile={(path, options) => {
              cases.openFromTree(path, options?.pin);
              panes.closeTreeOverlay();
            }}
          />
        )}
        {showsChanges && selectedWorkspace && session && (
          <DiffPanel
            panelMode="changes"
            workspaceId={selectedWorkspace.id}
            sessionId={session.id}
            api={api}
            sessionStatus={session.status}
            fileRequest={cases.diffRequest}
            contexts={buildFileWorkbenchContexts(workspaces, selectedWorkspace, rootWorkspace, activeWorktrees)}
          />
        )}
        {workspace && workbench.workspaceId === workspace.id && (
          <div className="case-place" hidden={showsChanges}>
            <ProjectCasePanel
              key={workspace.id}
              workspace={workspace}
              active={workbenchOpen && !showsChanges && !terminalCovers}
              hideNavigation
              filesActive={workbench.module === 'files'}
              tab={workbench.caseTab}
              navigationKey={workbench.navigationRevision}
              onTabChange={workbench.selectModule}
              onReady={(result) => workbench.onCaseReady(workspace.id, result)}
              onMatterChange={(matter) => cases.holdMatter(workspace.id, matter)}
              onOpenResource={cases.openResource}
              sourceRequest={cases.sourceRequest}
              onSourceConsumed={cases.consumeSource}
              fileRequest={cases.fileRequest}
              onFileConsumed={cases.consumeFile}
              onClose={workbench.close}
              onPrompt={onPrompt}
            />
          </div>
        )}
      </div>
    </section>
  );
}

/*
 * Lays out the workbench: a header with the tree toggle, the tabs and the close button, and under
 * it the folder tree next to either a thread's changes or the case. What is visible comes from
 * `panes`, while the two context providers hand cases.open and cases.desk to the tree and the
 * panels. Closing sets `hidden` on the section and doesn't unmount it. The large parts are loaded
 * through dynamic imports, so their refs and content can arrive later than the frame around them.
 */
import { CloseIcon } from '../ui/icons.tsx';
import { useMemo, useRef, useState, type KeyboardEvent } from 'react';
import type { SessionRecord, WorkspaceRecord } from '../../common/state.ts';
import { CaseDeskContext } from '../case/case-desk.ts';
import { OpenCaseContext } from '../case/open-case.ts';
import { useAppState } from '../ui/app-state.tsx';
import { buildFileWorkbenchContexts } from '../ui/changed-files.ts';
import { drawnLater } from '../ui/drawn-later.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { useDrawer } from '../ui/use-drawer.ts';
import type { useCaseRequests } from './use-case-requests.ts';
import type { Panes } from './use-panes.ts';
import { useUncoveredPane } from './use-uncovered-pane.ts';
import { WorkbenchTabs } from './workbench-navigation.tsx';
import { useWorkspaceContext } from '../ui/use-workspace-context.ts';

// Scripts of their own, which come when the workbench is opened first.
const ProjectCasePanel = drawnLater(async () => (await import('../case/project-case-panel.tsx')).ProjectCasePanel);
const ProjectFolderTree = drawnLater(async () => (await import('../case/project-folder-tree.tsx')).ProjectFolderTree);
const DiffPanel = drawnLater(async () => (await import('../tools/diff-panel.tsx')).DiffPanel);

interface WorkbenchPaneProps {
  panes: Panes;
  cases: ReturnType<typeof useCaseRequests>;
  /** The project whose case and files are shown. */
  workspace: WorkspaceRecord | undefined;
  /** The shown thread, whose changes can be looked at. */
  session: SessionRecord | undefined;
}

/** The pane of the case and its files. It keeps what it shows while it is hidden. */
export function WorkbenchPane({ panes, cases, workspace, session }: WorkbenchPaneProps) {
  const { t } = useI18n();
  const { layout, workbench, workbenchOpen, showsChanges, terminalCovers } = panes;
  const { selectedWorkspace, rootWorkspace, activeWorktrees } = useWorkspaceContext();
  // Goes from false to true at the first opening and never back, so the tree isn't mounted before
  // it is needed and stays mounted when the pane is closed again.
  const [wasOpen, setWasOpen] = useState(workbenchOpen);
  // State set during render makes React repeat this render before it goes on to the children. The
  // `!wasOpen` test ends that after one repeat.
  if (workbenchOpen && !wasOpen) setWasOpen(true);
  const workspaces = useAppState((state) => state.workspaces);
  // Keeps the same object through renders with other causes, such as a change of layout, so
  // DiffPanel sees new contexts only when one of the four inputs has changed.
  const changeContexts = useMemo(
    () => buildFileWorkbenchContexts(workspaces, selectedWorkspace, rootWorkspace, activeWorktrees),
    [workspaces, selectedWorkspace, rootWorkspace, activeWorktrees],
  );

  // Null while the tree isn't mounted: before the first opening, without a workspace, or until its
  // script has come. treeCovers can be true at that time.
  const tree = useRef<HTMLElement>(null);
  const body = useRef<HTMLDivElement>(null);
  // The test of workbenchOpen belongs here: without it a tree left shown would count as covering
  // inside a hidden section.
  const treeCovers = workbenchOpen && layout.treeFloats && layout.treeShown;
  useDrawer(tree, treeCovers, panes.closeTreeOverlay);
  useUncoveredPane(body, tree, treeCovers, panes.closeTreeOverlay);

  /** Who comes here by Tab sees it: a conversation that floats over it gives way. */
  const uncover = ({ key }: KeyboardEvent) => {
    // A key-up goes to the element that Tab has moved the focus to, so arriving from outside is
    // noticed here; the key-down would have gone to the element left behind.
    if (key === 'Tab' && layout.assistantFloats && layout.assistantShown) panes.setAssistantVisibility('auto');
  };
  // The case panel is only hidden while changes are shown, so its state survives the switch,
  // whereas DiffPanel is mounted anew each time. The key gives another project a fresh case panel,
  // and the workspaceId test holds the panel back until the workbench state belongs to the shown
  // project. `inert` keeps focus and pointer out of the section while the terminal covers it.
  return (
    <section
      className={showsChanges ? 'workbench has-no-case' : 'workbench'}
      aria-label={t('Workbench')}
      hidden={!workbenchOpen}
      inert={terminalCovers}
      onKeyUp={uncover}
    >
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

      <div ref={body} className={layout.treeFloats ? 'workbench-body has-floating-tree' : 'workbench-body'}>
        <OpenCaseContext value={cases.open}>
          <CaseDeskContext value={cases.desk}>
            {workspace && wasOpen && (
              <ProjectFolderTree
                ref={tree}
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
        </OpenCaseContext>
      </div>
    </section>
  );
}

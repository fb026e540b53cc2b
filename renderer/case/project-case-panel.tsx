/*
 * Draws one project's case: its header and details, banners for what failed, and a workspace with
 * graph, lists and open documents. The hook useProjectCase reads the case and runs requests on it,
 * the desk says which tab is chosen, and the view held here says what the lists of that tab show.
 * Lists, history and graph open documents through one handle that the workspace fills in.
 * Components that change the case hand the new record to take, and the panel draws from that. View
 * and tab are stored by project and case and come back when the case is taken.
 */
import { lazy, Suspense, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { Matter, OpenFileRef } from '../../common/case.ts';
import { changed } from '../../common/changed.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { GraphActivation } from '../settings/graph-activation.tsx';
import { SignedOutBanner } from '../settings/managed-account-settings.tsx';
import { useRequests } from '../ui/app-state.tsx';
import { copyWithoutStyles } from '../ui/copied-text.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { UnfoldSign } from '../ui/icons.tsx';
import { writeStorage, writeWindowStorage } from '../ui/page-storage.ts';
import { useChange } from '../ui/use-change.ts';
import { useHalfWritten } from '../ui/use-half-written.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { CaseTabs } from './case-tabs.tsx';
import { CaseDetailsForm } from './case-details.tsx';
import { useCaseDesk } from './case-desk.ts';
import type { DocumentOperations, OpenOptions } from './case-resource.ts';
import { initialView, readView, viewOfTab, type CaseView } from './case-view.ts';
import { CaseFileCollection, type CaseFileCollectionProps } from './collection/case-file-collection.tsx';
import { listedFiles } from './collection/case-files.ts';
import { FileVersionHistory } from './collection/file-version-history.tsx';
import { HandoffDialog } from './collection/handoff-dialog.tsx';
import { UnreadPapers } from './collection/unread-papers.tsx';
import { Workpapers } from './collection/workpapers.tsx';
import { ResourceWorkspace, roomForBoth } from './documents/resource-workspace.tsx';
import { onSecondClick } from './on-second-click.ts';
import { useOpenCase } from './open-case.ts';
import { PanelBanner } from './panel-banner.tsx';
import { openFromList, useAskedDocuments } from './use-asked-documents.ts';
import { useProjectCase } from './use-project-case.ts';

/**
 * The graph's code is fetched when it is first drawn. The wrapper is needed because lazy expects a
 * default export and the module has a named one.
 */
const CaseGraph = lazy(async () => ({ default: (await import('../case-graph/case-graph.tsx')).CaseGraph }));

export interface ProjectCasePanelProps {
  /** The panel is made anew for each. */
  workspace: WorkspaceRecord;
  /** It is seen and not covered; it keeps what it shows meanwhile. */
  active: boolean;
  /** The tabs of the case and the button that closes it stand outside, as in the workbench. */
  hideNavigation?: boolean;
}

/**
 * Both ids are needed: a project that is linked to another case must not get the view of the
 * former one.
 */
const viewKey = (workspaceId: string, caseId: string) => `case-view:${workspaceId}:${caseId}`;

/** The case of a project: its materials, its results, its graph and its open documents. */
export function ProjectCasePanel({ workspace, active, hideNavigation = true }: ProjectCasePanelProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { legal } = useRequests();
  const desk = useCaseDesk();
  const { tab, filesActive, navigationKey } = desk;
  const { failedImports, reportImport } = useOpenCase();
  const panel = useRef<HTMLElement>(null);
  // Empty until the workspace is drawn, which needs a case. Calls go through "?." and do nothing
  // before that.
  const documents = useRef<DocumentOperations>(null);
  const [view, setView] = useState(initialView);
  const [selected, setSelected] = useState<readonly string[]>([]);
  const [notice, setNotice] = useState('');
  const [detailsOpen, setDetailsOpen] = useState(false);
  const [handoffOpen, setHandoffOpen] = useState(false);
  // Keeps the graph in the page after its first visit, so that it isn't built anew at each change
  // of tab, and isn't loaded for those who don't open it.
  const [graphVisited, setGraphVisited] = useState(false);
  /** The tab and the step that the view belongs to. */
  const shown = useRef({ tab, navigationKey });

  const project = useProjectCase({
    workspace,
    isListed: active && !filesActive,
    shownList: `${tab}:${navigationKey}`,
    onTaken: (taken, isGraphAvailable) => {
      const stored = readView(viewKey(workspace.id, taken.id), isGraphAvailable);
      // Noted before the desk is told. When the desk then turns to the stored tab, the layout
      // effect below finds nothing new and leaves the restored view alone; otherwise it would
      // change the view and drop the selection.
      shown.current = { ...shown.current, tab: stored.tab };
      setView(stored.view);
      setSelected([]);
      desk.reportReady(workspace.id, { tab: stored.tab, graphAvailable: isGraphAvailable });
    },
    // What belongs to the former owner's case goes back to its start, open forms and the visited
    // graph included.
    onOwnerChanged: () => {
      setView(initialView);
      setSelected([]);
      setDetailsOpen(false);
      setHandoffOpen(false);
      setGraphVisited(false);
    },
  });
  const { matter, graphAvailable, busy, error, take, act, fail } = project;
  const caseId = matter?.id;
  /** What was typed into the case's details and isn't saved. */
  const details = useHalfWritten(`case-details:${caseId ?? ''}`);
  const hasTypedDetails = Object.keys(details.written).length > 0;
  // What was typed before a restart is there to be seen.
  useChange(details.isRead && caseId, () => hasTypedDetails && setDetailsOpen(true));
  const forgetDetails = () => details.write({ parties: null, position: null, objective: null });
  // Open files come before the graph: the tab may still be "graph" while they are shown.
  const graphActive = !filesActive && graphAvailable && tab === 'graph';
  // Setting state while drawing makes React draw again at once, before the children. The check for
  // the old value is what ends it after one round.
  if (graphActive && !graphVisited) setGraphVisited(true);

  // A layout effect, so that the new tab isn't painted with the view and the selection of the one
  // before.
  useLayoutEffect(() => {
    const { tab: before, navigationKey: stepBefore } = shown.current;
    // The effect also runs for each new record of the case, and the comparison keeps the view
    // through those. Without a case nothing is noted, so a change of tab made meanwhile is handled
    // when the case arrives. The step counts as well: the same tab with another navigationKey
    // passes too.
    if (!matter || (tab === before && navigationKey === stepBefore)) return;
    shown.current = { tab, navigationKey };
    const hasDocuments = matter.files?.some(({ role }) => role === 'document') ?? false;
    setView((held) => viewOfTab(held, before, tab, hasDocuments));
    // The selection refers to files of the list that was left; kept, it would act on files that
    // are no longer in sight.
    setSelected([]);
    documents.current?.browse();
  }, [matter, tab, navigationKey]);

  useEffect(() => {
    // Before there is a case, the view is only the initial one and has no key to be stored under.
    if (caseId === undefined) return;
    // The tab is stored with the view because both are restored together when the case is taken.
    const [key, shownView] = [viewKey(workspace.id, caseId), JSON.stringify({ ...view, tab })];
    writeWindowStorage(key, shownView);
    writeStorage(key, shownView);
  }, [workspace.id, caseId, view, tab]);

  useAskedDocuments({ panel, documents, caseId });

  // Changes are applied to the view as it is by then, so two that follow each other quickly both
  // count.
  const changeView = useStableCallback<Parameters<CaseFileCollectionProps['onView']>, void>((changes) =>
    setView((held) => changed<CaseView>(held, changes)),
  );
  const openFile = useStableCallback((ref: OpenFileRef, options?: OpenOptions) => {
    openFromList(panel.current, () => documents.current?.openFile(ref, options));
    // Whoever fills in the parties looks them up in the contract: what was typed stays in sight.
    if (!hasTypedDetails) setDetailsOpen(false);
  });
  // The first click opens the file without waiting for a possible second one, which then opens the
  // same file again with pin. A call that pins already has nothing to wait for.
  const openListed = useStableCallback((ref: OpenFileRef, options?: OpenOptions) => {
    openFile(ref, options);
    // The document may lie in the list's place before a double click is done.
    if (!options?.pin) onSecondClick(() => openFile(ref, { ...options, pin: true }));
  });
  const openSource = useStableCallback((anchorId: string) => documents.current?.openSource(anchorId));
  const previewNode = useStableCallback<Parameters<DocumentOperations['openNode']>, void>((node, options) => {
    // A document would cover the graph: a click shows the node's details below it, a double click opens the document.
    const isNarrow = (panel.current?.clientWidth ?? 0) < roomForBoth;
    // In a panel narrower than roomForBoth only a pinning call goes on. A panel that isn't there
    // counts as 0 wide, thus as narrow.
    if (isNarrow && !options?.pin) return;
    documents.current?.openNode(node, options);
  });
  const importFiles = useStableCallback((folder: boolean) =>
    act(async (id) => {
      // Clears what an earlier import of this case has reported, so that an old failure doesn't
      // stand beside a new attempt.
      reportImport(id);
      try {
        await (folder ? legal.importFiles(id, undefined, true) : legal.importFiles(id));
      } catch (reason) {
        // Caught here and filed under the case's id, not left to act: the reader may be at another
        // project by now and finds the message on coming back.
        reportImport(id, failureMessage(reason));
      }
      // Runs after a failed import too, since some of the files may have arrived before the
      // failure.
      return legal.syncFiles(id);
    }),
  );
  const openHandoff = useStableCallback(() => setHandoffOpen(true));
  const reportError = useStableCallback(fail);

  const tabStrip = !hideNavigation && <CaseTabs />;
  const lists = (of: Matter) => {
    const listed = listedFiles(of, tab, view);
    const isOfWorkpapers = tab === 'results' && view.resultsGroup === 'workpaper';
    // The notes of the case make room for the history of a workpaper that is asked for.
    const workpapersShown = isOfWorkpapers && !listed.some(({ id }) => id === view.historyFile);
    // Without a chosen file the history is that of the first one listed; with an empty list there
    // is no id, and none is passed on.
    const historyFile = view.historyFile ?? listed[0]?.id;
    // Among the workpapers with no history asked for, workpapersShown is true and the notes are
    // drawn. Once a listed workpaper is chosen it turns false, and the history takes their place.
    // Other groups of results have the history from the start, and materials only after a file was
    // chosen.
    const historyShown = !workpapersShown && (tab === 'results' || view.historyFile !== undefined);
    return (
      <CaseFileCollection
        matter={of}
        tab={tab}
        view={view}
        onView={changeView}
        selected={selected}
        onSelected={setSelected}
        busy={busy}
        onOpen={openListed}
        onImport={importFiles}
        onHandoff={openHandoff}
        onPrompt={desk.prompt}
        onError={reportError}
      >
        {historyShown && (
          <FileVersionHistory
            key={`${of.id}:${historyFile}`}
            matter={of}
            {...(historyFile !== undefined && { fileId: historyFile })}
            onOpen={openFile}
            onCompare={(left, right) =>
              openFromList(panel.current, () => documents.current?.openComparison(left, right))
            }
            onMatter={take}
          />
        )}
        {tab === 'materials' && <UnreadPapers workspaceId={workspace.id} matter={of} />}
        {workpapersShown && <Workpapers matter={of} onUpdate={take} onSource={openSource} onError={reportError} />}
      </CaseFileCollection>
    );
  };

  // A failed read counts as read, so that the line about loading doesn't stay beside the error.
  const isRead = matter !== undefined || error !== '';
  // Offered only to those who chose the graph and can't have it yet; open files are not covered by
  // it.
  const activationShown = isRead && tab === 'graph' && !filesActive && !graphAvailable;
  const failedImport = caseId === undefined ? undefined : failedImports[caseId];
  // While the activation is shown, the body of the case is hidden and not removed, so its
  // documents keep their state. The workspace has the case's id as its key: another case starts
  // with a new one, whereas a new record of the same case leaves open documents in place. Retry is
  // offered only while there is no case, since later errors stand above one that can still be
  // used.
  return (
    <section
      ref={panel}
      className="case-panel"
      aria-label={t('Case materials and results')}
      onCopy={({ nativeEvent }) => copyWithoutStyles(nativeEvent, { buttons: '.button' })}
    >
      {handoffOpen && matter && (
        <HandoffDialog
          matter={matter}
          initial={selected}
          onClose={() => setHandoffOpen(false)}
          onSaved={() => setNotice(t('Handoff package saved'))}
        />
      )}
      <header className="case-header">
        <button
          type="button"
          className="button is-quiet is-small"
          aria-expanded={detailsOpen}
          onClick={() => {
            setDetailsOpen(!detailsOpen);
            // Here detailsOpen is still the value from before the click, so this runs when the
            // form closes: closing it discards what was typed.
            if (detailsOpen) forgetDetails();
          }}
        >
          <span className="one-line">{workspace.name}</span>
          <UnfoldSign />
        </button>
        {!hideNavigation && (
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('Close case panel')}
            onClick={desk.close}
          >
            <span className="glyph">×</span>
          </button>
        )}
      </header>
      <SignedOutBanner />
      {error && (
        <PanelBanner
          message={error}
          onDismiss={project.dismiss}
          {...(!matter && { action: { label: t('Retry'), run: project.retry } })}
        />
      )}
      {failedImport && caseId !== undefined && (
        <PanelBanner message={failedImport} onDismiss={() => reportImport(caseId)} />
      )}
      {notice && <PanelBanner isNotice message={notice} onDismiss={() => setNotice('')} />}
      {detailsOpen && matter && (
        <CaseDetailsForm
          matter={matter}
          typed={details.written}
          onTyped={details.write}
          busy={busy}
          earlier={project.earlier}
          onSave={async (saved) => {
            const isSaved = await act(() => legal.updateProject(workspace.id, { matterId: matter.id, ...saved }));
            // After a failed save the typed text stays, so that it can be sent again.
            if (isSaved) forgetDetails();
          }}
          onLink={(id) => act(async () => legal.syncFiles((await legal.linkProject(workspace.id, id)).id))}
        />
      )}
      {activationShown && (
        <GraphActivation
          waiting={<p className="empty is-centred is-late">{l('加载办理图…', 'Loading case graph…')}</p>}
        />
      )}
      {matter ? (
        <div className="case-body" hidden={activationShown}>
          <ResourceWorkspace
            key={matter.id}
            ref={documents}
            matter={matter}
            workspaceId={workspace.id}
            active={active && !activationShown}
            filesActive={filesActive}
            graphActive={graphActive}
            graph={
              graphVisited && (
                <>
                  {tabStrip}
                  <Suspense fallback={<p className="empty is-late">{l('加载办理图…', 'Loading case graph…')}</p>}>
                    <CaseGraph
                      active={active && graphActive}
                      matter={matter}
                      onOpenFile={openFile}
                      onSource={openSource}
                      onPrompt={desk.prompt}
                      onPreviewNode={previewNode}
                    />
                  </Suspense>
                </>
              )
            }
            collection={
              <>
                {tabStrip}
                {lists(matter)}
              </>
            }
            legacy={view}
            onPrompt={desk.prompt}
            onMatter={take}
            onOpenResource={desk.openResource}
          />
        </div>
      ) : (
        !isRead && <p className="empty is-centred is-late">{t('Loading case materials…')}</p>
      )}
    </section>
  );
}

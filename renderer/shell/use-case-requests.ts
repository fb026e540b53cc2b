import { useEffect, useMemo, useState } from 'react';
import type { Matter } from '../../common/case.ts';
import type { CorvelaneApp } from '../../common/desktop-requests.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import type { CaseDesk, CaseFileRequest, CaseSourceRequest } from '../case/case-desk.ts';
import { caseSourceEvent, isCaseSourceId } from '../../common/markdown/citations.ts';
import { resolveCaseFile } from '../conversation/conversation-file-card.tsx';
import type { DiffFileRequest } from '../tools/diff-panel.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n } from '../ui/i18n.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { useWorkbench } from './use-workbench.ts';

interface CaseRequestsOptions {
  api: CorvelaneApp;
  selectedWorkspace: WorkspaceRecord | undefined;
  displayedWorkspaceId: string;
  workbench: ReturnType<typeof useWorkbench>;
  /** Uncovers the workbench, so that what was asked for is seen. */
  uncoverWorkbench: () => void;
  /** A file of the folder tree is shown. */
  onFileOpened: () => void;
  onFileError: (message: string) => void;
  onPrompt: (text: string) => void;
}

/** Files that the case panel can show, once it is there; all others are opened by the system. */
const shownInCasePanel = /^corvelane-file:|\.(?:pdf|docx|txt|md|csv|tsv|png|jpg|jpeg|xls|xlsx|pptx|doc)$/i;

/** What the conversation and the folder tree ask the workbench to show, and the case it shows them from. */
export function useCaseRequests(options: CaseRequestsOptions) {
  const { api, selectedWorkspace, displayedWorkspaceId, workbench, uncoverWorkbench, onFileError } = options;
  const { t } = useI18n();
  const [sourceRequest, setSourceRequest] = useState<CaseSourceRequest>();
  const [fileRequest, setFileRequest] = useState<CaseFileRequest>();
  const [diffRequest, setDiffRequest] = useState<DiffFileRequest>();
  const [held, setHeld] = useState<{ workspaceId: string; matter: Matter }>();
  const [revealed, setRevealed] = useState<{ workspaceId: string; path: string }>();
  const [failedImports, setFailedImports] = useState<CaseDesk['failedImports']>({});

  const ofDisplayed = <Request extends { workspaceId: string }>(request: Request | undefined) =>
    request?.workspaceId === displayedWorkspaceId ? request : undefined;

  const reportFailure = (file: string) => (error: unknown) => {
    onFileError(t('Could not open {file}: {reason}', { file, reason: t(failureMessage(error)) }));
  };

  const openSource = useStableCallback((event: Event) => {
    const id = event instanceof CustomEvent ? event.detail : undefined;
    if (!selectedWorkspace || !isCaseSourceId(id)) return;
    setSourceRequest({ id, workspaceId: selectedWorkspace.id });
    uncoverWorkbench();
    workbench.showFiles();
  });

  useEffect(() => {
    window.addEventListener(caseSourceEvent, openSource);
    return () => window.removeEventListener(caseSourceEvent, openSource);
  }, [openSource]);

  const reportMatter = useStableCallback((workspaceId: string, matter: Matter | undefined) => {
    if (workspaceId === displayedWorkspaceId) setHeld(matter && { workspaceId, matter });
  });
  const openFromTree = useStableCallback<Parameters<CaseDesk['openFromTree']>, void>(
    (path, { pin } = { pin: false }) => {
      setFileRequest({ path, workspaceId: displayedWorkspaceId, nonce: performance.now(), pin });
      workbench.selectModule('files');
      options.onFileOpened();
    },
  );
  const openResource = useStableCallback((path?: string) => {
    if (path !== undefined) setRevealed({ workspaceId: displayedWorkspaceId, path });
    if (workbench.module !== 'graph') workbench.selectModule('files');
  });
  const openOutside = useStableCallback((workspaceId: string, path: string) => {
    onFileError('');
    openWithSystem(api, workspaceId, path).catch(reportFailure(path));
  });
  const prompt = useStableCallback(options.onPrompt);

  const { caseTab, module, navigationRevision, selectModule, onCaseReady, close } = workbench;
  const shownSource = ofDisplayed(sourceRequest);
  const shownFile = ofDisplayed(fileRequest);
  const matter = ofDisplayed(held)?.matter;
  const revealedPath = ofDisplayed(revealed)?.path;
  const operations = useMemo(
    () => ({
      selectTab: selectModule,
      reportReady: onCaseReady,
      reportMatter,
      // Only the very request that was acted on is done with: a new one may have come meanwhile.
      consumeSource: (done: CaseSourceRequest) => setSourceRequest((now) => (now === done ? undefined : now)),
      consumeFile: (done: CaseFileRequest) => setFileRequest((now) => (now === done ? undefined : now)),
      reportImport: (caseId: string, failure = '') => setFailedImports((now) => ({ ...now, [caseId]: failure })),
      openResource,
      openFromTree,
      openOutside,
      close,
      prompt,
    }),
    [selectModule, onCaseReady, reportMatter, openResource, openFromTree, openOutside, close, prompt],
  );
  // The case views are drawn again when one of these is another, and not with each key typed beside them.
  const desk = useMemo<CaseDesk>(
    () => ({
      tab: caseTab,
      filesActive: module === 'files',
      navigationKey: navigationRevision,
      sourceRequest: shownSource,
      fileRequest: shownFile,
      matter,
      revealedPath,
      failedImports,
      ...operations,
    }),
    [caseTab, module, navigationRevision, shownSource, shownFile, matter, revealedPath, failedImports, operations],
  );

  return {
    desk,
    diffRequest,
    /** The same case after a change made outside the case panel. */
    updateMatter: (matter: Matter) =>
      setHeld((now) =>
        now?.workspaceId === displayedWorkspaceId && now.matter.id === matter.id ? { ...now, matter } : now,
      ),
    forgetCase: () => {
      setSourceRequest(undefined);
      setFileRequest(undefined);
      setHeld(undefined);
    },

    openWorkspaceFile: useStableCallback((path: string) => {
      if (!selectedWorkspace) return;
      if (workbench.isReady && shownInCasePanel.test(path)) {
        setSourceRequest(undefined);
        setFileRequest({ path, workspaceId: selectedWorkspace.id, nonce: Date.now() });
        uncoverWorkbench();
        workbench.showFiles();
      } else {
        openOutside(selectedWorkspace.id, path);
      }
    }),
    revealWorkspaceFile: useStableCallback((path: string) => {
      if (!selectedWorkspace) return;
      onFileError('');
      api.revealWorkspaceFile(selectedWorkspace.id, path).catch(reportFailure(path));
    }),
    viewFileInDiff: useStableCallback((path: string) => {
      uncoverWorkbench();
      workbench.selectModule('changes');
      setDiffRequest({ path, nonce: Date.now() });
    }),
  };
}

/** In the program that the system has for it. A link names one version of a case file, which only the case knows. */
async function openWithSystem(api: CorvelaneApp, workspaceId: string, path: string): Promise<void> {
  if (!path.startsWith('corvelane-file:')) {
    await api.openWorkspaceFile(workspaceId, path);
    return;
  }
  const { id, ref } = await resolveCaseFile(workspaceId, path);
  await window.legalApp?.openFile(id, ref, 'default');
}

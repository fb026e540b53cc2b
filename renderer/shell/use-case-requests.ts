import { useEffect, useMemo, useState } from 'react';
import type { WorkspaceRecord } from '../../common/state.ts';
import { formatOf, isMaterial } from '../../common/file-formats.ts';
import { caseSourceEvent, fileScheme, isCaseSourceId } from '../../common/links.ts';
import type { CaseDesk } from '../case/case-desk.ts';
import { isFromElsewhere, pathInProject } from '../case/documents/find-resource.ts';
import { useHeldCase } from '../case/open-case.ts';
import { resolveCaseFile } from '../conversation/conversation-file-card.tsx';
import type { DiffFileRequest } from '../tools/diff-panel.tsx';
import { useRequests, type Requests } from '../ui/app-state.tsx';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n } from '../ui/i18n.tsx';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import type { useWorkbench } from './use-workbench.ts';

interface CaseRequestsOptions {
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
const isShownInCasePanel = (path: string) => path.startsWith(fileScheme) || isMaterial(formatOf(path));

/** The open case, and the ways to it: what the conversation and the folder tree ask for is noted there and uncovered. */
export function useCaseRequests(options: CaseRequestsOptions) {
  const { selectedWorkspace, displayedWorkspaceId, workbench, uncoverWorkbench, onFileError } = options;
  const { t } = useI18n();
  const requests = useRequests();
  const open = useHeldCase(displayedWorkspaceId);
  const [diffRequest, setDiffRequest] = useState<DiffFileRequest>();

  const reportFailure = (file: string) => (error: unknown) => {
    onFileError(t('Could not open {file}: {reason}', { file, reason: t(failureMessage(error)) }));
  };

  const openSource = useStableCallback((event: Event) => {
    const id = event instanceof CustomEvent ? event.detail : undefined;
    if (!selectedWorkspace || !isCaseSourceId(id)) return;
    open.ask({ source: { id, workspaceId: selectedWorkspace.id } });
    uncoverWorkbench();
    workbench.showFiles();
  });
  useEffect(() => {
    window.addEventListener(caseSourceEvent, openSource);
    return () => window.removeEventListener(caseSourceEvent, openSource);
  }, [openSource]);

  const openFromTree = useStableCallback<Parameters<CaseDesk['openFromTree']>, void>(
    (path, { pin } = { pin: false }) => {
      open.ask({ file: { path, workspaceId: displayedWorkspaceId, nonce: performance.now(), pin } });
      workbench.selectModule('files');
      options.onFileOpened();
    },
  );
  const openResource = useStableCallback((path?: string) => {
    if (path !== undefined) open.reveal(displayedWorkspaceId, path);
    if (workbench.module !== 'graph') workbench.selectModule('files');
  });
  const openOutside = useStableCallback((workspaceId: string, path: string) => {
    onFileError('');
    const folder = selectedWorkspace?.id === workspaceId ? selectedWorkspace.path : undefined;
    const isOfCase = path.startsWith(fileScheme) || isFromElsewhere(pathInProject(folder, path));
    openWithSystem(requests, workspaceId, path, isOfCase).catch(reportFailure(path));
  });
  const prompt = useStableCallback(options.onPrompt);

  const { caseTab: tab, module, navigationRevision, selectModule, onCaseReady, close } = workbench;
  // The case views are drawn again when one of these is another, and not with each key typed beside them.
  const desk = useMemo<CaseDesk>(
    () => ({
      tab,
      filesActive: module === 'files',
      navigationKey: navigationRevision,
      selectTab: selectModule,
      reportReady: onCaseReady,
      openResource,
      openFromTree,
      openOutside,
      close,
      prompt,
    }),
    [
      tab,
      module,
      navigationRevision,
      selectModule,
      onCaseReady,
      openResource,
      openFromTree,
      openOutside,
      close,
      prompt,
    ],
  );

  return {
    desk,
    open,
    diffRequest,

    openWorkspaceFile: useStableCallback((path: string) => {
      if (!selectedWorkspace) return;
      if (workbench.isReady && isShownInCasePanel(path)) {
        open.ask({ file: { path, workspaceId: selectedWorkspace.id, nonce: Date.now() } });
        uncoverWorkbench();
        workbench.showFiles();
      } else {
        openOutside(selectedWorkspace.id, path);
      }
    }),
    revealWorkspaceFile: useStableCallback((path: string) => {
      if (!selectedWorkspace) return;
      onFileError('');
      requests.app.revealWorkspaceFile(selectedWorkspace.id, path).catch(reportFailure(path));
    }),
    viewFileInDiff: useStableCallback((path: string) => {
      uncoverWorkbench();
      workbench.selectModule('changes');
      setDiffRequest({ path, nonce: Date.now() });
    }),
  };
}

/**
 * In the program that the system has for it. A link names one version of a case file, which only the case knows. So does it
 * know what the lawyer has attached from another folder.
 */
async function openWithSystem(
  { app, legal }: Requests,
  workspaceId: string,
  path: string,
  isOfCase: boolean,
): Promise<void> {
  if (!isOfCase) {
    await app.openWorkspaceFile(workspaceId, path);
    return;
  }
  const { id, ref } = await resolveCaseFile(legal, workspaceId, path);
  await legal.openFile(id, ref, 'default');
}

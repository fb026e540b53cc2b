import type {
  EditFileResult,
  ExecutionPolicy,
  FactKind,
  FileHistory,
  FilePreview,
  FileRef,
  GraphActivationStatus,
  HistoricalReference,
  LegalBootstrap,
  MaterialCategory,
  FileDetails,
  Matter,
  MatterSummary,
  OpenFileRef,
  ProjectEntryMovedEvent,
  ProjectEntryMutation,
  RestorePreview,
  RestoreResult,
  SourcePreview,
  WorkpaperInput,
} from '../case.ts';
import type {
  CaseCommit,
  CaseGraphChangeRequest,
  CaseGraphDiff,
  CaseGraphGrantRequest,
  CaseGraphLayout,
  CaseGraphNode,
  CaseGraphQuery,
  CaseGraphRestoreRequest,
  CaseGraphSnapshot,
  CaseGraphTrace,
  Grant,
} from '../graph-records.ts';
import type { FileApplication } from '../workspace-files.ts';
import {
  type Asking,
  event,
  type PageRequest,
  type Payloads,
  reply,
  type Requests,
  type Subscribing,
} from './request.ts';

/**
 * What a request does to the case side. Account actions are heard always, the others only while no account is
 * switched; a switch waits for those that may write.
 */
export type CaseAccess = 'account' | 'reading' | 'writing';

interface CaseRequest<Ask> extends PageRequest<Ask, 'reply'> {
  readonly access: CaseAccess;
}

const accountAction = <Ask>(most?: number): CaseRequest<Ask> => ({ ...reply(most), access: 'account' });
const reading = <Ask>(most?: number): CaseRequest<Ask> => ({ ...reply(most), access: 'reading' });
const writing = <Ask>(most?: number): CaseRequest<Ask> => ({ ...reply(most), access: 'writing' });

/** What a node of the graph was selected for. */
export interface SelectionMade {
  /** Empty where the next message begins one. */
  readonly conversation: string;
  /** In milliseconds: each choice holds once, also when it falls on the same node again. */
  readonly at: number;
}

/** Every request a page can make about cases. The first argument is the case's id unless it says otherwise. */
export const caseRequests = {
  /** `passage` is the id of the one in which the quotation was marked: its words may stand in others, too. */
  editFile:
    writing<(id: string, ref: OpenFileRef, quote: string, replacement: string, passage?: string) => EditFileResult>(),
  /** Puts what a version beside the file has changed into the current one. */
  applyWaiting: writing<(id: string, ref: FileRef) => EditFileResult>(),
  fileHistory: reading<(id: string, filter?: { fileId?: string; sessionId?: string }) => FileHistory>(),
  previewFileRestore: writing<(id: string, ref: FileRef) => RestorePreview>(),
  previewOrganizationUndo: writing<(id: string, taskId: string) => RestorePreview>(),
  applyFileRestore: writing<(id: string, token: string, fileIds: readonly string[]) => RestoreResult>(),
  mutateProjectEntry: writing<(workspaceId: string, mutation: ProjectEntryMutation) => Matter>(),
  syncFiles: writing<(id: string) => Matter>(),
  resolveFile: writing<(id: string, path: string) => FileRef>(),
  previewFile: reading<(id: string, ref: OpenFileRef) => FilePreview>(),
  updateFile: writing<(id: string, fileId: string, changes: FileDetails) => Matter>(),
  reviewFile: writing<(id: string, ref: OpenFileRef, action: 'review' | 'deliver') => Matter>(),
  openFile: writing<(id: string, ref: OpenFileRef, applicationId?: string) => void>(),
  fileApplications: reading<(id: string, ref: OpenFileRef) => readonly FileApplication[]>(),
  revealFile: writing<(id: string, ref: OpenFileRef) => void>(),
  copyFile: writing<(id: string, ref: OpenFileRef) => string | null>(),
  exportHandoff: writing<(id: string, refs: readonly OpenFileRef[]) => string | null>(),
  saveWorkpaper: writing<(id: string, input: WorkpaperInput) => Matter>(),
  resolveHistoricalReference:
    reading<(id: string, reference: FileRef | { anchorId: string }) => HistoricalReference>(2),

  graphAvailable: reading<() => boolean>(0),
  graphSnapshot:
    reading<(id: string, commit?: number, rootNodeId?: string, query?: CaseGraphQuery) => CaseGraphSnapshot>(),
  graphNode: reading<(id: string, nodeId: string, revisionId?: string) => CaseGraphNode>(),
  graphTraceSources: reading<(id: string, nodeId: string, revisionId?: string) => CaseGraphTrace>(),
  /** The newest first. */
  graphHistory: reading<(id: string) => readonly CaseCommit[]>(),
  graphChange: writing<(id: string, request: CaseGraphChangeRequest) => CaseGraphSnapshot>(),
  graphDiff: reading<(id: string, from: number, to: number) => CaseGraphDiff>(),
  graphRestore: writing<(id: string, request: CaseGraphRestoreRequest) => CaseGraphSnapshot>(),
  graphGetLayout: reading<(id: string) => CaseGraphLayout>(),
  /** With `moved`, the places of all other cards stay as they are stored. `made` is absent while the graph isn't in view. */
  graphSaveLayout:
    writing<(id: string, layout: CaseGraphLayout, moved?: readonly string[], made?: SelectionMade) => void>(),
  /** Those that are still in force. */
  graphGrants: reading<(id: string) => readonly Grant[]>(),
  graphGrant: writing<(id: string, request: CaseGraphGrantRequest) => Grant>(),
  graphRevokeGrant: writing<(id: string, grantId: string) => void>(),
  graphGenerateFlow: writing<(id: string, instruction: string) => CaseGraphSnapshot>(),
  /** Stops what a model does on the case by itself, such as a plan. */
  cancel: writing<(id: string) => Matter>(),
  getGraphActivationStatus: accountAction<() => GraphActivationStatus>(0),
  enableCaseGraph: accountAction<() => GraphActivationStatus>(0),
  restartForGraphActivation: accountAction<() => void>(0),

  setExecutionPolicy: writing<(id: string, policy: Pick<ExecutionPolicy, 'mode' | 'commandPermission'>) => Matter>(),
  approveExecutionStage: writing<(id: string, stageId: string) => Matter>(),

  bootstrap: accountAction<() => LegalBootstrap>(),
  project: writing<(workspaceId: string) => Matter>(),
  linkProject: writing<(workspaceId: string, matterId: string) => Matter>(),
  updateProject:
    writing<
      (
        workspaceId: string,
        input: { matterId?: string; parties?: string; position: string; objective: string },
      ) => Matter
    >(),
  list: reading<() => readonly MatterSummary[]>(),
  get: reading<(id: string) => Matter>(),
  importFiles: writing<(id: string, paths?: readonly string[], folder?: boolean) => Matter>(),
  retryDocument: writing<(id: string, documentId: string) => Matter>(),
  updateFact: writing<(id: string, factId: string, text: string, kind: FactKind) => Matter>(),
  exportArtifact: writing<(id: string, artifactId: string, format: 'docx' | 'pdf') => string | null>(),
  /** Prints a version as the window draws it. */
  printVersion: writing<(id: string, ref: FileRef, html: string) => string | null>(),

  beginBrowserLogin: accountAction<(accountId?: string) => LegalBootstrap>(),
  cancelBrowserLogin: accountAction<() => LegalBootstrap>(),
  openUserCenter: accountAction<() => void>(),
  logout: accountAction<() => LegalBootstrap>(),
  logoutAll: accountAction<() => LegalBootstrap>(),
  switchAccount: accountAction<(accountId: string) => LegalBootstrap>(),
  removeAccount: accountAction<(accountId: string) => LegalBootstrap>(),
  refreshAccount: accountAction<() => LegalBootstrap>(),

  // For callers outside the windows, which rely on them: no window asks these.
  create: writing<(input: { name: string; position: string; objective: string }) => Matter>(),
  demo: writing<(variant: 'complete' | 'missing' | 'conflict') => Matter>(),
  categorizeDocument: writing<(id: string, documentId: string, category: MaterialCategory) => Matter>(),
  source: reading<(id: string, anchorId: string) => SourcePreview>(),
  saveArtifact: writing<(id: string, artifactId: string, body: string, reviewed: boolean) => Matter>(),
  run: writing<(id: string, kind: 'analyze' | 'draft', instruction: string) => Matter>(),
  rewrite: writing<(id: string, artifactId: string, start: number, end: number, instruction: string) => Matter>(),
};

export const caseEvents = {
  onChanged: event<Matter>(),
  /** Comes at every managed prompt too: only another owner makes what is shown somebody else's. */
  onAccountChanged: event<{ ownerChanged: boolean }>(),
  onProjectEntryMoved: event<ProjectEntryMovedEvent>(),
  onGraphActivationChanged: event<GraphActivationStatus>(),
};

export type CaseRequests = Requests<typeof caseRequests>;
export type CaseEvents = Payloads<typeof caseEvents>;

/** The object through which a page asks the main process about cases. */
export type LegalApp = Asking<typeof caseRequests> & Subscribing<typeof caseEvents>;

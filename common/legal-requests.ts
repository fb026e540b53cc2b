/*
 * Sets down what a page can ask the main process about cases and what it is told unasked, as two
 * interfaces that exist for the compiler and two tables that exist at run time. Each table is
 * checked against the keys of its interface, so a request or event added to one side alone doesn't
 * compile. LegalApp joins both interfaces into the object that a page calls, through the mapped
 * types of desktop-requests.ts. Nothing is carried out here: the signatures bind callers at
 * compile time, while the tables hold argument limits and event names.
 */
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
  CaseFile,
  Matter,
  MatterSummary,
  OpenFileRef,
  ProjectEntryMovedEvent,
  ProjectEntryMutation,
  RestorePreview,
  RestoreResult,
  SourcePreview,
  WorkpaperInput,
} from './case.ts';
import type { Asked, Subscriptions } from './desktop-requests.ts';
import type { FileApplication } from './workspace-files.ts';

/** Every request a page can make about cases. The first argument is the case's id unless it says otherwise. */
export interface LegalRequests {
  /**
   * The place is given by its words, not by a position as in `rewrite`.
   */
  editFile(id: string, ref: OpenFileRef, quote: string, replacement: string): EditFileResult;
  fileHistory(id: string, filter?: { fileId?: string; sessionId?: string }): FileHistory;
  previewFileRestore(id: string, ref: FileRef): RestorePreview;
  previewOrganizationUndo(id: string, taskId: string): RestorePreview;
  /**
   * Takes a token and file ids instead of a FileRef, so the call itself doesn't say which version
   * is restored.
   */
  applyFileRestore(id: string, token: string, fileIds: readonly string[]): RestoreResult;
  /**
   * The first id is a workspace's here, though the answer is a Matter. Both ids are plain strings,
   * so the compiler doesn't notice a mix-up.
   */
  mutateProjectEntry(workspaceId: string, mutation: ProjectEntryMutation): Matter;
  syncFiles(id: string): Matter;
  resolveFile(id: string, path: string): FileRef;
  previewFile(id: string, ref: OpenFileRef): FilePreview;
  /**
   * Any subset of these four fields may be sent. Pick and Partial bind the caller at compile time
   * and strip nothing from an object at run time.
   */
  updateFile(
    id: string,
    fileId: string,
    changes: Partial<Pick<CaseFile, 'role' | 'category' | 'source' | 'batch'>>,
  ): Matter;
  reviewFile(id: string, ref: OpenFileRef, action: 'review' | 'deliver'): Matter;
  openFile(id: string, ref: OpenFileRef, applicationId?: string): void;
  fileApplications(id: string, ref: OpenFileRef): readonly FileApplication[];
  revealFile(id: string, ref: OpenFileRef): void;
  /**
   * Null is a regular answer here, as for `exportHandoff` and `exportArtifact`, so callers have to
   * allow for it.
   */
  copyFile(id: string, ref: OpenFileRef): string | null;
  exportHandoff(id: string, refs: readonly FileRef[]): string | null;
  saveWorkpaper(id: string, input: WorkpaperInput): Matter;
  /**
   * Takes a file's version or a passage's id. The table below caps it at two arguments, which are
   * the two declared here.
   */
  resolveHistoricalReference(id: string, reference: FileRef | { anchorId: string }): HistoricalReference;

  // The graph's records are declared with the graph; until then its requests pass values through unread.
  graphAvailable(): boolean;
  /**
   * With `unknown[]` the compiler accepts any further arguments, and "all" in the table puts no
   * limit on their number.
   */
  graphSnapshot(id: string, ...rest: unknown[]): unknown;
  graphNode(id: string, ...rest: unknown[]): unknown;
  graphTraceSources(id: string, ...rest: unknown[]): unknown;
  graphHistory(id: string): unknown;
  /**
   * Typed as unknown, so a request without the `expectedCaseCommit` of CaseGraphChangeRequest
   * still compiles.
   */
  graphChange(id: string, request: unknown): unknown;
  /**
   * Both are plain numbers, so swapping them compiles too.
   */
  graphDiff(id: string, from: number, to: number): unknown;
  graphRestore(id: string, request: unknown): unknown;
  graphGetLayout(id: string): unknown;
  graphSaveLayout(id: string, layout: unknown): void;
  graphGrants(id: string): unknown;
  graphGrant(id: string, request: unknown): unknown;
  graphRevokeGrant(id: string, grantId: string): void;
  graphGenerateFlow(id: string, instruction: string): unknown;
  getGraphActivationStatus(): GraphActivationStatus;
  enableCaseGraph(): GraphActivationStatus;
  /**
   * Its limit in the table is 0: a click event that a button hands to it is not sent along.
   */
  restartForGraphActivation(): void;

  setExecutionPolicy(id: string, policy: Pick<ExecutionPolicy, 'mode' | 'commandPermission'>): Matter;
  approveExecutionStage(id: string, stageId: string): Matter;

  bootstrap(): LegalBootstrap;
  project(workspaceId: string): Matter;
  /**
   * Workspace first, then case: two strings that the compiler can't tell apart.
   */
  linkProject(workspaceId: string, matterId: string): Matter;
  /**
   * `position` and `objective` are required even when just the parties change.
   */
  updateProject(
    workspaceId: string,
    input: { matterId?: string; parties?: string; position: string; objective: string },
  ): Matter;
  list(): readonly MatterSummary[];
  create(input: { name: string; position: string; objective: string }): Matter;
  demo(variant: 'complete' | 'missing' | 'conflict'): Matter;
  get(id: string): Matter;
  /**
   * To set `folder` without paths, pass undefined in their place, as in importFiles(id, undefined,
   * true).
   */
  importFiles(id: string, paths?: readonly string[], folder?: boolean): Matter;
  retryDocument(id: string, documentId: string): Matter;
  categorizeDocument(id: string, documentId: string, category: MaterialCategory): Matter;
  source(id: string, anchorId: string): SourcePreview;
  updateFact(id: string, factId: string, text: string, kind: FactKind): Matter;
  saveArtifact(id: string, artifactId: string, body: string, reviewed: boolean): Matter;
  run(id: string, kind: 'analyze' | 'draft', instruction: string): Matter;
  cancel(id: string): Matter;
  exportArtifact(id: string, artifactId: string, format: 'docx' | 'pdf'): string | null;
  rewrite(id: string, artifactId: string, start: number, end: number, instruction: string): Matter;

  /**
   * Answers with the same type as `bootstrap`, so a page can take in the result of either in one
   * way.
   */
  beginBrowserLogin(accountId?: string): LegalBootstrap;
  cancelBrowserLogin(): LegalBootstrap;
  openUserCenter(): void;
  logout(): LegalBootstrap;
  logoutAll(): LegalBootstrap;
  switchAccount(accountId: string): LegalBootstrap;
  removeAccount(accountId: string): LegalBootstrap;
  refreshAccount(): LegalBootstrap;
}

/** How many arguments a request sends at most; "all" passes on whatever the page gives. */
export const legalRequests = {
  editFile: 'all',
  fileHistory: 'all',
  previewFileRestore: 'all',
  previewOrganizationUndo: 'all',
  applyFileRestore: 'all',
  mutateProjectEntry: 'all',
  syncFiles: 'all',
  resolveFile: 'all',
  previewFile: 'all',
  updateFile: 'all',
  reviewFile: 'all',
  openFile: 'all',
  fileApplications: 'all',
  revealFile: 'all',
  copyFile: 'all',
  exportHandoff: 'all',
  saveWorkpaper: 'all',
  resolveHistoricalReference: 2,
  graphAvailable: 0,
  graphSnapshot: 'all',
  graphNode: 'all',
  graphTraceSources: 'all',
  graphHistory: 'all',
  graphChange: 'all',
  graphDiff: 'all',
  graphRestore: 'all',
  graphGetLayout: 'all',
  graphSaveLayout: 'all',
  graphGrants: 'all',
  graphGrant: 'all',
  graphRevokeGrant: 'all',
  graphGenerateFlow: 'all',
  getGraphActivationStatus: 0,
  enableCaseGraph: 0,
  restartForGraphActivation: 0,
  setExecutionPolicy: 'all',
  approveExecutionStage: 'all',
  bootstrap: 'all',
  project: 'all',
  linkProject: 'all',
  updateProject: 'all',
  list: 'all',
  create: 'all',
  demo: 'all',
  get: 'all',
  importFiles: 'all',
  retryDocument: 'all',
  categorizeDocument: 'all',
  source: 'all',
  updateFact: 'all',
  saveArtifact: 'all',
  run: 'all',
  cancel: 'all',
  exportArtifact: 'all',
  rewrite: 'all',
  beginBrowserLogin: 'all',
  cancelBrowserLogin: 'all',
  openUserCenter: 'all',
  logout: 'all',
  logoutAll: 'all',
  switchAccount: 'all',
  removeAccount: 'all',
  refreshAccount: 'all',
} as const satisfies Record<keyof LegalRequests, number | 'all'>;

/**
 * The keys are the names a page subscribes by, the types what a listener is given.
 */
export interface LegalEvents {
  onChanged: Matter;
  /**
   * Carries nothing, so a listener that needs the account's state has to ask for it.
   */
  onAccountChanged: void;
  onProjectEntryMoved: ProjectEntryMovedEvent;
  onGraphActivationChanged: GraphActivationStatus;
}

/**
 * The values are the names of the events at run time. `as const` keeps them as literal types, and
 * `satisfies` checks the keys without widening them to string.
 */
export const legalEvents = {
  onChanged: 'changed',
  onAccountChanged: 'account-changed',
  onProjectEntryMoved: 'project-entry-moved',
  onGraphActivationChanged: 'graph-activation-changed',
} as const satisfies Record<keyof LegalEvents, string>;

/** The object through which a page asks the main process about cases. */
export type LegalApp = Asked<LegalRequests> & Subscriptions<LegalEvents>;

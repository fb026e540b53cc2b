import type { CitedSentence } from './cited-sentences.ts';

/** The record of a case: its materials and their versions, the passages that answers cite, and what was made of them. */

/** Who changes a case: carried by every change and kept in the case's history. */
export interface Actor {
  kind: 'human' | 'agent' | 'system';
  id: string;
  /** The owner of the cases that the actor works on. */
  accountId?: string;
  /** The thread or run an agent acts in. */
  sessionId?: string;
}

/** One exact version of one case file; written `corvelane-file:<fileId>:<versionId>` in texts and links. */
export interface FileRef {
  fileId: string;
  versionId: string;
}

/** A reference whose missing version means the file's current one. */
export type OpenFileRef = { fileId: string; versionId?: string };

/** One passage of a document, the thing a citation points at. */
export interface Anchor {
  /** `<documentId>-<ordinal>` */
  id: string;
  documentId: string;
  ordinal: number;
  text: string;
  label: string;
  page?: number;
  /** Where it stands in a table. Rows are numbered through the whole document. */
  cell?: { row: number; column: number };
  /** Of a Word document: the tracked changes in it that nobody has accepted, in words. The text has them already. */
  redline?: string;
}

export type MaterialCategory = 'evidence' | 'reference' | 'template';

export interface DocumentRecord {
  id: string;
  fileId?: string;
  name: string;
  sourcePath?: string;
  hash: string;
  format: string;
  status: 'processing' | 'ready' | 'failed' | 'needs-ocr';
  importedAt: string;
  /** Never changed, only replaced as a whole: all copies of the record share the list. */
  anchors: readonly Anchor[];
  error?: string;
  /** Of a Word document: how many stand in its text, which nobody has read. */
  pictures?: number;
  /** Where a model is that recognises a scan now. Windows are told of it; the record doesn't keep it. */
  recognising?: { page: number; left: number };
  category?: MaterialCategory;
  batch?: string;
}

export type FactKind = 'record' | 'statement' | 'inference' | 'confirmed';

export interface FactRecord {
  id: string;
  text: string;
  kind: FactKind;
  date?: string;
  sources: string[];
  history: { text: string; kind: FactKind; changedAt: string }[];
  /** The lawyer has put it away in the case graph: it counts for nobody any more. */
  archived?: true;
}

export type ArtifactKind = 'analysis' | 'timeline' | 'evidence' | 'questions' | 'draft';

/**
 * Papers for the court, the other side or the client: they show nothing of what they rest on, since that may be what the
 * client has told in confidence. The others stay with the lawyer.
 */
export function isForOthers({ kind }: { kind: ArtifactKind }): boolean {
  return kind === 'draft' || kind === 'evidence';
}

/** One version of a result; versions of one result share `fileId`. */
export interface ArtifactRecord {
  id: string;
  fileId?: string;
  parentId?: string;
  kind: ArtifactKind;
  title: string;
  body: string;
  status: 'draft' | 'reviewed';
  createdAt: string;
  reviewedAt?: string;
  basedOnRevision: number;
}

export interface RunRecord {
  id: string;
  kind: 'analyze' | 'draft' | 'rewrite';
  instruction: string;
  status: 'running' | 'completed' | 'failed' | 'cancelled' | 'waiting';
  startedAt: string;
  finishedAt?: string;
  error?: string;
  sessionFile?: string;
  events: { at: string; kind: string; text: string }[];
}

/** `user` is a change that the lawyer made in this program, `external` one that was found in the folder. */
export type FileVersionOrigin = 'received' | 'external' | 'agent' | 'user' | 'legacy' | 'restored';

export interface FileVersion {
  id: string;
  /** Equal to `id`. */
  documentId: string;
  hash: string;
  createdAt: string;
  origin: FileVersionOrigin;
  /** The passages that the version rests on. */
  sources?: string[];
  /** Which sentence rests on what, where the text of no result tells it. */
  sentences?: readonly CitedSentence[];
  artifactId?: string;
  /** The version that was edited, here or in the folder. A draft names its forerunner itself (`ArtifactRecord.parentId`). */
  madeFrom?: string;
  /** Kept beside the working file, which somebody had changed or open. Such a version is never the current one. */
  conflict?: boolean;
  reviewedAt?: string;
  reviewedRevision?: number;
  deliveredAt?: string;
  restoredFromVersionId?: string;
}

export type CaseFileRole = 'material' | 'workpaper' | 'document';

/** What people note of a file, and what of one of its versions: nobody else has to list it. */
export const fileNotes = ['category', 'source', 'batch'] as const satisfies readonly (keyof CaseFile)[];
export const versionMarks = [
  'reviewedAt',
  'reviewedRevision',
  'deliveredAt',
] as const satisfies readonly (keyof FileVersion)[];

export type FileNotes = Partial<Pick<CaseFile, (typeof fileNotes)[number]>>;
/** What a lawyer can change of a file. */
export type FileDetails = Partial<Pick<CaseFile, 'role'>> & FileNotes;

/** What was last seen of a working file. */
export interface Observation {
  size: number;
  mtimeMs: number;
  ctimeMs: number;
  /** Tells the file itself from every other one, also after it was renamed or changed. Not every drive has that. */
  identity?: string;
}

export interface CaseFile {
  id: string;
  name: string;
  relativePath?: string;
  role: CaseFileRole;
  category?: MaterialCategory;
  source?: string;
  batch?: string;
  importedFrom?: string;
  currentVersionId: string;
  versions: FileVersion[];
  missing?: boolean;
  observed?: Observation;
}

export interface WorkpaperRecord {
  id: string;
  kind: 'timeline' | 'evidence' | 'clause' | 'diligence' | 'question';
  status: 'open' | 'received' | 'confirmed';
  text: string;
  notes: string;
  sources: string[];
  history: { text: string; notes: string; status: WorkpaperRecord['status']; at: string }[];
  /** As of a fact. */
  archived?: true;
}

export type WorkpaperInput = Omit<WorkpaperRecord, 'id' | 'history' | 'archived'> & { id?: string };

export interface HandoffRecord {
  id: string;
  createdAt: string;
  files: FileRef[];
}

export interface ExecutionPolicy {
  mode: 'yolo' | 'collaborative';
  commandPermission: 'any' | 'read-only';
  revision: number;
  activeStage?: { id: string; title: string };
  pendingStage?: { id: string; title: string; requestedBy: string; requestedAt: string };
}

export function currentVersion(file: CaseFile): FileVersion | undefined {
  return file.versions.find(({ id }) => id === file.currentVersionId);
}

/** The case's policy; one that nobody has set lets agents work freely. */
export function executionPolicy(matter: Pick<Matter, 'executionPolicy'>): ExecutionPolicy {
  return matter.executionPolicy ?? { mode: 'yolo', commandPermission: 'any', revision: 0 };
}

/** A version that the case folder is still to get, or what became of it. */
export interface GraphPublication {
  id: string;
  fileId: string;
  versionId: string;
  relativePath: string;
  status: 'pending' | 'synced' | 'conflict' | 'cancelled' | 'failed';
  error?: string;
}

/** The versions that the case folder is still to get. */
export function ordersOf({ graphPublications = [] }: Pick<Matter, 'graphPublications'>): readonly GraphPublication[] {
  return graphPublications.filter(({ status }) => status === 'pending' || status === 'failed');
}

export interface Matter {
  schemaVersion: 1;
  id: string;
  name: string;
  position: string;
  objective: string;
  synthetic: boolean;
  revision: number;
  createdAt: string;
  updatedAt: string;
  documents: DocumentRecord[];
  facts: FactRecord[];
  artifacts: ArtifactRecord[];
  runs: RunRecord[];
  parties?: string;
  projectPath?: string;
  /** The case folder itself, under whatever name and in whatever place. */
  folderId?: string;
  /** Where it lay before it was renamed or moved. */
  formerFolders?: string[];
  files?: CaseFile[];
  workpapers?: WorkpaperRecord[];
  handoffs?: HandoffRecord[];
  executionPolicy?: ExecutionPolicy;
  graphPublications?: GraphPublication[];
  /** The newest reader that has read all documents. */
  reader?: number;
}

export interface MatterSummary {
  id: string;
  name: string;
  position: string;
  updatedAt: string;
  documents: number;
  artifacts: number;
  synthetic: boolean;
  /** It has no folder, or one that is gone, so that a project can take it over. */
  isFree?: boolean;
}

export interface FilePreview {
  file: CaseFile;
  version: FileVersion;
  document: DocumentRecord;
  /** Base64. */
  data: string;
}

export interface HistoricalReference {
  matterId: string;
  matterName: string;
  fileName: string;
  ref: FileRef;
  anchor?: Anchor;
}

export interface SourcePreview {
  document: DocumentRecord;
  anchor: Anchor;
  /** A data address of the page or image that holds the passage. */
  preview?: string;
}

export interface EditFileResult {
  fileId: string;
  versionId: string;
  conflict: boolean;
  message: string;
}

export interface ProjectEntryMutation {
  operation: 'create-file' | 'create-directory' | 'trash' | 'move';
  path: string;
  toPath?: string;
}

export interface ProjectEntryMovedEvent {
  workspaceId: string;
  matterId: string;
  fromPath: string;
  toPath: string;
}

export interface OrganizationChange {
  id: string;
  fileId: string;
  versionId: string;
  hash: string;
  fromPath: string;
  toPath: string;
  stagingPath: string;
  status: 'pending' | 'completed' | 'failed' | 'conflict';
  published?: boolean;
  error?: string;
}

export interface OrganizationTask {
  id: string;
  title: string;
  sessionId?: string;
  runId?: string;
  origin: string;
  createdAt: string;
  completedAt?: string;
  status: 'running' | 'completed' | 'partial' | 'failed' | 'cancelled';
  changes: OrganizationChange[];
  createdDirectories: string[];
  gitBefore?: string;
  gitAfter?: string;
  undoOf?: string;
}

export interface FileHistoryEntry {
  id: string;
  fileId: string;
  versionId: string;
  at: string;
  origin: string;
  kind: 'created' | 'modified' | 'moved' | 'missing' | 'restored';
  name: string;
  path?: string;
  fromPath?: string;
  taskId?: string;
  sessionId?: string;
  gitCommit?: string;
  restoredFromVersionId?: string;
  graphCaseCommit?: number;
}

/** The history as a window sees it: what only the carrying-out of a task needs is left out. */
export interface FileHistory {
  entries: FileHistoryEntry[];
  /** When earlier commits were found missing and the record began anew. No version of a file is lost by that. */
  breaks?: string[];
  tasks: (Omit<OrganizationTask, 'createdDirectories' | 'runId' | 'origin' | 'changes'> & {
    changes: Omit<OrganizationChange, 'hash' | 'versionId' | 'stagingPath' | 'published'>[];
  })[];
}

export interface RestorePreview {
  token: string;
  kind: 'file' | 'task';
  title: string;
  expiresAt: string;
  items: { fileId: string; name: string; fromPath?: string; toPath?: string; versionId?: string; conflict?: string }[];
}

export interface RestoreResult {
  taskId?: string;
  completedFileIds: string[];
  conflicts: { fileId: string; message: string }[];
}

export interface AccountProfile {
  id: string;
  name: string;
  email: string;
  firmName: string;
  quota: number;
  used: number;
  expiresAt: string;
}

export interface AccountSnapshot {
  serviceUrl: string;
  savedAccounts: readonly {
    id: string;
    user: AccountProfile;
    status: 'ready' | 'signed-out' | 'expired';
    lastUsedAt: number;
  }[];
  activeAccountId: string | null;
  persistence: 'plaintext';
  user: AccountProfile | null;
  authorization: {
    status: 'idle' | 'waiting' | 'exchanging' | 'success' | 'cancelled' | 'timeout' | 'error';
    message?: string;
  };
  processingRegion: 'admin-provider' | 'provider-settings';
}

export interface LegalBootstrap {
  account: AccountSnapshot;
  matters: readonly MatterSummary[];
}

export interface GraphActivationStatus {
  ownerId: string;
  enabled: boolean;
  needsRestart: boolean;
  canEnable: boolean;
  blockedReason?: string;
  error?: string;
  backupPath?: string;
  migratedCases?: number;
}

/** What a case says of its client's side until a lawyer has written it down. */
export const unnamedPosition = '待确认';
/** The objective of a case whose lawyer has named none yet. */
export const unnamedObjective = '根据对话中的律师要求办理';

/** True while a case holds nothing but what its folder was found to hold: nobody has worked on it yet. */
export function isUntouched(matter: Matter): boolean {
  const { position, objective, parties, facts, artifacts, runs, workpapers = [], handoffs = [], files = [] } = matter;
  const isFound = (file: CaseFile) =>
    fileNotes.every((note) => !file[note]) &&
    file.versions.every((version) => {
      const isReceived = version.origin === 'received' || version.origin === 'external';
      return isReceived && versionMarks.every((mark) => !version[mark]);
    });
  return (
    position === unnamedPosition &&
    objective === unnamedObjective &&
    !parties &&
    [facts, artifacts, runs, workpapers, handoffs].every(({ length }) => length === 0) &&
    files.every(isFound)
  );
}

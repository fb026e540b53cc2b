import type { Actor, GraphActivationStatus, Matter } from '../../../common/case.ts';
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
} from '../../../common/graph-records.ts';
import type { Stage, Touch } from '../../../common/case-graph/stages.ts';
import type { CaseEntry } from './case-entry.ts';

/** What a case graph asks of the records that it belongs to: the road for changes, and where the files lie. */
export interface GraphRecordStore {
  readonly actor: Actor | undefined;
  get(id: string): Promise<Matter>;
  serial<Result>(id: string, operation: () => Promise<Result>): Promise<Result>;
  directory(id: string): string;
}

/** What the case records ask of an owner's case graph. Without one, each case is a file of its own. */
export interface CaseGraph {
  /** Gives it the records that it belongs to. */
  bind(store: GraphRecordStore): void;
  /**
   * Answers from memory, and with the same object for as long as the case stays the same: every operation reads its case
   * several times. Nothing when the graph doesn't hold the case; a damaged one fails with its sentence.
   */
  readMatter(id: string): Promise<Matter | undefined>;
  /** What `caseEntry` makes of each record, from memory. A damaged case is left out, and the others are there. */
  listMatters(): Promise<readonly CaseEntry[]>;
  saveMatter(matter: Matter): Promise<void>;
  /** Answers the number of the graph's commit that the change of the files belongs to. */
  recordFileHistory(id: string, change: FileHistoryChange): Promise<number>;
}

export interface FileHistoryChange {
  gitCommit: string;
  fileTaskId?: string;
  fileIds: string[];
  restored: boolean;
}

/** The window that shows a graph. */
export interface GraphWindow {
  isOpen(): boolean;
  /** See `CaseGraphOperations.selectionFor`. */
  selectionFor(sessionId: string): number | undefined;
}

/** What windows and agents ask of an owner's case graph. The first argument is the case's id. */
export interface CaseGraphOperations extends CaseGraph {
  readonly ownerId: string;
  /** Ends the graph's process; at a change of account it first takes back what agents were granted. */
  close(revoke?: boolean): Promise<void>;

  snapshot(id: string, commit?: number, rootNodeId?: string, query?: CaseGraphQuery): Promise<CaseGraphSnapshot>;
  node(id: string, nodeId: string, revisionId?: string): Promise<CaseGraphNode>;
  traceSources(id: string, nodeId: string, revisionId?: string): Promise<CaseGraphTrace>;
  /** The newest first. */
  history(id: string): Promise<readonly CaseCommit[]>;
  diff(id: string, from: number, to: number): Promise<CaseGraphDiff>;
  layout(id: string): Promise<CaseGraphLayout>;
  saveLayout(id: string, layout: CaseGraphLayout, moved?: readonly string[], window?: GraphWindow): Promise<void>;
  /** Whether the window that saved the layout shows it still. What an earlier run had in view says nothing. */
  isShown(id: string): boolean;
  /** The choice that the lawyer has made for the next message of this conversation, as long as it is in view. */
  selectionFor(id: string, sessionId: string): number | undefined;
  /** What was asked about it is done: it says nothing about the messages that follow. */
  endSelection(id: string, selection: number): void;
  /** Those that are still in force. */
  grants(id: string): Promise<readonly Grant[]>;
  /** Those that the case is planned in. */
  stages(id: string): Promise<readonly Stage[]>;
  /** Those of all that is touched, each once; the last one touched comes last. */
  stagesTouched(id: string, touches: readonly Touch[]): Promise<readonly Stage[]>;
  /** The result or material that holds exactly this version of a file. */
  revisionForFile(id: string, fileId: string, versionId: string): Promise<CaseGraphNode>;

  grant(id: string, request: CaseGraphGrantRequest, actor: Actor): Promise<Grant>;
  revoke(id: string, grantId: string, actor: Actor): Promise<void>;
  restore(id: string, request: CaseGraphRestoreRequest, actor: Actor): Promise<CaseGraphSnapshot>;
  /** `hostAuthorized` is said of an agent that works under the case's execution policy and so needs no grant. */
  change(
    id: string,
    request: CaseGraphChangeRequest,
    actor: Actor,
    cancelled?: () => boolean,
    hostAuthorized?: boolean,
  ): Promise<CaseGraphSnapshot>;
  /** Refuses an agent that may not edit the result which this node stands for. */
  authorizeLegacyEdit(id: string, nodeId: string, hostAuthorized: boolean): Promise<void>;
}

/** How an owner's graph is switched on and opened. `ownerRoot` is the folder that holds the owner's cases. */
export interface CaseGraphOpener {
  /**
   * Carries out a request of an earlier run and answers whether the owner has a graph afterwards. `onBegin` is called when
   * there is one: with many cases it takes minutes.
   */
  prepareGraphActivation(
    ownerRoot: string,
    ownerId: string,
    run: { startupAt: string; onBegin?: () => void },
  ): Promise<boolean>;
  getGraphActivationState(ownerRoot: string, ownerId: string): Promise<GraphActivationStatus>;
  requestGraphActivation(ownerRoot: string, ownerId: string): Promise<GraphActivationStatus>;
  caseGraphEnabled(ownerRoot: string): Promise<boolean>;
  /**
   * `active` tells whether the owner is still the one who is signed in. `restored` is told when the database was damaged, and
   * from when its cases are.
   */
  open(ownerRoot: string, ownerId: string, active: () => boolean, restored?: (from: Date) => void): CaseGraphOperations;
}

/**
 * The graph of a case: what the work on it consists of, how the parts rest on each other, and who changed what and when.
 * Nothing in it is ever removed or rewritten: each change adds revisions and one commit. Records are shared by all states
 * and never changed in place.
 */
import type { Actor, FileRef } from './case.ts';

export const graphNodeKinds = ['case', 'stage', 'task', 'fact', 'issue', 'artifact', 'material', 'source'] as const;
export type GraphNodeKind = (typeof graphNodeKinds)[number];

export const graphRelationKinds = [
  'contains',
  'dependsOn',
  'produces',
  'basedOn',
  'supports',
  'contradicts',
  'cites',
  'relatedTo',
] as const;
export type GraphRelationKind = (typeof graphRelationKinds)[number];

/** The kinds that tell what a node rests on. Such a relation names the exact revision of its target. */
export const provenanceKinds: ReadonlySet<GraphRelationKind> = new Set(['basedOn', 'supports', 'contradicts', 'cites']);

export const taskStatuses = ['planned', 'active', 'blocked', 'done', 'skipped'] as const;
export type TaskStatus = (typeof taskStatuses)[number];

/** "legacyUnknown" is a fact whose record doesn't tell where it came from. */
export const factOrigins = ['record', 'statement', 'inference', 'legacyUnknown'] as const;
export type FactOrigin = (typeof factOrigins)[number];

export const milestones = ['delivered', 'filed', 'exported', 'completed'] as const;
export type Milestone = (typeof milestones)[number];

export type CompletionCriterion =
  | { readonly kind: 'taskDone'; readonly nodeId: string }
  | { readonly kind: 'reviewConfirmed'; readonly nodeId: string }
  | { readonly kind: 'milestone'; readonly nodeId: string; readonly milestone: Milestone };

export interface ProgressOverride {
  readonly percent: number;
  readonly reason: string;
  readonly basedOnCommit: number;
}

/** The whole content of a node as of one revision. */
export interface NodeData {
  readonly title: string;
  readonly body?: string;
  readonly notes?: string;
  /** Tasks only. */
  readonly status?: TaskStatus;
  /** Facts only, and there always. */
  readonly origin?: FactOrigin;
  /** The exact version of the file that the node stands for or lies in. */
  readonly file?: FileRef;
  readonly anchorId?: string;
  readonly date?: string;
  readonly legacyId?: string;
  /** What the case record says of the node. It stays in the main process: a material's holds its whole text. */
  readonly legacyData?: unknown;
  /** The case and stages only. */
  readonly progressOverride?: ProgressOverride;
  /** Stages and tasks only. */
  readonly completionCriteria?: readonly CompletionCriterion[];
  readonly workCategory?: string;
  readonly workTags?: readonly string[];
}

export type NodeReview =
  | { readonly status: 'pending' }
  | {
      readonly status: 'confirmed';
      readonly actorId?: string;
      readonly at?: string;
      /** Taken over from the case record, which doesn't always tell who confirmed. */
      readonly legacy?: boolean;
    };

export interface GraphNode {
  readonly id: string;
  readonly caseId: string;
  readonly kind: GraphNodeKind;
  readonly currentRevisionId: string;
  readonly createdAt: string;
}

export interface NodeRevision {
  readonly id: string;
  readonly nodeId: string;
  readonly commit: number;
  readonly at: string;
  readonly actor: Actor;
  readonly data: NodeData;
  readonly archived: boolean;
  readonly review: NodeReview;
  readonly restoredFromRevisionId?: string;
}

export interface GraphRelation {
  readonly id: string;
  readonly caseId: string;
  readonly kind: GraphRelationKind;
  readonly from: string;
  readonly to: string;
  readonly currentRevisionId: string;
  readonly createdAt: string;
}

export interface RelationRevision {
  readonly id: string;
  readonly relationId: string;
  readonly commit: number;
  readonly at: string;
  readonly actor: Actor;
  readonly archived: boolean;
  readonly targetRevisionId?: string;
  readonly note?: string;
  readonly restoredFromRevisionId?: string;
}

export interface CaseCommit {
  readonly id: string;
  readonly number: number;
  /** The baseline has none. */
  readonly parent: number | null;
  readonly at: string;
  readonly actor: Actor;
  readonly reason: string;
  readonly nodeRevisionIds: readonly string[];
  readonly relationRevisionIds: readonly string[];
  readonly baseline?: boolean;
  readonly sourceSessionId?: string;
  readonly commandId?: string;
}

export interface AuditEvent {
  readonly id: string;
  readonly caseCommit: number;
  readonly at: string;
  readonly actor: Actor;
  readonly kind: 'baseline' | 'change' | 'restored' | 'confirmed' | 'milestone' | 'grantCreated' | 'grantRevoked';
  readonly detail: string;
  readonly nodeId?: string;
  readonly nodeRevisionId?: string;
  readonly milestone?: Milestone;
  readonly grantId?: string;
  readonly gitCommit?: string;
  readonly fileTaskId?: string;
  readonly fileIds?: readonly string[];
}

export const grantScopes = ['nodes', 'branch', 'case'] as const;
export type GrantScope = (typeof grantScopes)[number];

/** A lawyer's lasting permission for agents of one account to change chosen parts of one case. */
export interface Grant {
  readonly id: string;
  readonly caseId: string;
  readonly accountId?: string;
  /** Names the only agent that may use it. */
  readonly agentId?: string;
  readonly scope: GrantScope;
  readonly nodeIds: readonly string[];
  readonly createdAt: string;
  readonly createdBy: string;
  readonly revokedAt?: string;
  readonly revokedBy?: string;
}

export interface CaseGraphState {
  readonly schemaVersion: 1;
  readonly caseId: string;
  readonly currentCommit: number;
  readonly baselineAt: string;
  readonly nodes: readonly GraphNode[];
  readonly nodeRevisions: readonly NodeRevision[];
  readonly relations: readonly GraphRelation[];
  readonly relationRevisions: readonly RelationRevision[];
  readonly commits: readonly CaseCommit[];
  readonly audit: readonly AuditEvent[];
  readonly grants: readonly Grant[];
}

// What can be asked of a graph.

export type CaseGraphChange =
  | {
      readonly op: 'createNode';
      readonly id?: string;
      readonly kind: GraphNodeKind;
      readonly parentId?: string;
      readonly data: NodeData;
    }
  | { readonly op: 'updateNode'; readonly nodeId: string; readonly data: Partial<NodeData> }
  | { readonly op: 'archiveNode' | 'confirmNode'; readonly nodeId: string }
  | { readonly op: 'setProgress'; readonly nodeId: string; readonly percent: number; readonly reason: string }
  | { readonly op: 'milestone'; readonly nodeId: string; readonly milestone: Milestone; readonly detail: string }
  | {
      readonly op: 'createRelation';
      readonly id?: string;
      readonly kind: GraphRelationKind;
      readonly from: string;
      readonly to: string;
      readonly targetRevisionId?: string;
      readonly note?: string;
    }
  | {
      readonly op: 'updateRelation';
      readonly relationId: string;
      readonly targetRevisionId?: string;
      readonly note?: string;
    }
  | { readonly op: 'archiveRelation'; readonly relationId: string };

export interface CaseGraphChangeRequest {
  /** The commit that the changes were prepared against. */
  readonly expectedCaseCommit: number;
  readonly reason: string;
  readonly changes: readonly CaseGraphChange[];
  readonly grantId?: string;
  /** Tells a repeated request from a new one, also after a restart. */
  readonly commandId?: string;
  readonly sourceSessionId?: string;
  /** For a lawyer's edit of one node: only that node has to be as it was, not the whole case. */
  readonly expectedNodeRevisionId?: string;
}

export interface CaseGraphRestoreRequest {
  readonly expectedCaseCommit: number;
  readonly reason: string;
  readonly fromCommit: number;
  readonly nodeIds: readonly string[];
  readonly relationIds?: readonly string[];
  readonly grantId?: string;
}

export interface CaseGraphGrantRequest {
  readonly scope: GrantScope;
  /** May be empty only when the whole case is granted. */
  readonly nodeIds: readonly string[];
  readonly agentId?: string;
}

export interface CaseGraphFilters {
  readonly search?: string;
  readonly stageIds?: readonly string[];
  readonly workCategories?: readonly string[];
  readonly executionStatuses?: readonly TaskStatus[];
  readonly reviewStatuses?: readonly ('pending' | 'confirmed' | 'changed')[];
  readonly kinds?: readonly GraphNodeKind[];
}

export type GraphFilterDimension = Exclude<keyof CaseGraphFilters, 'search'>;

export interface CaseGraphQuery {
  readonly filters?: CaseGraphFilters;
  readonly offset?: number;
  /** From 1 to 100. */
  readonly limit?: number;
  /** Asks for the page that holds this node. */
  readonly locateNodeId?: string;
  readonly relatedToNodeId?: string;
  readonly collapsed?: readonly string[];
  readonly expandedEvidenceNodeIds?: readonly string[];
}

// What a graph answers.

/** A node as it stood at the commit that is looked at; `currentRevisionId` is the one of then. */
export interface CaseGraphNode extends GraphNode {
  readonly revision: NodeRevision;
  /** What it rests on has changed since. */
  readonly needsReview?: boolean;
}

export interface CaseGraphRelation extends GraphRelation {
  readonly revision: RelationRevision;
}

export interface NodeProgress {
  readonly automatic: number;
  readonly displayed: number;
  readonly completed: number;
  readonly total: number;
  readonly override?: ProgressOverride;
  /** The unfinished stages that this stage has to wait for. */
  readonly blockedBy?: readonly string[];
}

export interface CaseGraphSnapshot {
  readonly caseId: string;
  readonly commit: number;
  readonly baselineAt: string;
  readonly readonly: boolean;
  readonly nodes: readonly CaseGraphNode[];
  readonly relations: readonly CaseGraphRelation[];
  readonly progress: Readonly<Record<string, NodeProgress>>;
  /** By node, for exactly the version that is shown. */
  readonly milestones: Readonly<Record<string, readonly Milestone[]>>;
  /** By node, for any version up to now. */
  readonly historicalMilestones: Readonly<Record<string, readonly Milestone[]>>;
  readonly query?: CaseGraphQueryResult;
  readonly truncated?: boolean;
  readonly warnings?: readonly UnwrittenVersion[];
}

/** A version that the case folder doesn't have, though it may be the newest one. */
export interface UnwrittenVersion {
  readonly file: FileRef;
  readonly name: string;
  readonly message: string;
}

export interface GraphFacet {
  readonly value: string;
  readonly count: number;
  /** The title, for stages. */
  readonly label?: string;
}

export interface StageSummary {
  readonly total: number;
  readonly statuses: Readonly<Partial<Record<TaskStatus, number>>>;
  readonly reviewPending: number;
}

export interface CaseGraphQueryResult {
  readonly total: number;
  readonly offset: number;
  readonly limit: number;
  readonly filtering: boolean;
  readonly matchedNodeIds: readonly string[];
  readonly facets: Readonly<Record<GraphFilterDimension, readonly GraphFacet[]>>;
  readonly stages: Readonly<Record<string, StageSummary>>;
}

export interface CaseGraphDiff {
  readonly fromCommit: number;
  readonly toCommit: number;
  readonly nodes: readonly {
    nodeId: string;
    kind: GraphNodeKind;
    before?: NodeRevision;
    after?: NodeRevision;
  }[];
  readonly relations: readonly { relationId: string; before?: RelationRevision; after?: RelationRevision }[];
}

export interface CaseGraphTrace {
  readonly records: readonly {
    nodeId: string;
    revisionId: string;
    kind: GraphNodeKind;
    title: string;
    /** Its first 12,000 characters. */
    body?: string;
    file?: FileRef;
    anchorId?: string;
  }[];
  readonly truncated: boolean;
}

/** How a lawyer left the canvas of a case. */
export interface CaseGraphLayout {
  readonly positions: Readonly<Record<string, { readonly x: number; readonly y: number }>>;
  readonly collapsed: readonly string[];
  readonly viewport: { readonly x: number; readonly y: number; readonly zoom: number };
  readonly filters?: CaseGraphFilters;
  readonly expandedEvidenceNodeIds?: readonly string[];
  readonly selectedNodeId?: string;
  readonly selectedNodeRevisionId?: string;
  readonly selectedCaseCommit?: number;
  readonly selectedReadonly?: boolean;
  readonly collapseInitialized?: boolean;
}

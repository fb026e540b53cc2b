import type {
  CaseCommit,
  CaseGraphDiff,
  CaseGraphLayout,
  CaseGraphNode,
  CaseGraphRelation,
  CaseGraphSnapshot,
  CaseGraphTrace,
  Grant,
  GraphNodeKind,
} from '../../common/graph-records.ts';
import type { LegalApp, SelectionMade } from '../../common/requests/case.ts';
import type { OpenNodeOptions } from '../case/case-resource.ts';
import { nodeTitle } from '../case/node-title.ts';
import type { Translate } from '../ui/i18n.tsx';
import { extendSnapshot } from './extend-snapshot.ts';
import { blankLayout } from './vocabulary.ts';

export interface NodeEditing {
  /** At the revision that was opened; a new node has none. */
  readonly node?: CaseGraphNode | undefined;
  readonly kind: GraphNodeKind;
  readonly parentId?: string | undefined;
}

export interface RelationEditing {
  readonly relation?: CaseGraphRelation;
  readonly from: string;
  /** Empty as long as none is chosen. */
  readonly to: string;
  /** When the editor was opened: a relation is saved only as long as nothing else has changed. */
  readonly expectedCommit: number;
}

/** What the view of one case's graph shows. */
export interface PanelState {
  readonly head?: CaseGraphSnapshot | undefined;
  /** The newest first; read only while the chooser is open. */
  readonly history: readonly CaseCommit[];
  readonly grants: readonly Grant[];
  readonly layout: CaseGraphLayout;
  /** The page of the graph that is drawn. */
  readonly canvasSnapshot?: CaseGraphSnapshot | undefined;
  readonly queryOffset: number;
  readonly queryLoading: boolean;
  /** A past commit that is looked at. */
  readonly historical?: CaseGraphSnapshot | undefined;
  /** What lies around the nodes that were selected. */
  readonly evidence?: CaseGraphSnapshot | undefined;
  /** An exact revision that is looked at, what was around it, and what it was based on. */
  readonly pinnedNode?: CaseGraphNode | undefined;
  readonly pinnedContext?: CaseGraphSnapshot | undefined;
  readonly pinnedTrace?: CaseGraphTrace | undefined;
  readonly pinnedLoading: boolean;
  readonly selectedEdgeId?: string | undefined;
  readonly nodeEditing?: NodeEditing | undefined;
  readonly relationEditing?: RelationEditing | undefined;
  readonly editConflict: string;
  readonly editLatest?: CaseGraphNode | undefined;
  readonly generating: boolean;
  readonly historyOpen: boolean;
  readonly diff?: CaseGraphDiff | undefined;
  readonly restoreIds: readonly string[];
  readonly restoreExtraNodes: readonly CaseGraphNode[];
  readonly includeStructure: boolean;
  /** An action runs. */
  readonly busy: boolean;
  /** A past commit is being read. */
  readonly historyLoading: boolean;
  readonly error: string;
  readonly notice: string;
  /** The canvas is asked to show all its cards, or one of them. */
  readonly initialFit: boolean;
  readonly focusNodeId?: string | undefined;

  /** Everything known of the commit that is looked at; follows from the fields above. */
  readonly snapshot?: CaseGraphSnapshot | undefined;
}

/** What the page around the view gives it, as of the last drawing. */
export interface PanelHost {
  readonly active: boolean;
  /** The one that a message would go to now; empty where it would begin one. */
  readonly conversation: string;
  readonly l: (chinese: string, english: string) => string;
  readonly onPreviewNode: (node: CaseGraphNode, options?: OpenNodeOptions) => void;
}

const guards = ['scope', 'request', 'historicalRequest', 'selectionRequest'] as const;
type Guard = (typeof guards)[number];

export type GraphPanel = ReturnType<typeof createPanel>;

/** The state of one view, apart from how it is drawn. The operations on it take it first. */
export function createPanel(legal: LegalApp, matterId: string, firstHost: PanelHost) {
  let host = firstHost;
  let state: PanelState = {
    history: [],
    grants: [],
    layout: blankLayout(),
    queryOffset: 0,
    queryLoading: false,
    pinnedLoading: false,
    editConflict: '',
    generating: false,
    historyOpen: false,
    restoreIds: [],
    restoreExtraNodes: [],
    includeStructure: false,
    busy: false,
    historyLoading: false,
    error: '',
    notice: '',
    initialFit: false,
  };
  const listeners = new Set<() => void>();
  const counts: Record<Guard, number> = { scope: 0, request: 0, historicalRequest: 0, selectionRequest: 0 };

  return {
    legal,
    matterId,
    get host(): PanelHost {
      return host;
    },
    setHost(next: PanelHost) {
      host = next;
    },
    now: () => state,
    set(changes: Partial<Omit<PanelState, 'snapshot'>>) {
      state = withSnapshot({ ...state, ...changes }, state);
      for (const listener of listeners) listener();
    },
    subscribe: (listener: () => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    /** Ends what began under these: its answers no longer count. */
    raise(...raised: readonly Guard[]) {
      for (const guard of raised) counts[guard]++;
    },
    /** True until one of them is raised. "scope" ends with the owner of the case and with the view. */
    guard(...watched: readonly Guard[]) {
      const seen = { ...counts };
      return () => watched.every((guard) => counts[guard] === seen[guard]);
    },
    /** What the selection was made for. One of an earlier visit is for no message of now. */
    selection: undefined as SelectionMade | undefined,
    /** What `refresh` and `persistView` have under way. */
    refreshes: {} as { running?: Promise<void> | undefined; waiting?: Promise<void> | undefined },
    saves: { isRunning: false, stored: {} } as {
      isRunning: boolean;
      waiting?: CaseGraphLayout | undefined;
      /** The places of the cards as this view last read or saved them. */
      stored: CaseGraphLayout['positions'];
    },
  };
}

const sources = ['head', 'historical', 'canvasSnapshot', 'evidence'] as const;

function withSnapshot(state: PanelState, before: PanelState): PanelState {
  if (sources.every((source) => state[source] === before[source])) return state;
  const base = state.historical ?? state.head;
  const { canvasSnapshot, evidence } = state;
  return { ...state, snapshot: base && extendSnapshot(extendSnapshot(base, canvasSnapshot), evidence) };
}

export function nodeIn(snapshot: CaseGraphSnapshot | undefined, id: string | undefined): CaseGraphNode | undefined {
  return id === undefined ? undefined : snapshot?.nodes.find((node) => node.id === id);
}

export function titleIn(
  snapshot: CaseGraphSnapshot | undefined,
  id: string | undefined,
  t: Translate,
): string | undefined {
  const node = nodeIn(snapshot, id);
  return node && nodeTitle(node.revision.data, snapshot, t);
}

/** Nothing of what is shown can be changed. An exact revision that is looked at is read-only besides. */
export function isReadonly({ historical, snapshot }: PanelState): boolean {
  return historical !== undefined || (snapshot?.readonly ?? false);
}

export function selectedNode(state: PanelState): CaseGraphNode | undefined {
  const { pinnedNode, layout, snapshot, evidence } = state;
  // Between a change and what is read after it, a node outside the first page is known from before only.
  return pinnedNode ?? nodeIn(snapshot, layout.selectedNodeId) ?? nodeIn(evidence, layout.selectedNodeId);
}

/** Opens an editor. What went wrong before has nothing to do with it. */
export function openEditor(panel: GraphPanel, editor: Pick<PanelState, 'nodeEditing' | 'relationEditing'>): void {
  panel.set({ ...editor, error: '' });
}

/** The newest state of the case only ever moves forward; the same commit may bring new warnings. */
export function adoptHead(panel: GraphPanel, head: CaseGraphSnapshot): void {
  const held = panel.now().head;
  if (!held || head.commit >= held.commit) panel.set({ head });
}

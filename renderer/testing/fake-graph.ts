/*
 * Keeps the graph of a case as a list of whole states, one for each commit, and answers reads,
 * changes, comparisons and restores from it. A change or restore builds a new state from the last
 * one and passes it to add, which appends it, records the commit, calls changed and answers a
 * fresh view. A view computes progress over the whole state first and then cuts it down to its
 * first nodes, to the surroundings of one node, or to a page that fits a query. Layout and grants
 * stand outside the commits.
 */
import {
  type CaseCommit,
  type CaseGraphChange,
  type CaseGraphFilters,
  type CaseGraphLayout,
  type CaseGraphNode,
  type CaseGraphQuery,
  type CaseGraphRelation,
  type CaseGraphSnapshot,
  type Grant,
  type GraphFilterDimension,
  type Milestone,
  type NodeProgress,
  provenanceKinds,
  type StageSummary,
} from '../../common/graph-records.ts';
import type { CaseRequests } from '../../common/requests/case.ts';
import { type SampleGraph, sampleNode, sampleRelation } from './sample-graph.ts';

/** The graph as it stood at one commit. */
interface State {
  nodes: readonly CaseGraphNode[];
  relations: readonly CaseGraphRelation[];
  milestones: Readonly<Record<string, readonly Milestone[]>>;
}

interface Revised<Revision> {
  id: string;
  revision: Revision;
}

const mainKinds = new Set(['stage', 'task', 'artifact']);
const dimensions: readonly GraphFilterDimension[] = [
  'stageIds',
  'workCategories',
  'executionStatuses',
  'reviewStatuses',
  'kinds',
];
const conflict = 'GraphConflictError: 案件已在其他操作中更新；本次候选修改未覆盖当前数据。';

/**
 * The graph of one case in memory, which keeps every commit. It answers in the forms of the real one, with rules plain
 * enough for a view to be tried on: what a change may do is checked only by the main process.
 */
export function createFakeGraph(sample: SampleGraph, changed: () => void) {
  // The sample needs at least one node: the largest of nothing is -Infinity, which would leave no
  // states at all. A relation from a later commit than the last node would not be seen.
  const newest = Math.max(...sample.nodes.map(({ revision }) => revision.commit));
  const before = (commit: number) => (item: { revision: { commit: number } }) => item.revision.commit <= commit;
  // The place in the list is the commit number: with a newest commit of 2 there are states 0, 1
  // and 2, each holding what was made up to and including its commit.
  const states: State[] = Array.from({ length: newest + 1 }, (_, commit) => ({
    nodes: sample.nodes.filter(before(commit)),
    relations: sample.relations.filter(before(commit)),
    milestones: {},
  }));
  const commits: CaseCommit[] = states.map((_, number) =>
    commitRecord(number, number === 0 ? '迁移基线' : '更新办案记录'),
  );
  let layout: CaseGraphLayout = sample.layout;
  let grants: readonly Grant[] = [];

  const commitNow = () => states.length - 1;
  const add = (state: State, reason: string) => {
    // The state goes first, because commitNow counts the states: with 0 to 2 held, the push makes
    // 3 the number that commitRecord gets. Callers use states.length from before the push as their
    // commit number, which is this same 3.
    states.push(state);
    commits.push(commitRecord(commitNow(), reason));
    changed();
    return view();
  };
  const view = (commit?: number, rootNodeId?: string, query?: CaseGraphQuery): CaseGraphSnapshot => {
    const number = commit ?? commitNow();
    const state = states[number];
    if (!state) throw new Error('该历史提交不存在；迁移前全案状态不可重建。');
    // Progress is worked out here on the whole state, before any cut, so a stage also counts tasks
    // that the answer leaves out. Naming a commit makes the answer readonly, even if it is the
    // newest.
    const whole = snapshotOf(state, number, commit !== undefined);
    if (query) return queried(whole, query);
    if (rootNodeId === undefined) {
      const active = whole.nodes.filter(({ revision }) => !revision.archived);
      return withNodes(whole, new Set(active.slice(0, 200).map(({ id }) => id)));
    }
    if (!whole.nodes.some(({ id }) => id === rootNodeId)) throw new Error('节点不属于当前案件版本');
    const around = new Set([rootNodeId]);
    // joinedTo answers a finished list, so each round goes just one relation further. In a chain
    // A, B, C, D a start at A adds B, then C, and leaves D out.
    for (let step = 0; step < 2; step++) for (const id of joinedTo(whole, around)) around.add(id);
    return withNodes(whole, around);
  };

  const answers = {
    graphSnapshot: (_id, commit, rootNodeId, query) => view(commit, rootNodeId, query),
    graphNode: (_id, nodeId, revisionId) => {
      // Every state is searched, as a revision that has since been replaced stands only in older
      // ones.
      const found = states
        .flatMap(({ nodes }) => nodes)
        .find(({ id, revision }) => id === nodeId && revision.id === revisionId);
      if (!found) throw new Error('节点版本不存在');
      return found;
    },
    graphTraceSources: (_id, nodeId, revisionId) => {
      const records = [];
      const { relations, nodes } = states.at(-1)!;
      const targets = relations
        .filter(({ from, kind }) => from === nodeId && provenanceKinds.has(kind))
        .map(({ to }) => to);
      for (const id of [nodeId, ...targets]) {
        const node = nodes.find((one) => one.id === id)!;
        const revision = id === nodeId && revisionId ? revisionId : node.revision.id;
        records.push({ nodeId: id, revisionId: revision, kind: node.kind, title: node.revision.data.title });
      }
      return { records, truncated: false };
    },
    graphHistory: () => commits.toReversed(),
    graphChange: (_id, { expectedCaseCommit, expectedNodeRevisionId, changes, reason }) => {
      const state = states.at(-1)!;
      // A change that names a node revision is checked against that alone: it passes as long as
      // the revision is current and not archived, even if other nodes have changed since. Without
      // one, the expected commit must be the newest.
      const isKnown =
        expectedNodeRevisionId === undefined
          ? expectedCaseCommit === commitNow()
          : state.nodes.some(({ revision }) => revision.id === expectedNodeRevisionId && !revision.archived);
      if (!isKnown) throw new Error(conflict);
      // The changes build on one another in order and land in a single commit.
      return add(
        changes.reduce((held, change) => applied(held, change, states.length), state),
        reason,
      );
    },
    graphDiff: (_id, from, to) => {
      const [past, present] = [states[from]!, states[to]!];
      const pairs = <Revision extends { id: string }>(
        olds: readonly Revised<Revision>[],
        news: readonly Revised<Revision>[],
      ) => {
        // Ids from both sides are needed to find new items as well as missing ones. An entry stays
        // if its revision ids differ: a node made in commit 3 appears in the comparison of 2 and 3
        // with only its after.
        const ids = new Set([...olds, ...news].map(({ id }) => id));
        const of = (items: readonly Revised<Revision>[], id: string) => items.find((item) => item.id === id)?.revision;
        return [...ids]
          .map((id) => ({ id, before: of(olds, id), after: of(news, id) }))
          .filter(({ before: old, after }) => old?.id !== after?.id);
      };
      return {
        fromCommit: from,
        toCommit: to,
        nodes: pairs(past.nodes, present.nodes).map(({ id, before: old, after }) => ({
          nodeId: id,
          ...(old && { before: old }),
          ...(after && { after }),
        })),
        relations: pairs(past.relations, present.relations).map(({ id, before: old, after }) => ({
          relationId: id,
          ...(old && { before: old }),
          ...(after && { after }),
        })),
      };
    },
    graphRestore: (_id, { expectedCaseCommit, fromCommit, nodeIds, reason }) => {
      if (expectedCaseCommit !== commitNow()) throw new Error(conflict);
      const past = states[fromCommit]!;
      // Restoring goes forward: with 4 as the newest commit, the old content becomes a new
      // revision in commit 5, unarchived and with its review pending. Nodes that the past commit
      // did not have stay as they are, as do relations and milestones.
      const restored = states.at(-1)!.nodes.map((node) => {
        const old = nodeIds.includes(node.id) && past.nodes.find(({ id }) => id === node.id);
        return old
          ? revised(node, { ...old.revision, archived: false, review: { status: 'pending' } }, states.length)
          : node;
      });
      return add({ ...states.at(-1)!, nodes: restored }, reason);
    },
    graphGetLayout: () => layout,
    graphSaveLayout: (_id, next) => {
      layout = next;
    },
    graphGrants: () => grants,
    graphGrant: (caseId, request) => {
      const grant = { ...request, id: `grant-${grants.length}`, caseId, createdAt: commits[0]!.at, createdBy: 'local' };
      grants = [...grants, grant];
      return grant;
    },
    graphRevokeGrant: (_id, grantId) => {
      grants = grants.filter(({ id }) => id !== grantId);
    },
    graphGenerateFlow: (_id, instruction) => {
      // The ids use the number that add is about to give out, so a flow made in commit 5 has the
      // stage flow-5 and the task flow-5-task.
      const id = `flow-${states.length}`;
      const state = states.at(-1)!;
      const stage = sampleNode(id, 'stage', states.length, { title: instruction.slice(0, 40) });
      const task = sampleNode(`${id}-task`, 'task', states.length, { title: '梳理材料', status: 'planned' });
      const relation = sampleRelation('contains', id, task.id, states.length);
      const nodes = [...state.nodes, stage, task];
      return add({ ...state, nodes, relations: [...state.relations, relation] }, '生成办理流程');
    },
  } satisfies Partial<CaseRequests>;
  return answers;
}

function commitRecord(number: number, reason: string): CaseCommit {
  return {
    id: `commit-${number}`,
    number,
    parent: number === 0 ? null : number - 1,
    at: new Date(Date.parse('2025-03-21T02:00:00Z') + number * 12 * 3_600_000).toISOString(),
    actor: { kind: 'human', id: 'local' },
    reason,
    nodeRevisionIds: [],
    relationRevisionIds: [],
  };
}

/**
 * Changes may set actor and time, but id and commit come last and win. The id is made of node and
 * commit, so several changes to one node within a commit share an id, and just the last outcome is
 * kept.
 */
function revised(node: CaseGraphNode, changes: Partial<CaseGraphNode['revision']>, commit: number): CaseGraphNode {
  const id = `${node.id}-r${commit}`;
  const actor = { kind: 'human', id: 'local' } as const;
  const revision = { ...node.revision, actor, at: new Date().toISOString(), ...changes, id, commit };
  return { ...node, currentRevisionId: id, revision };
}

/**
 * Leaves the given state untouched and answers a new one that shares the unchanged nodes and
 * relations, which keeps earlier commits intact. The number in commit is the one the result is
 * going to have. Updating or archiving an id that is not there changes nothing and raises no
 * error.
 */
function applied(state: State, change: CaseGraphChange, commit: number): State {
  const { nodes, relations, milestones } = state;
  const changeNode = (nodeId: string, update: (node: CaseGraphNode) => Partial<CaseGraphNode['revision']>): State => ({
    ...state,
    nodes: nodes.map((node) => (node.id === nodeId ? revised(node, update(node), commit) : node)),
  });
  const changeRelation = (relationId: string, changes: Partial<CaseGraphRelation['revision']>): State => ({
    ...state,
    relations: relations.map((relation) =>
      relation.id === relationId
        ? { ...relation, revision: { ...relation.revision, ...changes, id: `${relationId}-r${commit}`, commit } }
        : relation,
    ),
  });
  // New data puts the review back to pending; archiving leaves the review as it was.
  const pending = { review: { status: 'pending' } } as const;
  switch (change.op) {
    case 'createNode': {
      const id = change.id ?? `node-${commit}`;
      const parent = change.parentId === undefined ? [] : [sampleRelation('contains', change.parentId, id, commit)];
      const node = sampleNode(id, change.kind, commit, change.data);
      return { ...state, nodes: [...nodes, node], relations: [...relations, ...parent] };
    }
    case 'updateNode':
      return changeNode(change.nodeId, ({ revision }) => ({ data: { ...revision.data, ...change.data }, ...pending }));
    case 'archiveNode':
      return changeNode(change.nodeId, () => ({ archived: true }));
    case 'confirmNode':
      return changeNode(change.nodeId, () => ({ review: { status: 'confirmed' } }));
    case 'setProgress': {
      const { percent, reason } = change;
      // The override is kept with the data of the node, where progressOf finds it and shows it in
      // place of the computed share.
      const progressOverride = { percent, reason, basedOnCommit: commit };
      return changeNode(change.nodeId, ({ revision }) => ({
        data: { ...revision.data, progressOverride },
        ...pending,
      }));
    }
    case 'milestone': {
      // The set keeps a milestone reached twice from being listed twice. No node gets a new
      // revision, so graphDiff does not show milestones.
      const known = new Set([...(milestones[change.nodeId] ?? []), change.milestone]);
      return { ...state, milestones: { ...milestones, [change.nodeId]: [...known] } };
    }
    case 'createRelation':
      return {
        ...state,
        relations: [...relations, sampleRelation(change.kind, change.from, change.to, commit, change.targetRevisionId)],
      };
    case 'updateRelation': {
      const { relationId, note, targetRevisionId } = change;
      // Fields left out are not passed on, since an undefined value would overwrite what the
      // relation has.
      return changeRelation(relationId, {
        ...(note !== undefined && { note }),
        ...(targetRevisionId !== undefined && { targetRevisionId }),
      });
    }
    case 'archiveRelation':
      return changeRelation(change.relationId, { archived: true });
  }
}

function snapshotOf({ nodes, relations, milestones }: State, commit: number, isPast: boolean): CaseGraphSnapshot {
  const snapshot = {
    caseId: 'case',
    commit,
    baselineAt: '2025-03-21T02:00:00Z',
    readonly: isPast,
    nodes,
    relations,
    milestones,
    historicalMilestones: milestones,
    progress: {},
  };
  const progress = nodes
    .filter(({ kind }) => kind === 'case' || kind === 'stage' || kind === 'task')
    .map((node) => [node.id, progressOf(snapshot, node)]);
  return { ...snapshot, progress: Object.fromEntries(progress) as Record<string, NodeProgress> };
}

/**
 * Answers what the given nodes contain at any depth, without the nodes themselves unless a
 * containment leads back to them.
 */
function inside(snapshot: CaseGraphSnapshot, ids: readonly string[]): Set<string> {
  const found = new Set<string>();
  const contained = new Map<string, string[]>();
  for (const { kind, from, to, revision } of snapshot.relations) {
    if (kind === 'contains' && !revision.archived) contained.set(from, [...(contained.get(from) ?? []), to]);
  }
  for (const id of ids) for (const inner of contained.get(id) ?? []) found.add(inner);
  // A loop over a set also visits what is added on the way, so this goes down level by level. Each
  // id enters once, so even a circle comes to an end.
  for (const id of found) for (const inner of contained.get(id) ?? []) found.add(inner);
  return found;
}

/**
 * A task counts only itself, giving 0 or 100; a case or stage counts the tasks inside it. One of
 * three done gives 33, skipped ones count as done, and no tasks at all give 0.
 */
function progressOf(snapshot: CaseGraphSnapshot, { id, kind, revision }: CaseGraphNode): NodeProgress {
  const counted = kind === 'task' ? new Set([id]) : inside(snapshot, [id]);
  const tasks = snapshot.nodes.filter((node) => node.kind === 'task' && counted.has(node.id));
  const completed = tasks.filter((task) => ['done', 'skipped'].includes(task.revision.data.status ?? '')).length;
  const automatic = tasks.length === 0 ? 0 : Math.round((100 * completed) / tasks.length);
  const { progressOverride: override } = revision.data;
  return {
    automatic,
    displayed: override?.percent ?? automatic,
    completed,
    total: tasks.length,
    ...(override && { override }),
  };
}

/**
 * Follows relations both ways; an id can come up more than once, which the set of the caller
 * absorbs.
 */
function joinedTo({ relations }: CaseGraphSnapshot, ids: ReadonlySet<string>): string[] {
  return relations.flatMap(({ from, to }) => [ids.has(from) ? [to] : [], ids.has(to) ? [from] : []].flat());
}

function withNodes(snapshot: CaseGraphSnapshot, ids: ReadonlySet<string>): CaseGraphSnapshot {
  return {
    ...snapshot,
    nodes: snapshot.nodes.filter(({ id }) => ids.has(id)),
    relations: snapshot.relations.filter(({ from, to }) => ids.has(from) && ids.has(to)),
  };
}

/** One page of what matches, with the stages around it and the counts of what else there is. */
function queried(snapshot: CaseGraphSnapshot, query: CaseGraphQuery): CaseGraphSnapshot {
  const { filters = {}, limit = 100, collapsed = [], expandedEvidenceNodeIds = [] } = query;
  const active = snapshot.nodes.filter(({ kind, revision }) => kind !== 'case' && !revision.archived);
  const stageIds = active.filter(({ kind }) => kind === 'stage').map(({ id }) => id);
  // A stage counts as a member of itself, so a filter on it keeps the stage too.
  const members = new Map(stageIds.map((id) => [id, inside(snapshot, [id]).add(id)]));
  // A node fits a dimension if any of these values is chosen. An empty list, as for the execution
  // status of anything but a task, means that no choice there can fit.
  const valuesOf = (node: CaseGraphNode, dimension: GraphFilterDimension): string[] => {
    const { workCategory = 'unclassified', workTags = [], status = 'planned' } = node.revision.data;
    if (dimension === 'stageIds') return stageIds.filter((id) => members.get(id)!.has(node.id));
    if (dimension === 'workCategories') return [...new Set([workCategory, ...workTags])];
    if (dimension === 'executionStatuses') return node.kind === 'task' ? [status] : [];
    return [dimension === 'kinds' ? node.kind : node.needsReview ? 'changed' : node.revision.review.status];
  };
  const search = (filters.search ?? '').trim().toLowerCase();
  // Dimensions must all fit, while the values chosen within one are alternatives. The one named by
  // except is passed over, which facetsOf relies on. An empty search fits every text.
  const fits = (node: CaseGraphNode, except?: keyof CaseGraphFilters) => {
    const { title, body = '', notes = '' } = node.revision.data;
    if (!`${title} ${body} ${notes}`.toLowerCase().includes(search)) return false;
    return dimensions.every((dimension) => {
      const chosen: readonly string[] = filters[dimension] ?? [];
      return (
        dimension === except || chosen.length === 0 || valuesOf(node, dimension).some((value) => chosen.includes(value))
      );
    });
  };
  const filtering = search !== '' || dimensions.some((dimension) => (filters[dimension] ?? []).length > 0);
  const hidden = inside(snapshot, collapsed);
  const evidence = new Set(expandedEvidenceNodeIds);
  // The set grows while it is looped over, so evidence of evidence is reached too.
  for (const id of evidence) {
    const { kind } = snapshot.nodes.find((node) => node.id === id) ?? {};
    // A stage, task or artifact met on the way is noted but not followed unless it was asked for.
    // If T1 is expanded and shares evidence with T2, the walk stops at T2, and what T2 alone rests
    // on stays out.
    if (mainKinds.has(kind ?? '') && !expandedEvidenceNodeIds.includes(id)) continue;
    for (const relation of snapshot.relations) {
      if (!provenanceKinds.has(relation.kind)) continue;
      if (relation.from === id) evidence.add(relation.to);
      if (relation.to === id) evidence.add(relation.from);
    }
  }
  const isDrawn = ({ id, kind }: CaseGraphNode) => !hidden.has(id) && (mainKinds.has(kind) || evidence.has(id));
  // While filtering, collapsed and expanded nodes make no difference to what matches.
  const matches = active.filter((node) => (filtering ? fits(node) : isDrawn(node)));
  // An offset past the end falls back to the last page: with 250 matches and a limit of 100, 900
  // becomes 200. Without matches the inner value is -100, and the maximum makes it 0.
  const offset = Math.min(query.offset ?? 0, Math.max(0, (Math.ceil(matches.length / limit) - 1) * limit));
  const page = matches.slice(offset, offset + limit).map(({ id }) => id);
  // These stages come on top of the limit, and matchedNodeIds does not name them unless the page
  // itself holds them.
  const around = stageIds.filter((id) => page.some((each) => members.get(id)!.has(each)));
  const shown = withNodes(snapshot, new Set([...page, ...around]));

  const facetsOf = (dimension: GraphFilterDimension) => {
    const counts = new Map<string, number>();
    // Each dimension is counted without its own filter, so the counts tell what another choice in
    // it would give.
    for (const node of active.filter((each) => fits(each, dimension))) {
      for (const value of valuesOf(node, dimension)) counts.set(value, (counts.get(value) ?? 0) + 1);
    }
    // Chosen values stay listed even when they count 0.
    for (const value of filters[dimension] ?? []) counts.set(value, counts.get(value) ?? 0);
    return [...counts].map(([value, count]) => {
      const stage = dimension === 'stageIds' && snapshot.nodes.find(({ id }) => id === value);
      return { value, count, ...(stage && { label: stage.revision.data.title }) };
    });
  };
  // Counts all active tasks of the stage, also those that the filters or the page leave out.
  const summaryOf = (stageId: string): StageSummary => {
    const tasks = active.filter(({ id, kind }) => kind === 'task' && members.get(stageId)!.has(id));
    const statuses: Record<string, number> = {};
    for (const { revision } of tasks) {
      const { status = 'planned' } = revision.data;
      statuses[status] = (statuses[status] ?? 0) + 1;
    }
    const reviewPending = tasks.filter((task) => task.needsReview || task.revision.review.status === 'pending').length;
    return { total: tasks.length, statuses, reviewPending };
  };
  // Archived relations are dropped before the cut to 1000, so they take up none of it.
  return {
    ...shown,
    relations: shown.relations.filter(({ revision }) => !revision.archived).slice(0, 1000),
    query: {
      total: matches.length,
      offset,
      limit,
      filtering,
      matchedNodeIds: page,
      facets: {
        stageIds: facetsOf('stageIds'),
        workCategories: facetsOf('workCategories'),
        executionStatuses: facetsOf('executionStatuses'),
        reviewStatuses: facetsOf('reviewStatuses'),
        kinds: facetsOf('kinds'),
      },
      stages: Object.fromEntries(stageIds.map((id) => [id, summaryOf(id)])),
    },
  };
}

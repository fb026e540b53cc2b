/*
 * Answers a query on a view of the case with one page of matching nodes, the ancestors and
 * relations around them, counts for each filter dimension and a summary of the stages. The query
 * is checked first; then the nodes are narrowed by neighbourhood and text, and after that either
 * by the chosen values or, when nothing is filtered, by what is expanded and collapsed. Stages,
 * entries and search texts are remembered by the identity of views, lists and revisions, so none
 * of these may be changed in place. The stepwise form yields between the longer parts, and the
 * plain one runs it through at once.
 */
import { isRecord } from '../read-json.ts';
import {
  type CaseGraphFilters,
  type CaseGraphNode,
  type CaseGraphQuery,
  type CaseGraphSnapshot,
  type GraphFacet,
  type GraphFilterDimension,
  graphNodeKinds,
  type NodeRevision,
  type StageSummary,
  taskStatuses,
} from '../graph-records.ts';
import { atOnce, type Steps } from './steps.ts';
import { byPlace, findById, ListForm, ofKinds } from './growing-lists.ts';
import { relationsOf } from './relations-of.ts';
import { edge } from './validate-topology.ts';
import { activeNode, ancestorsOf, below, evidenceOf, mainKinds, neighbours } from './view-structure.ts';

/**
 * Bounds a page together with its ancestors. A page has at most 100 nodes, so there is room left
 * for the structure.
 */
const maxShown = 200;
const maxRelations = 1000;
const maxPage = 100;
const maxListed = 10_000;

const dimensions = [
  'stageIds',
  'workCategories',
  'executionStatuses',
  'reviewStatuses',
  'kinds',
] as const satisfies readonly GraphFilterDimension[];
/**
 * Stage ids and work categories are missing here because they come from the case itself: an
 * unknown one isn't refused, it just matches nothing.
 */
const accepted: Partial<Record<GraphFilterDimension, readonly unknown[]>> = {
  executionStatuses: taskStatuses,
  reviewStatuses: ['pending', 'confirmed', 'changed'],
  kinds: graphNodeKinds,
};

export function validateGraphFilters(filters: unknown): void {
  if (filters === undefined) return;
  require(isRecord(filters), '办案图筛选无效');
  const { search } = filters as CaseGraphFilters;
  require(search === undefined || isText(search, 2000), '搜索文本无效');
  const values = dimensions.map(
    (dimension) => [dimension, (filters as CaseGraphFilters)[dimension] as unknown] as const,
  );
  // The shape of every list is checked before any value is looked up, so the second loop can treat
  // what is there as an array.
  for (const [, list] of values) {
    const isList = Array.isArray(list) && list.length <= 200 && list.every((value) => isText(value, 500));
    require(list === undefined || isList, '办案图筛选无效');
  }
  for (const [dimension, list] of values) {
    const known = accepted[dimension];
    const isKnown = !known || ((list ?? []) as unknown[]).every((value) => known.includes(value));
    require(isKnown, '办案图筛选值无效');
  }
}

/** One page of the nodes that match, with the structure around them and the counts of what else there is. */
export function queryGraphSnapshot(snapshot: CaseGraphSnapshot, query: CaseGraphQuery): CaseGraphSnapshot {
  return atOnce(queryStepwise(snapshot, query));
}

/** All passages of a case are looked through, and counted. */
export function* queryStepwise(snapshot: CaseGraphSnapshot, query: CaseGraphQuery): Steps<CaseGraphSnapshot> {
  const { filters, limit, offset } = checkQuery(query);
  const { locateNodeId, relatedToNodeId, collapsed = [], expandedEvidenceNodeIds = [] } = query;
  const stages = stagesIn(snapshot);

  // An id that isn't a string, is unknown or belongs to an archived node is refused alike, instead
  // of giving an empty page.
  const isThere = typeof relatedToNodeId === 'string' && activeNode(snapshot, relatedToNodeId) !== undefined;
  require(relatedToNodeId === undefined || isThere, '关联节点不属于当前案件版本');
  const related = isThere ? neighbours(snapshot, relatedToNodeId) : undefined;
  const search = (filters.search ?? '').trim().toLocaleLowerCase();
  // Makes the texts in pieces beforehand; otherwise the filter below would make them all in one go
  // at the first search.
  if (search !== '') yield* prepareSearch(snapshot);
  const all = entries.of(snapshot.nodes, entryOf);
  yield;
  const found = all.filter(
    ({ node, isSearched }) =>
      isSearched &&
      (!related || related.has(node.id)) &&
      (search === '' || searchedText(node.revision).includes(search)),
  );
  yield;
  // An empty list counts as no choice, not as a choice that nothing fits.
  const chosen = dimensions.flatMap((dimension) => {
    const values: readonly string[] = filters[dimension] ?? [];
    return values.length > 0 ? [{ dimension, values: new Set(values) }] : [];
  });
  /** Each dimension is counted without its own choice, else the other values would all show 0. */
  const matching = (except?: GraphFilterDimension) => {
    const others = chosen.filter(({ dimension }) => dimension !== except);
    // Values of one dimension are alternatives, while the dimensions must all fit: kinds task with
    // statuses done or blocked finds tasks that are either.
    const fits = (entry: Entry) =>
      others.every(({ dimension, values }) => valuesOf(entry, dimension, stages).some((value) => values.has(value)));
    return others.length > 0 ? found.filter(fits) : found;
  };

  // Any filter turns off collapsing and expanding, so a match inside a collapsed stage is still
  // found.
  const filtering = related !== undefined || search !== '' || chosen.length > 0;
  const hidden = filtering ? new Set<string>() : below(snapshot, collapsed);
  const evidence = filtering ? new Set<string>() : evidenceOf(snapshot, expandedEvidenceNodeIds);
  // Collapsing wins over expanding: evidence that lies below a collapsed node stays hidden.
  const isOnCanvas = ({ node: { id, kind } }: Entry) => (mainKinds.has(kind) || evidence.has(id)) && !hidden.has(id);
  const matches = (filtering ? matching() : found.filter(isOnCanvas)).map(({ node }) => node);
  yield;
  const start = offsetOf(matches, offset, limit, locateNodeId);
  const page = matches.slice(start, start + limit);

  const shown = new Set(page.map(({ id }) => id));
  // The node whose neighbours are asked for is shown with them, though it isn't counted as a
  // match.
  if (relatedToNodeId !== undefined) shown.add(relatedToNodeId);
  for (const { id } of page) {
    for (const ancestor of ancestorsOf(snapshot, id)) {
      // Matches are in the set before any ancestor is, so the limit can cost ancestors but no node
      // of the page.
      if (shown.size >= maxShown) break;
      if (ancestor !== snapshot.caseId) shown.add(ancestor);
    }
  }
  // Starting from the `to` end meets each relation at one node only, so none comes twice. Both
  // ends must be shown, else a line would lead to nowhere.
  const relations = [...shown]
    .flatMap((id) => relationsOf(snapshot, 'to', id))
    .filter(({ from, revision }) => shown.has(from) && !revision.archived)
    .sort(byPlace(snapshot.relations));
  const nodes = [...shown].map((id) => findById(snapshot.nodes, id)!).sort(byPlace(snapshot.nodes));
  const facets: Partial<Record<GraphFilterDimension, GraphFacet[]>> = {};
  for (const dimension of dimensions) {
    yield;
    facets[dimension] = countValues(snapshot, matching(dimension), dimension, filters[dimension] ?? [], stages);
  }
  yield;
  // What the query doesn't touch, such as the progress, is passed on from the view. `truncated`
  // tells that there are matches outside this page, before or behind it, or that relations were
  // cut off.
  return {
    ...snapshot,
    nodes,
    relations: relations.slice(0, maxRelations),
    truncated: page.length < matches.length || relations.length > maxRelations,
    query: {
      total: matches.length,
      offset: start,
      limit,
      filtering,
      matchedNodeIds: page.map(({ id }) => id),
      facets: facets as Record<GraphFilterDimension, GraphFacet[]>,
      stages: summarise(snapshot, stages),
    },
  };
}

function checkQuery(query: CaseGraphQuery): { filters: CaseGraphFilters; limit: number; offset: number } {
  require(isRecord(query as unknown), '办案图查询无效');
  const { filters = {}, limit = maxPage, offset = 0, collapsed, expandedEvidenceNodeIds } = query;
  validateGraphFilters(filters);
  // Strings, NaN and fractions fail the integer test, so the arithmetic on pages below needs no
  // further checks.
  const isPage = Number.isInteger(limit) && limit >= 1 && limit <= maxPage && Number.isInteger(offset) && offset >= 0;
  require(isPage, '办案图分页无效');
  for (const list of [collapsed, expandedEvidenceNodeIds] as unknown[]) {
    const isList = Array.isArray(list) && list.length <= maxListed && list.every((id) => typeof id === 'string');
    require(list === undefined || isList, '办案图展开状态无效');
  }
  return { filters, limit, offset };
}

/** The stages that each node belongs to. One that belongs to none isn't there. */
type Stages = ReadonlyMap<string, readonly string[]>;

/**
 * Held weakly: what was worked out for a view goes when the view does.
 */
const stagesOfViews = new WeakMap<CaseGraphSnapshot, Stages>();

/** Worked out once for each view: it is asked page by page, and at each letter that is typed. */
function stagesIn(snapshot: CaseGraphSnapshot): Stages {
  const known = stagesOfViews.get(snapshot);
  if (known) return known;
  const stages = new Map<string, string[]>();
  for (const { id } of activeStages(snapshot)) {
    // A stage counts as its own member. A task in a stage that lies in another one belongs to
    // both.
    for (const member of [id, ...below(snapshot, [id])]) edge(stages, member, id);
  }
  stagesOfViews.set(snapshot, stages);
  return stages;
}

function activeStages({ nodes }: CaseGraphSnapshot): CaseGraphNode[] {
  return ofKinds(nodes, 'stage').filter(({ revision }) => !revision.archived);
}

const unclassified: readonly string[] = ['unclassified'];
const nothing: readonly string[] = [];
/**
 * One shared list for each value, so that entries of ten thousands of nodes don't each make their
 * own. They must not be changed.
 */
const single = Object.fromEntries(
  [...graphNodeKinds, ...taskStatuses, 'pending', 'confirmed', 'changed'].map((value) => [value, [value]]),
);

/** What a node has to do with a search, apart from where it lies. */
interface Entry {
  readonly node: CaseGraphNode;
  readonly isSearched: boolean;
  /**
   * Stages are left out because they depend on other nodes: an entry is kept as long as its own
   * node object stays the same, even if an ancestor has moved.
   */
  readonly values: Readonly<Record<Exclude<GraphFilterDimension, 'stageIds'>, readonly string[]>>;
}

const entries = new ListForm<CaseGraphNode, Entry>();

function entryOf(node: CaseGraphNode): Entry {
  const { kind, needsReview, revision } = node;
  const { workCategory, workTags, status = 'planned' } = revision.data;
  // A category that is repeated among the tags counts once. Nodes other than tasks get no
  // execution status, so any choice of one drops them, and a needed review outranks the status
  // stored in the revision.
  const categories = workCategory ? [workCategory] : unclassified;
  return {
    node,
    isSearched: kind !== 'case' && !revision.archived,
    values: {
      workCategories: workTags ? [...new Set([...categories, ...workTags])] : categories,
      executionStatuses: kind === 'task' ? single[status]! : nothing,
      reviewStatuses: single[needsReview ? 'changed' : revision.review.status]!,
      kinds: single[kind]!,
    },
  };
}

function valuesOf({ node, values }: Entry, dimension: GraphFilterDimension, stages: Stages): readonly string[] {
  return dimension === 'stageIds' ? (stages.get(node.id) ?? nothing) : values[dimension];
}

function summarise(snapshot: CaseGraphSnapshot, memberships: Stages): Record<string, StageSummary> {
  const stages = new Map<string, { total: number; statuses: StageSummary['statuses']; reviewPending: number }>();
  // Stages without tasks are entered too and show 0. Memberships come from the same active stages,
  // so the lookup further down finds its entry.
  for (const { id } of activeStages(snapshot)) stages.set(id, { total: 0, statuses: {}, reviewPending: 0 });
  for (const [nodeId, stageIds] of memberships) {
    const { kind, needsReview, revision } = findById(snapshot.nodes, nodeId)!;
    if (kind !== 'task') continue;
    const { status = 'planned' } = revision.data;
    for (const id of stageIds) {
      const stage = stages.get(id)!;
      stage.total += 1;
      stage.statuses = { ...stage.statuses, [status]: (stage.statuses[status] ?? 0) + 1 };
      // A confirmed task whose review is needed again counts as pending, but once only.
      if (needsReview || revision.review.status !== 'confirmed') stage.reviewPending += 1;
    }
  }
  return Object.fromEntries(stages);
}

const texts = new WeakMap<NodeRevision, string>();
/**
 * Holds the nodes themselves and serves just as a mark that the texts of a list were made. A list
 * grown from a marked one counts as begun, and its few new texts are made when the filter asks for
 * them.
 */
const searchedBefore = new ListForm<CaseGraphNode, CaseGraphNode>();

function* prepareSearch({ nodes }: CaseGraphSnapshot): Steps<void> {
  if (!searchedBefore.isBegun(nodes)) yield* prepareTexts(nodes);
  // Marked only after the texts are done: a search abandoned halfway must not pass for a finished
  // one.
  searchedBefore.of(nodes, (node) => node);
}

function* prepareTexts(nodes: readonly CaseGraphNode[]): Steps<void> {
  for (const [position, { revision }] of nodes.entries()) {
    searchedText(revision);
    if (position % 100 === 0) yield;
  }
}

/** Everything a person may look for, in small letters. A revision never changes, so its text is made once. */
function searchedText(revision: NodeRevision): string {
  const known = texts.get(revision);
  // Compared with undefined, since a revision without any text has an empty string, which is a
  // result as well.
  if (known !== undefined) return known;
  const { title, body, notes, workCategory, workTags = [] } = revision.data;
  const text = [title, body, notes, workCategory, ...workTags].filter(Boolean).join(' ').toLocaleLowerCase();
  texts.set(revision, text);
  return text;
}

/** A wanted page behind the end becomes the last one; one with a wanted node is found by that. */
function offsetOf(
  matches: readonly CaseGraphNode[],
  offset: number,
  limit: number,
  located: string | undefined,
): number {
  // With a limit of 10, a node at position 23 gives the start 20.
  const index = located === undefined ? -1 : matches.findIndex(({ id }) => id === located);
  if (index >= 0) return Math.floor(index / limit) * limit;
  // 23 matches with a limit of 10 make three pages, the last from 20. Without matches the formula
  // gives -10, which is raised to 0.
  const last = Math.max(0, (Math.ceil(matches.length / limit) - 1) * limit);
  return Math.min(offset, last);
}

function countValues(
  snapshot: CaseGraphSnapshot,
  found: readonly Entry[],
  dimension: GraphFilterDimension,
  chosen: readonly string[],
  stages: Stages,
): GraphFacet[] {
  const counts = new Map<string, number>();
  for (const entry of found) {
    // A node with two tags counts for both, so the counts may add up to more than the nodes found.
    for (const value of valuesOf(entry, dimension, stages)) counts.set(value, (counts.get(value) ?? 0) + 1);
  }
  // A chosen value that nothing has any more stays in the list, so that it can still be unchosen.
  for (const value of chosen) if (!counts.has(value)) counts.set(value, 0);
  // A chosen id that is no active node has no title to show and is labelled with itself.
  const labelOf = (id: string) => activeNode(snapshot, id)?.revision.data.title ?? id;
  return Array.from(counts, ([value, count]) => ({
    value,
    count,
    ...(dimension === 'stageIds' && { label: labelOf(value) }),
  }));
}

const isText = (value: unknown, limit: number) => typeof value === 'string' && value.length <= limit;

/**
 * The assertion lets the compiler treat the condition as true afterwards, so later lines need no
 * check of their own.
 */
function require(condition: boolean, message: string): asserts condition {
  if (!condition) throw new Error(message);
}

/*
 * Describes, as plain JSON Schema objects, the two larger inputs that the graph tools hand to a
 * model: the query of a read and one change of a batch. Small builders nest into each other, so
 * closed objects and capped lists keep one form. Task statuses, fact origins and relation kinds
 * come from the shared records, so a value added there is offered here as well. Conditions between
 * fields, such as an origin that only a fact has, stand in the descriptions, because the schema
 * itself doesn't express them.
 */
import {
  factOrigins,
  graphNodeKinds,
  graphRelationKinds,
  milestones,
  taskStatuses,
} from '../../../../common/graph-records.ts';

/** The shapes in which an agent asks about a graph and changes it. Who may do what is decided by the graph itself. */

const text = { type: 'string' };
const count = { type: 'integer', minimum: 0 };

/**
 * Closes the object, so that a misspelt or invented property is invalid instead of being passed
 * over. Without `required` every property is optional: only({ a: text }) accepts {} but not { b: 1
 * }.
 */
function only(properties: Record<string, object>, required: readonly string[] = []): object {
  return { type: 'object', additionalProperties: false, properties, required };
}

function oneOf(values: readonly string[]): object {
  return { type: 'string', enum: values };
}

function upTo200(items: object): object {
  return { type: 'array', maxItems: 200, items };
}

const queryStrings = upTo200({ type: 'string', maxLength: 500 });
const nodeIds = { type: 'array', maxItems: 10_000, items: text };

export const graphQuerySchema = only({
  filters: only({
    search: { type: 'string', maxLength: 2000, description: '在标题和正文中查找。' },
    stageIds: queryStrings,
    workCategories: queryStrings,
    executionStatuses: upTo200(oneOf(taskStatuses)),
    reviewStatuses: upTo200(oneOf(['pending', 'confirmed', 'changed'])),
    kinds: upTo200(oneOf(graphNodeKinds)),
  }),
  offset: count,
  limit: { type: 'integer', minimum: 1, maximum: 100 },
  locateNodeId: { type: 'string', description: '翻到含有此节点的一页。' },
  relatedToNodeId: { type: 'string', description: '只要与此节点有关系的节点。' },
  collapsed: nodeIds,
  expandedEvidenceNodeIds: nodeIds,
});

const completionCriterion = only(
  {
    kind: oneOf(['taskDone', 'reviewConfirmed', 'milestone']),
    nodeId: text,
    milestone: { ...oneOf(milestones), description: '仅用于 milestone，并且必填。' },
  },
  ['kind', 'nodeId'],
);

/**
 * Shared by createNode, which requires the title, and updateNode, which requires none of them, so
 * that an update can name just the fields it changes.
 */
const nodeFields = {
  title: { type: 'string', description: '最多 500 个字符。' },
  body: text,
  notes: text,
  date: text,
  workCategory: text,
  status: { ...oneOf(taskStatuses), description: '只用于任务（task）。' },
  origin: { ...oneOf(factOrigins), description: '只用于事实（fact），并且必填。' },
  file: only({ fileId: text, versionId: text }, ['fileId']),
  anchorId: text,
  workTags: { type: 'array', items: text },
  completionCriteria: {
    type: 'array',
    items: completionCriterion,
    description: '只用于阶段和任务。',
  },
};

/**
 * The fixed `op` tells the branches of `oneOf` apart, since an input may match just one of them.
 * It is required here for each change, so callers list only the other required names.
 */
function change(op: string, properties: Record<string, object>, required: readonly string[]): object {
  return only({ op: { const: op }, ...properties }, ['op', ...required]);
}

/**
 * The kinds for createNode are written out instead of taken from graphNodeKinds, because an agent
 * can't create each of them: a source passage, for one, comes from a file.
 */
export const graphAgentChangeSchema = {
  oneOf: [
    change(
      'createNode',
      {
        id: { type: 'string', description: '自拟的标识，供同一批中的关系引用。' },
        kind: oneOf(['stage', 'task', 'fact', 'issue', 'artifact']),
        parentId: { type: 'string', description: '归属的阶段或任务。' },
        data: only(nodeFields, ['title']),
      },
      ['kind', 'data'],
    ),
    change('updateNode', { nodeId: text, data: only(nodeFields) }, ['nodeId', 'data']),
    change('archiveNode', { nodeId: text }, ['nodeId']),
    change(
      'createRelation',
      {
        id: text,
        kind: oneOf(graphRelationKinds),
        from: text,
        to: text,
        targetRevisionId: { type: 'string', description: '依据的准确版本。' },
        note: text,
      },
      ['kind', 'from', 'to'],
    ),
    change('updateRelation', { relationId: text, targetRevisionId: text, note: text }, ['relationId']),
    change('archiveRelation', { relationId: text }, ['relationId']),
    change('setProgress', { nodeId: text, percent: { type: 'number', minimum: 0, maximum: 100 }, reason: text }, [
      'nodeId',
      'percent',
      'reason',
    ]),
  ],
};

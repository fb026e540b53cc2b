/*
 * Chinese and English words for the kinds of graph nodes, task statuses and relations. Each table
 * is keyed by its whole union type, so a new member without words fails the type check.
 */
import type { GraphNodeKind, GraphRelationKind, TaskStatus } from '../../../common/graph-records.ts';

/**
 * The order matters: a pair is spread into the label function, as in `l(...kindLabels[kind])`,
 * which takes Chinese first.
 */
type Pair = readonly [chinese: string, english: string];

export const kindLabels: Readonly<Record<GraphNodeKind, Pair>> = {
  case: ['案件', 'Case'],
  stage: ['阶段', 'Stage'],
  task: ['办理任务', 'Task'],
  fact: ['事实', 'Fact'],
  issue: ['争点', 'Issue'],
  artifact: ['成果', 'Result'],
  material: ['材料', 'Material'],
  source: ['依据', 'Source'],
};

export const statusLabels: Readonly<Record<TaskStatus, Pair>> = {
  planned: ['待办理', 'To do'],
  active: ['办理中', 'In progress'],
  done: ['执行完成', 'Execution complete'],
  blocked: ['受阻', 'Blocked'],
  skipped: ['已跳过', 'Skipped'],
};

export const relationLabels: Readonly<Record<GraphRelationKind, Pair>> = {
  contains: ['包含', 'Contains'],
  dependsOn: ['依赖', 'Depends on'],
  produces: ['产出', 'Produces'],
  basedOn: ['基于', 'Based on'],
  supports: ['支持', 'Supports'],
  contradicts: ['反驳', 'Contradicts'],
  cites: ['引用', 'Cites'],
  relatedTo: ['相关', 'Related'],
};

/*
 * Checks the content of a single node field by field and ends at the first rule that fails, so the
 * order of the checks decides which message is shown. The kind of the node decides which fields
 * may appear: a status belongs to tasks, an origin to facts. Nothing here looks at other nodes;
 * whether a named node exists is left to the check of the whole structure.
 */
import { isRecord } from '../read-json.ts';
import { factOrigins, type GraphNodeKind, milestones, type NodeData, taskStatuses } from '../graph-records.ts';
import { requireValue, text } from './errors.ts';

/**
 * A field added to NodeData has to be listed here too, or nodes that carry it are refused. The
 * compiler catches a wrong name, but not a forgotten one.
 */
const dataKeys: ReadonlySet<string> = new Set([
  'title',
  'body',
  'notes',
  'status',
  'origin',
  'file',
  'anchorId',
  'date',
  'legacyId',
  'legacyData',
  'progressOverride',
  'completionCriteria',
  'workCategory',
  'workTags',
] satisfies (keyof NodeData)[]);

export const maxBodyLength = 200_000;
const textLimits = { body: maxBodyLength, notes: 20_000, date: 500 };
const maxCriteria = 1000;
const criterionKinds: readonly unknown[] = ['taskDone', 'reviewConfirmed', 'milestone'];

/** What a node of this kind may hold. The first broken rule is told. */
export function validateData(kind: GraphNodeKind, data: unknown): asserts data is NodeData {
  requireValue(isRecord(data), '节点内容无效。');
  for (const key of Object.keys(data)) requireValue(dataKeys.has(key), `节点字段不受支持：${key}`);
  text(data['title'], '节点名称', 500);
  for (const [key, limit] of Object.entries(textLimits)) {
    // Only undefined counts as left out: null is refused here, while an empty text passes.
    requireValue(isShortText(data[key], limit), `节点${key}无效。`);
  }
  requireValue(isShortText(data['workCategory'], 120), '工作分类无效。');
  requireValue(areTags(data['workTags']), '工作标签无效。');
  const { status, origin, file, progressOverride, completionCriteria } = data;
  const isOneOf = (values: readonly unknown[], value: unknown) => value === undefined || values.includes(value);
  requireValue(
    status === undefined || (kind === 'task' && isOneOf(taskStatuses, status)),
    '办理状态仅适用于任务节点。',
  );
  requireValue(origin === undefined || (kind === 'fact' && isOneOf(factOrigins, origin)), '事实来源类型无效。');
  // With the line before, a fact must have a listed origin and other kinds must have none.
  requireValue(kind !== 'fact' || origin !== undefined, '事实必须区分材料记载、当事人陈述、推断或旧数据未分类。');
  if (isGiven(file)) {
    text(memberOf(file, 'fileId'), '文件标识', 500);
    text(memberOf(file, 'versionId'), '文件版本', 500);
  }
  if (isGiven(progressOverride)) {
    requireValue(kind === 'stage' || kind === 'case', '只有案件或阶段可调整显示进度。');
    const percent = memberOf(progressOverride, 'percent');
    // Both ends count and fractions pass: 0, 33.5 and 100 are fine, 100.5 is not. NaN fails both
    // comparisons.
    const isPercent = typeof percent === 'number' && percent >= 0 && percent <= 100;
    requireValue(isPercent, '显示进度须在0到100之间。');
    text(memberOf(progressOverride, 'reason'), '调整理由', 2000);
  }
  if (isGiven(completionCriteria)) {
    requireValue(kind === 'stage' || kind === 'task', '完成条件仅适用于阶段和任务。');
    checkCriteria(completionCriteria);
  }
}

function checkCriteria(criteria: unknown): void {
  requireValue(Array.isArray(criteria) && criteria.length <= maxCriteria, '完成条件无效。');
  for (const criterion of criteria as unknown[]) {
    text(memberOf(criterion, 'nodeId'), '完成条件节点', 500);
    const kind = memberOf(criterion, 'kind');
    requireValue(criterionKinds.includes(kind), '完成条件类型无效。');
    // Worked out for each criterion, but it counts only for the kind 'milestone'; a 'taskDone'
    // without one passes.
    const isMilestone = (milestones as readonly unknown[]).includes(memberOf(criterion, 'milestone'));
    requireValue(kind !== 'milestone' || isMilestone, '里程碑类型无效。');
  }
}

const isGiven = (value: unknown) => value !== undefined && value !== null;

/**
 * Gives undefined for null, texts and the like, so that a malformed entry meets the next check
 * instead of a TypeError.
 */
function memberOf(value: unknown, name: string): unknown {
  return isRecord(value) ? value[name] : undefined;
}

function isShortText(value: unknown, limit: number): boolean {
  return value === undefined || (typeof value === 'string' && value.length <= limit);
}

function areTags(tags: unknown): boolean {
  // The limit counts surrounding spaces as well, though a tag of nothing but spaces is refused.
  const isTag = (tag: unknown) => typeof tag === 'string' && tag.trim() !== '' && tag.length <= 120;
  return tags === undefined || (Array.isArray(tags) && tags.length <= 20 && tags.every(isTag));
}

/*
 * Checks the outer form of one graph change before its fields are read as typed ones: a known op,
 * the ids which that op needs, and the optional basis and note of a relation. The first check that
 * fails throws a GraphValidationError. Of a node's data it only asks that it is an object.
 */
import { isRecord } from '../read-json.ts';
import type { CaseGraphChange } from '../graph-records.ts';
import { requireValue, text } from './errors.ts';

/**
 * The satisfies clause catches a misspelt op, not a missing one: an op added to the type is
 * refused until it is listed here too.
 */
const changeOps: ReadonlySet<string> = new Set([
  'createNode',
  'updateNode',
  'archiveNode',
  'confirmNode',
  'setProgress',
  'milestone',
  'createRelation',
  'updateRelation',
  'archiveRelation',
] satisfies CaseGraphChange['op'][]);

/** The form of one change. Pages and models send them, so nothing is taken for granted. */
export function changeEnvelope(change: unknown): asserts change is CaseGraphChange {
  requireValue(isRecord(change), '每项图修改必须是操作对象。');
  const { op, data, targetRevisionId, note } = change;
  requireValue(typeof op === 'string' && changeOps.has(op), '图修改操作不受支持。');
  if (op === 'createNode' || op === 'updateNode') requireValue(isRecord(data), '节点修改必须提供内容对象。');
  if (op === 'createRelation') {
    text(change['from'], '关系起点', 500);
    text(change['to'], '关系终点', 500);
  } else if (op === 'updateRelation' || op === 'archiveRelation') text(change['relationId'], '关系标识', 500);
  else if (op !== 'createNode') text(change['nodeId'], '节点标识', 500);
  // The basis and the note are checked for these two ops alone; the others pass without a look at
  // them.
  if (op !== 'createRelation' && op !== 'updateRelation') return;
  if (targetRevisionId !== undefined) text(targetRevisionId, '依据版本', 500);
  const isNote = note === undefined || (typeof note === 'string' && note.length <= 2000);
  requireValue(isNote, '关系说明必须是不超过2000字的文本。');
}

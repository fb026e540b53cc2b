/*
 * Chinese and English labels for the origins, kinds of change and task states in a file history,
 * kept as pairs that can be spread into a two-language label function.
 */
import type { FileHistoryEntry, OrganizationTask } from '../../../common/case.ts';

type Pair = readonly [chinese: string, english: string];

/**
 * The keys are plain strings, so the compiler doesn't notice an origin without a label.
 */
export const originLabels: Readonly<Record<string, Pair>> = {
  agent: ['Agent', 'Agent'],
  received: ['导入', 'Imported'],
  external: ['外部修改', 'External'],
  legacy: ['既有版本', 'Existing version'],
  restored: ['恢复', 'Restored'],
  user: ['用户', 'User'],
};

/**
 * Keyed by the union of kinds: a new kind without a label fails to compile.
 */
export const kindLabels: Readonly<Record<FileHistoryEntry['kind'], Pair>> = {
  created: ['新增', 'Created'],
  modified: ['修改', 'Modified'],
  moved: ['移动／改名', 'Moved / renamed'],
  restored: ['恢复', 'Restored'],
  missing: ['文件缺失', 'Missing'],
};

export const taskLabels: Readonly<Record<OrganizationTask['status'], Pair>> = {
  running: ['进行中', 'Running'],
  completed: ['已完成', 'Completed'],
  partial: ['部分完成', 'Partially completed'],
  failed: ['失败', 'Failed'],
  cancelled: ['已取消', 'Cancelled'],
};

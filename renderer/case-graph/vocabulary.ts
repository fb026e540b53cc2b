import type { Actor } from '../../common/case.ts';
import {
  type CaseGraphLayout,
  type FactOrigin,
  type GraphNodeKind,
  type GraphRelationKind,
  type Milestone,
  provenanceKinds,
  type TaskStatus,
} from '../../common/graph-records.ts';
import { failureMessage } from '../ui/failure-message.ts';

/** What the graph's view calls things. Colours tell states only; kinds are told by name and sign. */

export type Pair = readonly [chinese: string, english: string];

export const graphWorkCategories = [
  'analysis',
  'evidence',
  'chronology',
  'drafting',
  'contract',
  'hearing',
  'citation',
  'quality',
] as const;

/** The workflow itself; everything else is what it rests on. */
export const mainKinds: ReadonlySet<GraphNodeKind> = new Set(['stage', 'task', 'artifact']);
/** Relations that name the exact revision of what something rests on. */
export const basisKinds = provenanceKinds;
/** What can contain others. */
export const containerKinds: ReadonlySet<GraphNodeKind> = new Set(['case', 'stage', 'task']);

export const nodeNames: Readonly<Record<GraphNodeKind, Pair>> = {
  case: ['案件', 'Case'],
  stage: ['阶段', 'Stage'],
  task: ['任务', 'Task'],
  fact: ['事实', 'Fact'],
  issue: ['问题', 'Issue'],
  artifact: ['成果', 'Artifact'],
  material: ['材料', 'Material'],
  source: ['出处', 'Source'],
};

export const nodeIcons: Readonly<Record<GraphNodeKind, string>> = {
  case: '▣',
  stage: '▤',
  task: '☑',
  fact: '≡',
  issue: '?',
  artifact: '▧',
  material: '▥',
  source: '§',
};

export const relationNames: Readonly<Record<GraphRelationKind, Pair>> = {
  contains: ['包含', 'Contains'],
  dependsOn: ['依赖', 'Depends on'],
  produces: ['产出', 'Produces'],
  basedOn: ['依据', 'Based on'],
  supports: ['支持', 'Supports'],
  contradicts: ['矛盾', 'Contradicts'],
  cites: ['引用', 'Cites'],
  relatedTo: ['关联', 'Related to'],
};

export const taskNames: Readonly<Record<TaskStatus, Pair>> = {
  planned: ['待办理', 'Planned'],
  active: ['办理中', 'In progress'],
  blocked: ['受阻', 'Blocked'],
  done: ['执行完成', 'Execution complete'],
  skipped: ['已跳过', 'Skipped'],
};

export const statusIcons: Readonly<Record<TaskStatus, string>> = {
  planned: '○',
  active: '◷',
  blocked: '!',
  done: '✓',
  skipped: '–',
};

export const workCategoryNames: Readonly<Record<(typeof graphWorkCategories)[number] | 'unclassified', Pair>> = {
  analysis: ['案情分析', 'Case analysis'],
  evidence: ['调查取证', 'Evidence'],
  chronology: ['事实时间线', 'Chronology'],
  drafting: ['文书起草', 'Drafting'],
  contract: ['合同审查', 'Contract review'],
  hearing: ['庭前准备', 'Hearing preparation'],
  citation: ['依据核验', 'Citation verification'],
  quality: ['出稿检查', 'Quality check'],
  unclassified: ['未分类', 'Unclassified'],
};

/** In the order of the work. */
export const milestoneNames: Readonly<Record<Milestone, Pair>> = {
  exported: ['已导出', 'Exported'],
  delivered: ['已交付', 'Delivered'],
  filed: ['已提交', 'Filed'],
  completed: ['已完成', 'Completed'],
};

export const originNames: Readonly<Record<FactOrigin, Pair>> = {
  record: ['材料记载', 'Material record'],
  statement: ['当事人陈述', 'Party statement'],
  inference: ['推断', 'Inference'],
  legacyUnknown: ['历史来源不明', 'Legacy origin unknown'],
};

/** In English as they are kept. */
export const actorNames: Readonly<Record<Actor['kind'], Pair>> = {
  human: ['律师', 'human'],
  agent: ['Agent', 'agent'],
  system: ['系统', 'system'],
};

export const reviewNames = {
  pending: ['待复核', 'To review'],
  confirmed: ['已复核', 'Reviewed'],
  changed: ['依据变化', 'Evidence changed'],
} as const satisfies Readonly<Record<string, Pair>>;

/** The classes of the state colours. A skipped task looks like one that was never begun, without its edge. */
export const statusTones: Readonly<Record<TaskStatus, string>> = {
  planned: 'tone-planned',
  active: 'tone-active',
  blocked: 'tone-blocked',
  done: 'tone-done',
  skipped: 'tone-planned',
};

export const name = (pair: Pair, zh: boolean): string => pair[zh ? 0 : 1];

export function blankLayout(): CaseGraphLayout {
  return { positions: {}, collapsed: [], viewport: { x: 0, y: 0, zoom: 1 } };
}

/** The sentence alone, without what the way to the page and the kind of error put before it. */
export function errorMessage(failure: unknown): string {
  return failureMessage(failure)
    .replace(/^Error invoking remote method (?:'[^']*'|"[^"]*"):\s*/, '')
    .replace(/^Error:\s*/, '')
    .replace(/^Graph(?:Conflict|Permission|Validation)Error:\s*/, '');
}

/** The case was changed by somebody else between reading and writing. */
export function isConflict(failure: unknown): boolean {
  return (
    (failure instanceof Error && failure.name === 'GraphConflictError') ||
    /\bGraphConflictError:/.test(failureMessage(failure))
  );
}

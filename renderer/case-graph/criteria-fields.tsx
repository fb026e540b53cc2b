/*
 * Edits a list of completion criteria without keeping a copy of it. Each change builds a new array
 * and hands it to onChange, and the rows change only when the parent passes that array back as
 * criteria. A row consists of a kind, a node and, for milestones, the milestone to be reached; the
 * kind decides which nodes are offered. Rows are keyed by their index, which suffices because they
 * hold no state of their own.
 */
import type { CaseGraphNode, CaseGraphSnapshot, CompletionCriterion, Milestone } from '../../common/graph-records.ts';
import { useLabels } from '../ui/i18n.tsx';
import { CloseIcon } from '../ui/icons.tsx';
import { NodeOptions } from './node-options.tsx';
import { milestoneNames, name, type Pair } from './vocabulary.ts';

/**
 * Typed by the criterion kinds, so a new kind doesn't compile until it is named here. The order of
 * the keys is the order of the options.
 */
const typeNames: Readonly<Record<CompletionCriterion['kind'], Pair>> = {
  taskDone: ['任务执行完成', 'Task execution complete'],
  reviewConfirmed: ['节点已复核', 'Node reviewed'],
  milestone: ['办理里程碑', 'Workflow milestone'],
};

interface CriteriaFieldsProps {
  criteria: readonly CompletionCriterion[];
  /**
   * The nodes that may be chosen; the snapshot is only passed on to NodeOptions.
   */
  candidates: readonly CaseGraphNode[];
  snapshot: CaseGraphSnapshot;
  onChange: (criteria: readonly CompletionCriterion[]) => void;
}

/** What has to be true before a stage or task counts as complete. */
export function CriteriaFields({ criteria, candidates, snapshot, onChange }: CriteriaFieldsProps) {
  const { zh, l } = useLabels();
  // Also supplies the default of an added criterion: the first task, or an empty nodeId when there
  // is none, which the required select then asks for.
  const tasks = candidates.filter(({ kind }) => kind === 'task');
  // with() copies the array, so the parent's list is never changed in place.
  const replace = (index: number, criterion: CompletionCriterion) => onChange(criteria.with(index, criterion));
  return (
    <fieldset className="criteria">
      <legend>{l('完成条件', 'Completion criteria')}</legend>
      <p className="hint">
        {l(
          '条件与人工复核分开记录；阶段默认按所含任务计算。',
          'Completion criteria are separate from review. Stages default to contained task progress.',
        )}
      </p>
      {criteria.map((criterion, index) => {
        const { kind, nodeId } = criterion;
        // Only tasks can be done. If a row on a stage is switched to taskDone, the stage is a
        // candidate but no task, so the select falls back to the empty choice; the criterion keeps
        // its nodeId until another node is picked.
        const listed = kind === 'taskDone' ? tasks : candidates;
        // One that lies outside what the page holds is kept; one of the wrong kind isn't.
        const isElsewhere = nodeId !== '' && !candidates.some(({ id }) => id === nodeId);
        return (
          <div key={index} className="criterion">
            <select
              className="field"
              aria-label={l('条件类型', 'Criterion type')}
              value={kind}
              onChange={({ target }) => {
                const next = target.value as CompletionCriterion['kind'];
                // The criterion is built anew instead of spread, so a milestone doesn't linger on
                // a kind that has none. The node is carried over, and a new milestone criterion
                // starts at 'delivered'.
                replace(
                  index,
                  next === 'milestone' ? { kind: next, nodeId, milestone: 'delivered' } : { kind: next, nodeId },
                );
              }}
            >
              {(Object.keys(typeNames) as CompletionCriterion['kind'][]).map((each) => (
                <option key={each} value={each}>
                  {name(typeNames[each], zh)}
                </option>
              ))}
            </select>
            <select
              className="field"
              aria-label={l('条件节点', 'Criterion node')}
              required
              value={isElsewhere || listed.some(({ id }) => id === nodeId) ? nodeId : ''}
              onChange={({ target }) => replace(index, { ...criterion, nodeId: target.value })}
            >
              <option value="">{l('选择节点', 'Choose node')}</option>
              {isElsewhere && <option value={nodeId}>{l('原条件节点（未列出）', 'Current node (not listed)')}</option>}
              <NodeOptions nodes={listed} snapshot={snapshot} />
            </select>
            {criterion.kind === 'milestone' && (
              <select
                className="field"
                aria-label={l('里程碑', 'Milestone')}
                value={criterion.milestone}
                onChange={({ target }) => replace(index, { ...criterion, milestone: target.value as Milestone })}
              >
                {(Object.keys(milestoneNames) as Milestone[]).map((milestone) => (
                  <option key={milestone} value={milestone}>
                    {name(milestoneNames[milestone], zh)}
                  </option>
                ))}
              </select>
            )}
            <button
              type="button"
              className="button is-quiet is-icon"
              aria-label={l('移除条件', 'Remove criterion')}
              onClick={() => onChange(criteria.toSpliced(index, 1))}
            >
              <CloseIcon />
            </button>
          </div>
        );
      })}
      <button
        type="button"
        className="button is-small"
        onClick={() => onChange([...criteria, { kind: 'taskDone', nodeId: tasks[0]?.id ?? '' }])}
      >
        {l('添加条件', 'Add criterion')}
      </button>
    </fieldset>
  );
}

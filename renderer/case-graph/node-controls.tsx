/*
 * Renders the occasional actions on a node inside a disclosure that starts closed. Relations,
 * grants and archiving go straight to the callbacks, while the two forms pass through `submit`,
 * which turns their fields into one graph change and a reason for `onChange`. The inputs are
 * uncontrolled, so nothing typed is held in state here and the values are read only on submission.
 * Every button is off while `busy` is set.
 */
import type { FormEvent } from 'react';
import type { Milestone, NodeProgress } from '../../common/graph-records.ts';
import { useLabels } from '../ui/i18n.tsx';
import type { NodeDetailsProps } from './node-details.tsx';
import { containerKinds, milestoneNames, name } from './vocabulary.ts';

/** Exports are recorded by the program itself. */
const recordedByHand = ['delivered', 'filed', 'completed'] as const satisfies readonly Milestone[];

/** The longest that the graph takes. */
const longestReason = 2000;

/**
 * Picked from the props of `NodeDetails`, which spreads its own props into this component.
 * `progress` is passed separately: it is undefined when the revision shown isn't the one the
 * snapshot holds, and the form for manual progress then disappears, since its starting value would
 * belong to another revision.
 */
type NodeControlsProps = Pick<
  NodeDetailsProps,
  'node' | 'busy' | 'onRelation' | 'onGrant' | 'onChange' | 'onArchive'
> & { progress: NodeProgress | undefined };

/** What is done with a node now and then: relations, the agent's rights, its progress and its end. */
export function NodeControls({ node, progress, busy, onRelation, onGrant, onChange, onArchive }: NodeControlsProps) {
  const { zh, l } = useLabels();
  // Takes what to record and returns the handler for the form. The browser checks `required`,
  // `min`, `max` and `step` before this event fires, so a typed percent of "45" reaches the change
  // as the number 45, and one of 120 doesn't get here.
  const submit = (record: (field: (name: string) => string) => void) => (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    const fields = new FormData(event.currentTarget);
    // The cast holds as long as the name asked for belongs to a text, number or select field of
    // the same form; a misspelt name would yield null.
    record((field) => fields.get(field) as string);
  };
  return (
    <details className="disclosure">
      <summary>{l('办理与授权', 'Progress and authorization')}</summary>
      <div className="node-controls">
        <div className="inspector-actions">
          <button type="button" className="button" disabled={busy} onClick={onRelation}>
            {l('添加关系', 'Add relationship')}
          </button>
          <button type="button" className="button" disabled={busy} onClick={() => onGrant('nodes')}>
            {l('持续授权此节点', 'Authorize this node')}
          </button>
          {containerKinds.has(node.kind) && (
            <button type="button" className="button" disabled={busy} onClick={() => onGrant('branch')}>
              {l('持续授权此分支', 'Authorize this branch')}
            </button>
          )}
        </div>
        <p className="hint">
          {l(
            '授权仅允许 Agent 在所选范围创建待复核版本，不授予律师确认、交付或恢复权限。',
            'Grants allow Agent edits in the selected scope, creating versions pending review. They do not authorize review, delivery or restoration.',
          )}
        </p>
        {progress && (node.kind === 'case' || node.kind === 'stage') && (
          <form
            className="inspector-actions"
            onSubmit={submit((field) =>
              onChange(
                [{ op: 'setProgress', nodeId: node.id, percent: Number(field('percent')), reason: field('reason') }],
                l('手工调整办理进度', 'Manually adjust progress'),
              ),
            )}
          >
            <label className="label">
              {l('手工进度 %', 'Manual progress %')}
              <input
                className="field"
                name="percent"
                type="number"
                min={0}
                max={100}
                step={1}
                required
                defaultValue={progress.displayed}
              />
            </label>
            <label className="label is-long">
              {l('调整理由', 'Override reason')}
              <input className="field" name="reason" required />
            </label>
            <button type="submit" className="button" disabled={busy}>
              {l('记录调整', 'Record override')}
            </button>
          </form>
        )}
        <form
          className="inspector-actions"
          onSubmit={submit((field) => {
            // The select offers only the entries of `recordedByHand`, which is what makes the cast
            // to `Milestone` hold.
            const [milestone, detail] = [field('milestone') as Milestone, field('detail')];
            // The history tells the reason, and nothing else would say again to whom and when.
            const reason = `${l('记录办理里程碑', 'Record workflow milestone')}: ${name(milestoneNames[milestone], zh)} · ${detail}`;
            // Only the reason is cut, while the change keeps the whole detail. With a detail of
            // 2500 characters the change carries all 2500, and the reason keeps the first 2000 of
            // label, milestone name and detail together, so the end of the detail is what it
            // loses.
            onChange([{ op: 'milestone', nodeId: node.id, milestone, detail }], reason.slice(0, longestReason));
          })}
        >
          <label className="label">
            {l('实际办理记录', 'Completed action')}
            <select className="field" name="milestone">
              {recordedByHand.map((milestone) => (
                <option key={milestone} value={milestone}>
                  {name(milestoneNames[milestone], zh)}
                </option>
              ))}
            </select>
          </label>
          <label className="label is-long">
            {l('对象、时间与说明', 'Recipient, time and details')}
            <input className="field" name="detail" required />
          </label>
          <button type="submit" className="button" disabled={busy}>
            {l('记录', 'Record')}
          </button>
        </form>
        {node.kind !== 'case' && (
          <button type="button" className="button is-danger" disabled={busy} onClick={onArchive}>
            {l('归档节点（保留历史）', 'Archive node (retain history)')}
          </button>
        )}
      </div>
    </details>
  );
}

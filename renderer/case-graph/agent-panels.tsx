/*
 * Shows what the agent may do and is asked to do in a case graph: a list of its standing edit
 * grants, with a button to revoke each, and a dialog that has it draw the workflow. Both views get
 * the panel and its state from outside and hold no React state of their own. A press goes to a
 * function in agent-actions, which calls the backend and writes the outcome into the panel, so
 * progress and errors come back through `state`.
 */
import { type FormEvent, useEffect, useRef } from 'react';
import { type Matter, unnamedObjective } from '../../common/case.ts';
import type { Grant } from '../../common/graph-records.ts';
import { Dialog } from '../ui/dialog.tsx';
import { useLabels } from '../ui/i18n.tsx';
import { generate, leaveGenerating, revokeGrant } from './agent-actions.ts';
import { DialogError } from './dialog-error.tsx';
import { type GraphPanel, nodeIn, type PanelState } from './panel.ts';
import type { Pair } from './vocabulary.ts';

/**
 * Chinese first, then English: a pair is spread into `l`, which takes them in this order. A scope
 * that is added to Grant won't compile until it has a name here.
 */
const scopeNames: Readonly<Record<Grant['scope'], Pair>> = {
  case: ['整个案件', 'Entire case'],
  branch: ['分支', 'Branch'],
  nodes: ['节点', 'Nodes'],
};

interface GrantsPanelProps {
  panel: GraphPanel;
  state: PanelState;
  grants: readonly Grant[];
  /** Nothing can be revoked now. */
  isLocked: boolean;
}

/** What agents may change without being asked again. */
export function GrantsPanel({ panel, state, grants, isLocked }: GrantsPanelProps) {
  const { l } = useLabels();
  // A node that isn't in the head is shown by its bare id, so that its grant can still be told
  // apart and revoked.
  const titleOf = (id: string) => nodeIn(state.head, id)?.revision.data.title ?? id;
  return (
    <details className="disclosure graph-grants">
      <summary>
        {l('Agent 持续修改授权', 'Persistent Agent edit grants')} · {grants.length}
      </summary>
      <p className="hint">
        {l(
          '仅适用于本案件与当前账号，持续有效直到撤销或切换账号。修改会创建待复核版本。',
          'Applies to this case and account until revoked or the account changes. Edits create versions pending review.',
        )}
      </p>
      {grants.map(({ id, scope, nodeIds }) => (
        <div key={id} className="row">
          <span className="one-line">
            {[l(...scopeNames[scope]), nodeIds.map(titleOf).join(', ')].filter(Boolean).join(' · ')}
          </span>
          <button type="button" className="button is-small" disabled={isLocked} onClick={() => revokeGrant(panel, id)}>
            {l('撤销', 'Revoke')}
          </button>
        </div>
      ))}
    </details>
  );
}

/** Asks for the stages and tasks of the case. It lies over the graph alone: the agent may need minutes. */
export function GenerateDialog({
  panel,
  state,
  matter,
}: Pick<GrantsPanelProps, 'panel' | 'state'> & { matter: Matter }) {
  const { l } = useLabels();
  const { busy, error } = state;
  const { objective, runs } = matter;
  // Also for somebody who has turned to another case meanwhile, or who began it in another window.
  const isAtWork = busy || runs.some(({ status }) => status === 'running');
  // The close button, Cancel and, during a run, Escape all end here. While the agent is at work
  // this cancels its run on the case as well; otherwise it only closes the dialog.
  const close = () => leaveGenerating(panel, isAtWork);
  const isUnnamed = objective === unnamedObjective;
  const field = useRef<HTMLTextAreaElement>(null);
  // What nobody has written gives way to what is typed.
  useEffect(() => {
    if (isUnnamed) field.current?.select();
  }, [isUnnamed]);
  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // The textarea is uncontrolled: its text is read from the form at this moment, under the
    // `name` it has there. Rename one and the other has to follow.
    generate(panel, new FormData(event.currentTarget).get('instruction') as string);
  };
  return (
    <Dialog
      isOverPanel
      title={l('Agent 生成办理流程', 'Generate case workflow with Agent')}
      description={l(
        '基于本案目标与现有材料生成阶段、任务和成果关系。生成内容待复核，随后可手动编辑。',
        'Create stages, tasks and artifact relationships from the case objective and materials. Generated content needs review and remains editable.',
      )}
      closeButton={{ label: l('关闭', 'Close'), onClose: close }}
      // Before that it would take away what is being typed.
      {...(isAtWork && { onEscape: close })}
    >
      <form className="dialog-form" onSubmit={submit}>
        <label className="label">
          {l('办案目标与要求', 'Case objective and requirements')}
          <textarea
            ref={field}
            className="field"
            name="instruction"
            rows={6}
            required
            defaultValue={isUnnamed ? l(objective, 'Work as the lawyer asks in the conversation.') : objective}
          />
        </label>
        <DialogError message={error} />
        <footer className="dialog-actions">
          <button type="button" className="button" onClick={close}>
            {l('取消', 'Cancel')}
          </button>
          <button type="submit" className="button is-primary" disabled={isAtWork}>
            {isAtWork ? l('生成中…', 'Generating…') : l('生成可编辑流程', 'Generate editable workflow')}
          </button>
        </footer>
      </form>
    </Dialog>
  );
}

/*
 * Lists the organization tasks of a file history in a disclosure, newest first, each with its
 * status, its path changes and a button to undo it. The component keeps no state: the button
 * passes the task id to onUndo, and the parent supplies the tasks and the busy flag.
 */
import type { FileHistory } from '../../../common/case.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { formatTime } from './dates.ts';
import { taskLabels } from './history-labels.ts';

interface OrganizationTasksProps {
  tasks: FileHistory['tasks'];
  /**
   * Blocks every undo button at once, not just that of one task.
   */
  isBusy: boolean;
  onUndo: (taskId: string) => void;
}

/** What the agent has moved and renamed at one go, which can be undone at one go. */
export function OrganizationTasks({ tasks, isBusy, onUndo }: OrganizationTasksProps) {
  const { language, t } = useI18n();
  const { l } = useLabels();
  // toSorted copies, so the array from the history isn't reordered. If `one` is older, the
  // comparison is true and gives 1 * 2 - 1 = 1, which puts it after `other`; if it is newer, 0 * 2
  // - 1 = -1 puts it before.
  const newestFirst = tasks.toSorted((one, other) => Number(one.createdAt < other.createdAt) * 2 - 1);
  // Undo needs at least one completed change. A partial task with one completed and two failed
  // changes can be undone, while a task in which nothing was completed can't, and neither can one
  // that is still running.
  return (
    <details className="disclosure">
      <summary>
        {l('整理记录', 'Organization history')} · {tasks.length}
      </summary>
      {newestFirst.map(({ id, title, createdAt, status, changes }) => (
        <div key={id} className="history-task">
          <div>
            {t(title)}
            <small>
              {formatTime(createdAt, language, 'moment')} · {l(...taskLabels[status])}
            </small>
          </div>
          <button
            type="button"
            className="button is-quiet is-small"
            disabled={isBusy || status === 'running' || !changes.some((change) => change.status === 'completed')}
            onClick={() => onUndo(id)}
          >
            {l('撤销整理', 'Undo organization')}
          </button>
          <details className="disclosure">
            <summary>
              {l('查看变更', 'View changes')} · {changes.length}
            </summary>
            {changes.map((change) => (
              <p key={change.id} className="path">
                {change.fromPath} → {change.toPath}
                {change.error && ` · ${t(change.error)}`}
              </p>
            ))}
          </details>
        </div>
      ))}
    </details>
  );
}

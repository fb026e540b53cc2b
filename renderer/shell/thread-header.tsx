/*
 * Draws the head of the shown thread and a notice about it. ThreadHeader works out the place, the
 * title and the time from the records it is handed, while NewerRuntimeNotice keeps no state: a
 * click only calls onDismiss, and the caller decides whether it is still drawn.
 */
import type { SessionRecord, WorkspaceRecord, WorktreeRecord } from '../../common/state.ts';
import { useRunningLabel } from '../conversation/running-label.ts';
import { useI18n } from '../ui/i18n.tsx';
import { RelativeTime } from '../ui/relative-time.tsx';
import { threadTitle } from '../ui/thread-title.ts';

interface ThreadHeaderProps {
  workspace: WorkspaceRecord;
  rootWorkspace: WorkspaceRecord | undefined;
  worktree: WorktreeRecord | undefined;
  session: SessionRecord;
  title: string;
}

export function ThreadHeader({ workspace, rootWorkspace, worktree, session, ...props }: ThreadHeaderProps) {
  const { t } = useI18n();
  const title = threadTitle(props.title, t);
  const running = session.status === 'running';
  // A hook has to run on each render, so the condition sits in its argument: a thread that isn't
  // running passes undefined.
  const runningLabel = useRunningLabel(running ? session.runningSince : undefined);
  // A worktree "fix" of the project "app" reads "app · fix". Without a worktree record the branch
  // name stands in, and without that the translated fallback.
  const place =
    workspace.kind === 'worktree'
      ? `${rootWorkspace?.name ?? workspace.name} · ${worktree?.name ?? workspace.branchName ?? t('Separate copy')}`
      : workspace.name;
  return (
    <header className="thread-header">
      <span className="thread-eyebrow">{place}</span>
      <h1 className="one-line" title={title}>
        {title}
      </h1>
      <span className="thread-status">{running ? runningLabel : <RelativeTime time={session.updatedAt} />}</span>
    </header>
  );
}

interface NewerRuntimeNoticeProps {
  onDismiss: () => void;
}

export function NewerRuntimeNotice({ onDismiss }: NewerRuntimeNoticeProps) {
  const { t } = useI18n();
  return (
    <div className="banner thread-notice" role="status">
      <span>
        {t(
          'This conversation was written by a newer version of Corvelane. Some of it may not be shown until you update.',
        )}
      </span>
      <button type="button" className="button is-quiet is-small" aria-label={t('Dismiss notice')} onClick={onDismiss}>
        {t('Dismiss')}
      </button>
    </div>
  );
}

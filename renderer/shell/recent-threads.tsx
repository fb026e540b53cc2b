/*
 * Lists the newest threads across the projects as flat rows, each with its project's label and the
 * time of its last update. The groups are merged, sorted and cut to a fixed length, and the result
 * is kept until the groups change. A click on a row goes through the same `select` action that
 * `useRowActions` offers to other lists.
 */
import { memo, useMemo } from 'react';
import { useI18n } from '../ui/i18n.tsx';
import { RelativeTime } from '../ui/relative-time.tsx';
import { threadTitle } from '../ui/thread-title.ts';
import { useRowActions, type ThreadActions } from './thread-actions.ts';
import {
  isSelected,
  newestFirst,
  sessionThreadKey,
  type Selection,
  type ThreadEntry,
  type ThreadGroup,
} from './thread-groups.ts';

const SHOWN = 8;

/** The newest threads of all projects. */
export function RecentThreads(props: ThreadActions & Selection & { threadGroups: readonly ThreadGroup[] }) {
  const { t } = useI18n();
  const { select } = useRowActions(props);
  const { threadGroups } = props;
  // Selecting another thread changes the props but not `threadGroups`, so the merge and sort
  // aren't repeated for it.
  const recent = useMemo(() => newestThreads(threadGroups), [threadGroups]);

  if (recent.length === 0) return <p className="hint sidebar-hint">{t('No recent conversations')}</p>;
  return recent.map((thread) => (
    <RecentThread key={sessionThreadKey(thread)} thread={thread} active={isSelected(thread, props)} onSelect={select} />
  ));
}

/**
 * Pinned threads are merged in, as groups hold them apart. The cut comes after the sort, so three
 * projects with 5 threads each give 15 candidates and the newest 8 remain. Equal times are settled
 * by thread key, which keeps such rows from changing places between renders.
 */
function newestThreads(groups: readonly ThreadGroup[]): ThreadEntry[] {
  return groups
    .flatMap((group) => [...group.pinnedThreads, ...group.threads])
    .toSorted(
      (left, right) => newestFirst(left, right) || sessionThreadKey(left).localeCompare(sessionThreadKey(right)),
    )
    .slice(0, SHOWN);
}

/**
 * Drawn again only when one of its three props changes identity, so `onSelect` has to be passed as
 * it is, not wrapped in a new function for each row.
 */
const RecentThread = memo(function RecentThread({
  thread,
  active,
  onSelect,
}: {
  thread: ThreadEntry;
  active: boolean;
  onSelect: (thread: ThreadEntry) => void;
}) {
  // The click handler sits on the row and the button has none: its clicks, from the keyboard too,
  // bubble up to the row. A second handler on the button would select twice.
  const { t } = useI18n();
  const { session, contextLabel } = thread;
  const title = threadTitle(session.title, t);
  return (
    // Marked more quietly than its row in the project, which is where the thread has its place.
    <div
      className={active ? 'thread-row is-recent is-current' : 'thread-row is-recent'}
      onClick={() => onSelect(thread)}
    >
      <button
        type="button"
        aria-label={t('Open {conversation} in {project}', { conversation: title, project: contextLabel })}
        aria-current={active ? 'page' : undefined}
      >
        <span className="thread-title">
          <span className="one-line" title={title}>
            {title}
          </span>
        </span>
      </button>
      <span className="thread-note one-line" title={contextLabel}>
        {contextLabel}
      </span>
      <span className="thread-end">
        <RelativeTime time={session.updatedAt} />
      </span>
    </div>
  );
});

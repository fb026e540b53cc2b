/*
 * A modal dialog that lists threads of the given workspaces by project, archive state and search
 * text, and opens the one that is clicked. Each render filters and sorts the records through
 * matchingSessions and draws only the first part of the result; scrolling enlarges that part. The
 * dialog keeps its filters to itself and tells its parent just two things, the chosen thread and
 * that it wants to close.
 */
import { CloseIcon } from '../ui/icons.tsx';
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { SessionRecord, SessionRef, WorkspaceRecord } from '../../common/state.ts';
import { trapDialogFocus } from '../ui/dialog-focus.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { RelativeTime } from '../ui/relative-time.tsx';
import { threadTitle } from '../ui/thread-title.ts';
import { useChange } from '../ui/use-change.ts';
import { newestFirst } from './thread-groups.ts';

/** Drawn at first, and again whenever the list is scrolled near its end: a firm has thousands of threads. */
const ROWS_AT_ONCE = 100;

interface AgentSessionHistoryProps {
  workspaces: readonly WorkspaceRecord[];
  /** Whose threads are listed first. */
  workspaceId: string;
  onSelect: (ref: SessionRef) => void;
  onClose: () => void;
}

/** Finds an earlier thread and opens it. */
export function AgentSessionHistory({ workspaces, workspaceId, onSelect, onClose }: AgentSessionHistoryProps) {
  const { t } = useI18n();
  const search = useRef<HTMLInputElement>(null);
  const [filter, setFilter] = useState('');
  // A worktree of an open project is not among the projects: then all of them are searched.
  const [scope, setScope] = useState(() => (workspaces.some(({ id }) => id === workspaceId) ? workspaceId : ''));
  const [archived, setArchived] = useState(false);
  // An upper limit, not a count of rows: it may exceed what matches, and slice then simply stops
  // at the end. With 250 matches it goes 100, 200, 300 and grows no further.
  const [drawn, setDrawn] = useState(ROWS_AT_ONCE);
  // All three filters go into one string, so a change of any one of them brings the list back to
  // its first 100 rows.
  useChange(`${scope} ${archived} ${filter}`, () => setDrawn(ROWS_AT_ONCE));
  // Holds every match, not just the drawn ones: the scroll handler compares its length with drawn,
  // and the empty notice depends on it.
  const rows = matchingSessions(workspaces, { scope, filter, archived });

  // Runs once after mounting, so typing goes into the search field straight away.
  useEffect(() => search.current?.focus(), []);

  return (
    <div
      className="session-history"
      role="dialog"
      aria-modal="true"
      aria-label={t('Earlier conversations')}
      tabIndex={-1}
      onKeyDown={(event) => handleKey(event, onClose)}
    >
      <header className="dialog-header">
        <h2>{t('Earlier conversations')}</h2>
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Close earlier conversations')}
          onClick={onClose}
        >
          <CloseIcon />
        </button>
      </header>
      <input
        ref={search}
        type="search"
        className="field"
        aria-label={t('Search conversations')}
        placeholder={t('Search conversations…')}
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
      />
      <div className="session-history-filters">
        <select
          className="field is-quiet"
          aria-label={t('Project')}
          value={scope}
          onChange={(event) => setScope(event.target.value)}
        >
          <option value="">{t('All projects')}</option>
          {workspaces.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <label>
          <input type="checkbox" checked={archived} onChange={(event) => setArchived(event.target.checked)} />
          {t('Archived')}
        </label>
      </div>
      <div
        className="session-history-list"
        onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
          // Grows when less than two heights of the list remain below the visible part. With a
          // height of 400 and a content of 3000, that is once scrollTop passes 1800, where 800 are
          // left. Rows are thus added before the end is reached.
          if (scrollTop + 3 * clientHeight > scrollHeight && drawn < rows.length) setDrawn(drawn + ROWS_AT_ONCE);
        }}
      >
        {rows.slice(0, drawn).map(({ workspace, session }) => (
          <button
            key={`${workspace.id}:${session.id}`}
            type="button"
            className="row"
            data-no-tooltip
            onClick={() => {
              // The thread is named together with its project, as in the row's key; the parent
              // gets the choice before it is told to close the dialog.
              onSelect({ workspaceId: workspace.id, sessionId: session.id });
              onClose();
            }}
          >
            <span className="one-line">{threadTitle(session.title, t)}</span>
            <small className="row-end">
              <span className="one-line">{workspace.name}</span> · <RelativeTime time={session.updatedAt} />
            </small>
          </button>
        ))}
        {rows.length === 0 && <p className="empty">{t('No conversation matches')}</p>}
      </div>
    </div>
  );
}

interface SessionFilter {
  /** A workspace, or empty for all. */
  scope: string;
  /**
   * Sought as one piece, without regard to case, in the title followed by the project's name. For
   * "Lease" in "North", "lease no" matches and "north lease" does not.
   */
  filter: string;
  archived: boolean;
}

/**
 * Each session is paired with its workspace before filtering, because the search, the row and the
 * selection need both. The archive choice is exclusive: ticked shows archived threads alone,
 * unticked only the others. Sorting comes after the projects are joined, so their threads can mix
 * in one order.
 */
function matchingSessions(
  workspaces: readonly WorkspaceRecord[],
  { scope, filter, archived }: SessionFilter,
): { workspace: WorkspaceRecord; session: SessionRecord }[] {
  const sought = filter.toLocaleLowerCase();
  return workspaces
    .filter(({ id }) => !scope || id === scope)
    .flatMap((workspace) => workspace.sessions.map((session) => ({ workspace, session })))
    .filter(
      ({ workspace, session }) =>
        Boolean(session.archivedAt) === archived &&
        `${session.title} ${workspace.name}`.toLocaleLowerCase().includes(sought),
    )
    .toSorted(newestFirst);
}

function handleKey(event: KeyboardEvent<HTMLElement>, onClose: () => void): void {
  if (event.key === 'Escape') {
    // Keeps the key from handlers further up, which could otherwise act on the same Escape.
    event.stopPropagation();
    onClose();
  }
  // The handler sits on the dialog's outer element, so currentTarget is the whole dialog,
  // whichever control has the focus.
  if (event.key === 'Tab') trapDialogFocus(event, event.currentTarget);
}

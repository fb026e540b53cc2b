import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { SessionRecord, SessionRef, WorkspaceRecord } from '../../common/state.ts';
import { useI18n } from '../ui/i18n.tsx';
import { RelativeTime } from '../ui/relative-time.tsx';

interface AgentSessionHistoryProps {
  workspaces: readonly WorkspaceRecord[];
  /** Whose threads are listed first. */
  workspaceId: string;
  onSelect: (ref: SessionRef) => void;
  onClose: () => void;
}

const english = {
  title: 'Session history',
  close: 'Close session history',
  search: 'Search sessions',
  placeholder: 'Search sessions…',
  project: 'Session project',
  allProjects: 'All projects',
  archived: 'Archived',
  none: 'No matching sessions',
};

const chinese: typeof english = {
  title: '历史会话',
  close: '关闭历史会话',
  search: '搜索会话',
  placeholder: '搜索会话…',
  project: '会话项目',
  allProjects: '全部项目',
  archived: '已归档',
  none: '没有匹配的会话',
};

/** Finds an earlier thread and opens it. */
export function AgentSessionHistory({ workspaces, workspaceId, onSelect, onClose }: AgentSessionHistoryProps) {
  const { language } = useI18n();
  const text = language === 'zh-CN' ? chinese : english;
  const search = useRef<HTMLInputElement>(null);
  const [filter, setFilter] = useState('');
  // A worktree of an open project is not among the projects: then all of them are searched.
  const [scope, setScope] = useState(() => (workspaces.some(({ id }) => id === workspaceId) ? workspaceId : ''));
  const [archived, setArchived] = useState(false);
  const rows = matchingSessions(workspaces, { scope, filter, archived });

  useEffect(() => search.current?.focus(), []);

  return (
    <div
      className="session-history"
      role="dialog"
      aria-modal="true"
      aria-label={text.title}
      tabIndex={-1}
      onKeyDown={(event) => handleKey(event, onClose)}
    >
      <header className="dialog-header">
        <h2>{text.title}</h2>
        <button type="button" className="button is-quiet is-icon is-small" aria-label={text.close} onClick={onClose}>
          <span className="glyph">×</span>
        </button>
      </header>
      <input
        ref={search}
        type="search"
        className="field"
        aria-label={text.search}
        placeholder={text.placeholder}
        value={filter}
        onChange={(event) => setFilter(event.target.value)}
      />
      <div className="session-history-filters">
        <select
          className="field is-quiet"
          aria-label={text.project}
          value={scope}
          onChange={(event) => setScope(event.target.value)}
        >
          <option value="">{text.allProjects}</option>
          {workspaces.map(({ id, name }) => (
            <option key={id} value={id}>
              {name}
            </option>
          ))}
        </select>
        <label>
          <input type="checkbox" checked={archived} onChange={(event) => setArchived(event.target.checked)} />
          {text.archived}
        </label>
      </div>
      <div className="session-history-list">
        {rows.map(({ workspace, session }) => (
          <button
            key={`${workspace.id}:${session.id}`}
            type="button"
            className="row"
            data-no-tooltip
            onClick={() => {
              onSelect({ workspaceId: workspace.id, sessionId: session.id });
              onClose();
            }}
          >
            <span className="one-line">{session.title}</span>
            <small className="row-end">
              <span className="one-line">{workspace.name}</span> · <RelativeTime time={session.updatedAt} />
            </small>
          </button>
        ))}
        {rows.length === 0 && <p className="empty">{text.none}</p>}
      </div>
    </div>
  );
}

interface SessionFilter {
  /** A workspace, or empty for all. */
  scope: string;
  filter: string;
  archived: boolean;
}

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
    .toSorted((left, right) => right.session.updatedAt.localeCompare(left.session.updatedAt));
}

function handleKey(event: KeyboardEvent<HTMLElement>, onClose: () => void): void {
  if (event.key === 'Escape') {
    event.stopPropagation();
    onClose();
  }
  if (event.key !== 'Tab') return;
  const controls = [...event.currentTarget.querySelectorAll<HTMLElement>(':is(button, input, select):enabled')];
  const current = controls.indexOf(document.activeElement as HTMLElement);
  const next = event.shiftKey
    ? current <= 0
      ? controls.at(-1)
      : undefined
    : controls[current + 1]
      ? undefined
      : controls[0];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

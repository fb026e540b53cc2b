/*
 * Lists a workspace's files as menu rows and narrows them by the query. An effect fetches the
 * paths and stores either a status word or the sorted list, and the filter works on that stored
 * list, so typing sends no new request. Rows are drawn in batches, and an element behind the last
 * row asks for the next batch when it scrolls into view.
 */
import { useEffect, useMemo, useState } from 'react';
import { useRequests } from '../../ui/app-state.tsx';
import { useI18n } from '../../ui/i18n.tsx';
import { FileIcon } from '../../ui/icons.tsx';

interface WorkspaceFileEntriesProps {
  workspaceId: string;
  query: string;
  onChoose: (path: string) => void;
  onRetry: () => void;
}

interface ListedFile {
  path: string;
  sought: string;
}

/** As many as are drawn at a time: a case may hold ten thousand files, and nobody reads on that far. */
const BATCH = 200;

/** The workspace's files, listed anew whenever they are asked for. */
export function WorkspaceFileEntries({ workspaceId, query, onChoose, onRetry }: WorkspaceFileEntriesProps) {
  const { t } = useI18n();
  const { app } = useRequests();
  const [files, setFiles] = useState<readonly ListedFile[] | 'loading' | 'failed'>('loading');
  const [attempt, setAttempt] = useState(0);
  const [drawn, setDrawn] = useState({ query, count: BATCH });

  useEffect(() => {
    // Each run has its own flag, so a late answer for an earlier workspace or attempt can't
    // replace the current list.
    let isWanted = true;
    const take = (result: typeof files) => {
      if (isWanted) setFiles(result);
    };
    take('loading');
    app.listWorkspaceFiles(workspaceId, { force: true }).then(
      (paths) =>
        take(paths.toSorted(new Intl.Collator().compare).map((path) => ({ path, sought: path.toLocaleLowerCase() }))),
      () => take('failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [app, workspaceId, attempt]);

  // An empty query matches every path, because every string includes the empty one.
  const sought = query.trim().toLocaleLowerCase();
  const found = useMemo(
    () => (typeof files === 'string' ? [] : files.filter((file) => file.sought.includes(sought))),
    [files, sought],
  );
  // The count belongs to the query it was reached for. After scrolling to 400 rows for "a", typing
  // "ab" starts at 200 again without a reset.
  const count = drawn.query === query ? drawn.count : BATCH;

  return (
    <>
      <p className="menu-heading">{t('Mention a project file')}</p>
      {files === 'loading' && (
        <p className="menu-empty" role="status">
          {t('Loading files…')}
        </p>
      )}
      {files === 'failed' && (
        <p className="menu-empty" role="alert">
          {t('Project files could not be read')}
          <button
            type="button"
            className="button is-small"
            onClick={() => {
              // The effect depends on this number, so raising it is what sends the request again.
              setAttempt(attempt + 1);
              onRetry();
            }}
          >
            {t('Retry')}
          </button>
        </p>
      )}
      {typeof files !== 'string' && found.length === 0 && <p className="menu-empty">{t('No matching files')}</p>}
      {found.slice(0, count).map(({ path }) => (
        <button key={path} type="button" className="menu-row" data-entry title={path} onClick={() => onChoose(path)}>
          <FileIcon />
          <span className="one-line">{path}</span>
        </button>
      ))}
      {found.length > count && (
        <DrawMore key={`${query} ${count}`} onSeen={() => setDrawn({ query, count: count + BATCH })} />
      )}
    </>
  );
}

/** Reaches up from the end of a list that goes on, and tells when somebody comes near. */
function DrawMore({ onSeen }: { onSeen: () => void }) {
  return (
    <div
      className="add-menu-more"
      aria-hidden="true"
      ref={(element) => {
        if (!element) return undefined;
        // The observer also reports right after it starts. The caller's key holds the count, so
        // each batch mounts a new element, and one that is still in view asks again: 450 matches
        // go from 200 to 400 to 600, and then it is gone.
        const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && onSeen());
        observer.observe(element);
        return () => observer.disconnect();
      }}
    />
  );
}

/*
 * Shows one file of a workspace folder, read through the app and drawn by the same preview
 * component that case files use. An effect requests the file through openNoted, and its answer is
 * stored with the key of the request, so that rendering can tell a current answer from an outdated
 * one. From that answer follow the loading text, the held-back notice, the error banner or the
 * preview. Refresh changes the key, while consent to open a held-back file changes only the
 * request.
 */
import { lazy, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import { openingOfFile } from '../../../common/openings.ts';
import type { WorkspaceFilePreview } from '../../../common/workspace-files.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { failureMessage } from '../../ui/failure-message.ts';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import type { ReadingState, WorkspaceFileResource } from '../case-resource.ts';
import { HeldBack, openNoted, useEndOfOpening } from './held-back.tsx';
import { loadPreviewCode } from './use-file-preview.ts';

/**
 * React's lazy needs a module with a default export, so the named component is wrapped as one. Its
 * code is asked for here once a file that can be previewed is drawn.
 */
const DocumentPreview = lazy(async () => ({ default: (await loadPreviewCode()).CaseFilePreview }));

export interface WorkspaceFileReaderProps {
  resource: WorkspaceFileResource;
  reading: ReadingState;
  /**
   * Each call carries only the field that changed, so a receiver that replaced the whole state
   * would lose the page as soon as the position moves.
   */
  onReading: (changes: ReadingState) => void;
  onActivate: () => void;
}

/** A file of the project folder that the case doesn't know, as it is on the disk now. */
export function WorkspaceFileReader({ resource, reading, onReading, onActivate }: WorkspaceFileReaderProps) {
  const { workspaceId, path, title } = resource;
  const { t } = useI18n();
  const { l } = useLabels();
  const { app } = useRequests();
  const [refreshes, setRefreshes] = useState(0);
  // Counting the refreshes in makes each press a new request: an answer stored under
  // ["w","a.md",0] no longer matches ["w","a.md",1], so the loading text returns until the new one
  // arrives.
  const of = JSON.stringify([workspaceId, path, refreshes]);
  const opening = openingOfFile(workspaceId, path);
  const reader = useRef<HTMLDivElement>(null);
  /** Neither a file nor an error when it is held back. */
  const [answer, setAnswer] = useState<{ of: string; file?: WorkspaceFilePreview | undefined; error?: string }>();
  const current = answer?.of === of ? answer : undefined;
  const { file, error } = current ?? {};
  const isHeld = current !== undefined && !file && error === undefined;
  // Holds the opening agreed to rather than a plain yes, so that consent for one path doesn't
  // carry over to another. The opening leaves out the refresh count, so consent outlasts a
  // refresh.
  const [wanted, setWanted] = useState<string>();

  useEffect(() => {
    let isCurrent = true;
    // A slow answer for an earlier path or refresh is dropped, since the cleanup has cleared
    // isCurrent by then.
    const show = (found: { file?: WorkspaceFilePreview | undefined; error?: string }) =>
      isCurrent && setAnswer({ of, ...found });
    openNoted(app, { opening, anyway: wanted === opening }, () => app.previewWorkspaceFile(workspaceId, path)).then(
      (loaded) => show({ file: loaded }),
      (failure: unknown) => show({ error: failureMessage(failure) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [app, workspaceId, path, of, opening, wanted]);
  useEndOfOpening(opening, reader, file ?? error);

  // A failure here keeps the file already loaded under this key, so that its message stands above
  // the preview instead of replacing it.
  const outside = (open: () => Promise<unknown>) => () => {
    open().catch((failure: unknown) =>
      setAnswer((now) => ({
        of,
        ...(now?.of === of && now.file && { file: now.file }),
        error: failureMessage(failure),
      })),
    );
  };
  // Kept as one object while file and title stay the same, so that a new reading position doesn't
  // hand the preview a new one. The revision serves as the version's id.
  const preview = useMemo(
    () =>
      file && {
        file: { name: title },
        version: { id: file.revision },
        document: { format: file.format },
        data: file.data,
      },
    [file, title],
  );
  const loading = <p className="empty is-centred">{l('正在载入预览…', 'Loading preview…')}</p>;
  return (
    <div ref={reader} className="reader">
      <div className="reader-bar">
        <small className="path one-line" title={path}>
          {path}
        </small>
        <button type="button" className="button is-quiet is-small" onClick={() => setRefreshes(refreshes + 1)}>
          {l('刷新', 'Refresh')}
        </button>
        <button
          type="button"
          className="button is-quiet is-small"
          onClick={outside(() => app.openWorkspaceFile(workspaceId, path))}
        >
          {l('打开文件', 'Open file')}
        </button>
        <button
          type="button"
          className="button is-quiet is-small"
          onClick={outside(() => app.revealWorkspaceFile(workspaceId, path))}
        >
          {l('在文件夹中显示', 'Show in folder')}
        </button>
      </div>
      {(error !== undefined || file?.truncated) && (
        <div className="reader-notices">
          {error !== undefined && (
            <p className="banner tone-error" role="alert">
              {t(error)}
            </p>
          )}
          {file?.truncated && (
            <p className="banner">{l('仅预览文件的前 200 KB。', 'Showing the first 200 KB of this file.')}</p>
          )}
        </div>
      )}
      {isHeld && <HeldBack onOpen={() => setWanted(opening)} />}
      {!file && !isHeld && error === undefined && loading}
      {file?.unavailable && (
        <p className="empty is-centred">
          {file.unavailable === 'too-large'
            ? l(
                '此文件超过 50 MB 预览上限，请使用关联应用打开。',
                'This file exceeds the 50 MB preview limit. Open it in its application.',
              )
            : l(
                '暂不支持此格式预览，请使用关联应用打开。',
                'Preview is unavailable for this format. Open it in its application.',
              )}
        </p>
      )}
      {preview && !file?.unavailable && (
        <Suspense fallback={loading}>
          <DocumentPreview
            preview={preview}
            position={reading.position ?? 0}
            initialPage={reading.page}
            onPosition={(position) => onReading({ position })}
            onPageChange={(page) => onReading({ page })}
            onSelection={(text, location) => onReading({ selection: { text, location } })}
            onActivate={onActivate}
          />
        </Suspense>
      )}
    </div>
  );
}

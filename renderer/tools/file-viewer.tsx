/*
 * Shows one file, either its text or its diff, with buttons to open it, reveal it and switch
 * between the two. FileViewer draws the frame and gives FileText a key made of file, mode and
 * reading, so a change in any of them starts a fresh load. FileText asks the app, keeps the answer
 * or the failure as one value and picks what to draw from it. FileDiff cuts a long diff before it
 * is parsed and drawn.
 */
import { useEffect, useMemo, useState } from 'react';
import type { WorkspaceFileText } from '../../common/workspace-files.ts';
import { parseDiff } from '../conversation/diff.ts';
import { extensionToLanguage } from '../conversation/highlight.tsx';
import { InlineDiff } from '../conversation/inline-diff.tsx';
import { TextInParts } from '../conversation/text-in-parts.tsx';
import { useRequests } from '../ui/app-state.tsx';
import { formatPathForDisplay } from '../ui/changed-files.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n } from '../ui/i18n.tsx';

export type ViewerMode = 'preview' | 'diff';

export interface ViewedFile {
  workspaceId: string;
  path: string;
}

/** More lines than anybody reads here, and as many as a page draws without a pause. */
const MAX_DIFF_LINES = 5000;

interface FileViewerProps {
  file: ViewedFile | undefined;
  /** Another text reads the same file again. */
  reading: string;
  mode: ViewerMode;
  /** Absent where there is nothing but the files to see. */
  onMode: ((mode: ViewerMode) => void) | undefined;
  /** Why something that was done with the file failed. */
  problem: string;
  onOpen: (file: ViewedFile) => void;
  onReveal: (file: ViewedFile) => void;
}

/** One file of a project, as it is or as it has changed. */
export function FileViewer({ file, reading, mode, onMode, problem, onOpen, onReveal }: FileViewerProps) {
  // The new key discards the old FileText with its answer, so the content of one file does not
  // stay on screen under the name of another. When only reading changes, as with a new request for
  // the same file, it loads again too.
  const { t } = useI18n();
  return (
    <section className="file-viewer">
      <header className="file-viewer-header">
        <span className="one-line" title={file?.path}>
          {file ? formatPathForDisplay(file.path) : t('Select a file')}
        </span>
        {file && (
          <>
            <button type="button" className="button is-quiet is-small" onClick={() => onOpen(file)}>
              {t('Open file')}
            </button>
            <button type="button" className="button is-quiet is-small" onClick={() => onReveal(file)}>
              {t('Show in Finder')}
            </button>
          </>
        )}
        {file && onMode && (
          <div className="segments is-small" role="group" aria-label={t('Viewer mode')}>
            {(['preview', 'diff'] as const).map((one) => (
              <button key={one} type="button" aria-pressed={one === mode} onClick={() => onMode(one)}>
                {t(modeLabels[one])}
              </button>
            ))}
          </div>
        )}
      </header>
      <div className="file-viewer-body" tabIndex={0} role="region" aria-label={file?.path ?? t('Select a file')}>
        {file ? (
          <FileText key={JSON.stringify([file, mode, reading])} file={file} mode={mode} problem={problem} />
        ) : (
          <p className="empty">{t('Select a file from the tree or changed files.')}</p>
        )}
      </div>
    </section>
  );
}

/**
 * Keys for t, used both on the mode buttons and in the loading message.
 */
const modeLabels = { preview: 'File', diff: 'Diff' } as const;

/**
 * Holds one of three answers, told apart by which field is present. An undefined state means that
 * the answer is still awaited.
 */
type Loaded = { diff: string } | { text: WorkspaceFileText } | { problem: string };

function FileText({ file, mode, problem }: { file: ViewedFile; mode: ViewerMode; problem: string }) {
  const { t } = useI18n();
  const { app } = useRequests();
  const [loaded, setLoaded] = useState<Loaded>();
  const { workspaceId, path } = file;

  useEffect(() => {
    // Set to false by the cleanup, so an answer that arrives after the file was left is not put
    // into the state.
    let isWanted = true;
    // Being async, it turns an error thrown by the call itself into a rejection, which the catch
    // below handles like any other.
    const ask = async (): Promise<Loaded> =>
      mode === 'diff'
        ? { diff: await app.getFileDiff(workspaceId, path) }
        : { text: await app.readWorkspaceFile(workspaceId, path) };
    // A failure becomes an ordinary answer, so the loading message gives way to the reason.
    ask()
      .catch((failure: unknown) => ({ problem: failureMessage(failure) }))
      .then((answer) => isWanted && setLoaded(answer), reportError);
    return () => void (isWanted = false);
  }, [app, workspaceId, path, mode]);

  const message = (text: string) => <p className="empty">{text}</p>;
  if (!loaded) return message(t('Loading {mode}...', { mode: t(modeLabels[mode]) }));
  // A problem from the panel, such as a file that could not be opened, goes before the loaded
  // content and before a failed load.
  const failure = problem || ('problem' in loaded ? loaded.problem : '');
  if (failure) return <p className="empty error-text">{t(failure)}</p>;
  if ('diff' in loaded) return <FileDiff diff={loaded.diff} path={path} />;
  if (!('text' in loaded)) return message(t('No preview available.'));
  // There is no text to draw for these, so this comes before the content is used.
  if (loaded.text.binary) return message(t('Binary or directory preview is not available.'));
  return (
    <pre className="file-viewer-text">
      <TextInParts text={loaded.text.content} />
      {loaded.text.truncated && `\n\n[${t('Preview truncated')}]`}
    </pre>
  );
}

/** Git tells of some changes without a line of text: of a Word file, or of a mere renaming. */
function FileDiff({ diff, path }: { diff: string; path: string }) {
  const { t } = useI18n();
  const { shown, isCut } = useMemo(() => {
    const lines = diff.split('\n');
    // With 5001 lines the first 5000 are kept and isCut is true; with exactly 5000 nothing is cut.
    return { shown: lines.slice(0, MAX_DIFF_LINES).join('\n'), isCut: lines.length > MAX_DIFF_LINES };
  }, [diff]);
  // The cut text is parsed, not the whole diff, so the work stays bounded for a very long one.
  if (parseDiff(shown).length === 0) return <p className="empty">{t('No diff available for this file.')}</p>;
  return (
    <>
      <InlineDiff diff={shown} language={extensionToLanguage(path)} />
      {isCut && <p className="empty">{t('Preview truncated')}</p>}
    </>
  );
}

/*
 * Joins the list of changes or the file tree with a viewer for one file, and holds the state they
 * share: the selection, the viewer's mode, the reviewed marks and the failures to show.
 * useWorkbenchFiles supplies the files and changes of all folders, and after a read its callback
 * drops a selection or marks that no longer fit. The children report presses upwards; the panel
 * changes its state or calls the app, and reads again after a file was staged or a folder trusted.
 * Selections may lack a folder, so scopeOf finds one before a path is passed on.
 */
import { useMemo, useState } from 'react';
import type { ChangedFilesResult } from '../../common/services.ts';
import type { SessionRecord } from '../../common/state.ts';
import { reportRequest, useRequests } from '../ui/app-state.tsx';
import {
  buildSubtitle,
  contextLabel,
  isUntrusted,
  keepReviewed,
  readReviewed,
  reviewedFileKey,
  saveReviewed,
  type FileWorkbenchContext,
  type WorkbenchChangedFile,
} from '../ui/changed-files.ts';
import { failureMessage } from '../ui/failure-message.ts';
import { useI18n, type Translate } from '../ui/i18n.tsx';
import { RefreshIcon } from '../ui/icons.tsx';
import { useChange } from '../ui/use-change.ts';
import { ChangedFileList } from './changed-file-list.tsx';
import { FileViewer, type ViewedFile, type ViewerMode } from './file-viewer.tsx';
import { useWorkbenchFiles, type WorkbenchFiles } from './use-workbench-files.ts';
import { WorkspaceTree } from './workspace-tree.tsx';

/** A file whose changes a tool row asks to show; a new nonce asks again. */
export interface DiffFileRequest {
  path: string;
  /**
   * Also part of the viewer's reading text, so asking for the same path with a new nonce loads its
   * diff again.
   */
  nonce: number;
}

export interface DiffPanelProps {
  session: SessionRecord;
  /** The folders whose changes belong together; the thread's own comes first. */
  contexts: readonly FileWorkbenchContext[];
  fileRequest: DiffFileRequest | undefined;
  panelMode?: 'changes' | 'files';
}

/** A request names a file before it is known in which folder it has changed. */
type Selection = { path: string; workspaceId: string | undefined };

/** The files of a thread's folders, and what has changed in them. */
export function DiffPanel({ session, contexts, fileRequest, panelMode = 'changes' }: DiffPanelProps) {
  const { t } = useI18n();
  const { app, change } = useRequests();
  const workspaceId = contexts[0]?.workspace.id ?? '';
  // Set from the request at once, so a panel that opens because of one does not first appear with
  // nothing selected.
  const [selection, setSelection] = useState<Selection | undefined>(
    () => fileRequest && selectionOf(fileRequest.path, contexts),
  );
  const [mode, setMode] = useState<ViewerMode>(fileRequest ? 'diff' : 'preview');
  const [activeId, setActiveId] = useState(workspaceId);
  const [problem, setProblem] = useState('');
  // Read from the store at the first render only; a change of folder or thread is handled by
  // useChange below.
  const [reviewed, setReviewed] = useState(() => readReviewed(workspaceId, session.id));

  // State and store are written together, so the marks on screen are those that the next opening
  // reads.
  const review = (next: ReadonlySet<string>) => {
    setReviewed(next);
    saveReviewed(workspaceId, session.id, next);
  };
  const { files, changes, isBusy, refresh } = useWorkbenchFiles(
    contexts,
    session.id,
    session.status === 'running',
    (read) => {
      // A selection goes when its file is neither among the changes nor among the files of its
      // folders.
      setSelection((held) => (held && scopeOf(held, contexts, read) ? held : undefined));
      const kept = keepReviewed(reviewed, read.changes);
      // Comparing sizes is enough as long as keepReviewed only takes marks away. With nothing
      // dropped, neither the state nor the store is written.
      if (kept.size !== reviewed.size) review(kept);
    },
  );

  useChange(JSON.stringify([workspaceId, session.id]), () => setReviewed(readReviewed(workspaceId, session.id)));
  // Among files the viewer gets no mode buttons, so a diff left open there could not be switched
  // back to the text. On the way back to the changes the mode stays as it is.
  useChange(panelMode, () => setMode(panelMode === 'files' ? 'preview' : mode));
  const showRequested = () => {
    if (!fileRequest) return;
    setMode('diff');
    setSelection(selectionOf(fileRequest.path, contexts));
  };
  useChange(fileRequest, showRequested);
  // A request is resolved against the folders, so it is resolved anew when the thread's own folder
  // changes.
  useChange(workspaceId, showRequested);

  // A chosen folder may have left the contexts; the first one then stands in. Without any contexts
  // this is undefined.
  const active = contexts.find(({ workspace }) => workspace.id === activeId) ?? contexts[0];
  // Until a read shows where a requested file lies, the thread's own folder is assumed.
  const viewed: ViewedFile | undefined = selection && {
    path: selection.path,
    workspaceId: scopeOf(selection, contexts, { files, changes }) ?? workspaceId,
  };
  const changedFiles = useMemo(
    () =>
      [...changes].flatMap(([id, result]) =>
        result.state === 'available' ? result.files.map(({ path }) => reviewedFileKey(id, path)) : [],
      ),
    [changes],
  );
  // Counted over the files that have changed now, so a mark for another file cannot push the
  // number above the total.
  const reviewedCount = useMemo(() => changedFiles.filter((key) => reviewed.has(key)).length, [changedFiles, reviewed]);

  // A problem belongs to the file it arose with, so a new choice clears it.
  const select = (file: ViewedFile | undefined, next: ViewerMode) => {
    setProblem('');
    setMode(next);
    setSelection(file);
  };
  // On failure the file is selected as well, because the viewer shows the problem in place of that
  // file's content.
  const run = (file: ViewedFile, action: (workspaceId: string, path: string) => Promise<void>) => {
    setProblem('');
    action(file.workspaceId, file.path).catch((failure: unknown) => {
      setSelection(file);
      setProblem(t('Could not open {file}: {reason}', { file: file.path, reason: t(failureMessage(failure)) }));
    });
  };
  const open = (file: ViewedFile) => run(file, (id, path) => app.openWorkspaceFile(id, path));
  const reveal = (file: ViewedFile) => run(file, (id, path) => app.revealWorkspaceFile(id, path));
  // Kept apart from problem: failures to trust or stage concern the list and appear in a banner
  // above it, whatever file is selected.
  const [changeProblem, setChangeProblem] = useState('');
  const trust = (id: string) => {
    setChangeProblem('');
    // A refused change can also arrive as lastError in a state that resolved, so both ways are
    // handled. The folders are read again only after success.
    change(() => app.setProjectTrust(id, true)).then(({ lastError }) => {
      if (lastError) setChangeProblem(t(lastError));
      else refresh(true).catch(reportRequest);
    }, reportRequest);
  };
  // The failure handler is the second argument of then, so it sees only a failed staging. A failed
  // refresh afterwards is reported separately and is not shown as a file that could not be staged.
  const stage = ({ workspaceId: id, path, stagingSourcePath }: WorkbenchChangedFile) => {
    setChangeProblem('');
    app.stageFile(id, path, stagingSourcePath).then(
      () => refresh().catch(reportRequest),
      (failure: unknown) =>
        setChangeProblem(t('Could not stage {file}: {reason}', { file: path, reason: t(failureMessage(failure)) })),
    );
  };

  const isChanges = panelMode === 'changes';
  // One entry for each folder, undefined where there are changes, a fault or no answer yet. The
  // short page needs a note from every folder, and equal notes are said once.
  const notes = contexts.map(({ workspace }) => noteOf(changes.get(workspace.id)));
  // Nothing can be chosen, so there is nothing else to say.
  if (isChanges && !viewed && notes.every((note) => note !== undefined))
    return (
      <section className="changes">
        <div className="empty is-centred" role="status">
          {[...new Set(notes)].map((note) => (
            <p key={note}>{t(note)}</p>
          ))}
        </div>
      </section>
    );
  return (
    <section className="changes">
      <header className="changes-header">
        <div>
          <h2>{t(isChanges ? 'Changes' : 'Files')}</h2>
          <p className="one-line">{t(buildSubtitle(active))}</p>
        </div>
        {isChanges && changedFiles.length > 0 && (
          <span>{t('Reviewed {reviewed} of {total}', { reviewed: reviewedCount, total: changedFiles.length })}</span>
        )}
        <button
          type="button"
          className="button is-quiet is-icon is-small"
          aria-label={t('Refresh')}
          title={t('Refresh')}
          disabled={isBusy}
          onClick={() => refresh(true).catch(reportRequest)}
        >
          <RefreshIcon />
        </button>
      </header>
      {contexts.length > 1 && (
        <div className="changes-scopes" role="group" aria-label={t('File scopes')}>
          {contexts.map((context) => {
            // The chosen folder decides the subtitle and, among files, the tree. The list of
            // changes shows all folders regardless.
            const { id } = context.workspace;
            return (
              <button
                key={id}
                type="button"
                className="button is-quiet is-small"
                aria-pressed={context === active}
                onClick={() => setActiveId(id)}
              >
                <span className="one-line">{t(contextLabel(context))}</span>
                <strong>{countOf(changes.get(id), t)}</strong>
              </button>
            );
          })}
        </div>
      )}
      {changeProblem && (
        <p className="banner tone-error" role="alert">
          {changeProblem}
        </p>
      )}
      <div className="changes-body">
        <section className="changes-files" aria-label={t(isChanges ? 'Changed files' : 'Workspace file tree')}>
          <h3>
            {t(isChanges ? 'Changed files' : 'Workspace tree')}
            <span>
              {isChanges
                ? buildChangedFilesSummary(contexts, changes, t)
                : ((active && files.get(active.workspace.id)?.length) ?? 0)}
            </span>
          </h3>
          {isChanges ? (
            <ChangedFileList
              contexts={contexts}
              changes={changes}
              selectedPath={viewed?.path}
              shownDiff={mode === 'diff' ? viewed : undefined}
              reviewed={reviewed}
              onSelect={(file) => {
                // A press on the file whose diff is shown lets it go. If the viewer shows its text
                // instead, the same press only switches to the diff.
                const isShown =
                  mode === 'diff' && viewed?.path === file.path && viewed.workspaceId === file.workspaceId;
                select(isShown ? undefined : { workspaceId: file.workspaceId, path: file.path }, 'diff');
              }}
              onTrust={trust}
              onReview={(key) => review(toggled(reviewed, key))}
              onStage={stage}
              onOpen={open}
              onReveal={reveal}
            />
          ) : (
            active && (
              <WorkspaceTree
                files={files.get(active.workspace.id) ?? []}
                selectedPath={viewed?.workspaceId === active.workspace.id ? viewed.path : undefined}
                onSelect={(path) => select({ workspaceId: active.workspace.id, path }, 'preview')}
                onOpen={(path) => open({ workspaceId: active.workspace.id, path })}
                onReveal={(path) => reveal({ workspaceId: active.workspace.id, path })}
              />
            )
          )}
        </section>
        <FileViewer
          file={viewed}
          reading={`${fileRequest?.nonce} ${[...changes.values()].some(isUntrusted)}`}
          mode={mode}
          onMode={isChanges ? setMode : undefined}
          problem={problem}
          onOpen={open}
          onReveal={reveal}
        />
      </div>
    </section>
  );
}

/** A tool may name a file by its whole path. */
function selectionOf(path: string, contexts: readonly FileWorkbenchContext[]): Selection {
  // The slash after the folder's path keeps /cases/one from matching /cases/one-b/x.md. For
  // /cases/one/x.md the cut of length plus one also removes that slash and leaves x.md. Other
  // paths lose a leading ./ and get no folder yet.
  const context = contexts.find(({ workspace }) => path.startsWith(`${workspace.path}/`));
  return context
    ? { path: path.slice(context.workspace.path.length + 1), workspaceId: context.workspace.id }
    : { path: path.replace(/^\.\//, ''), workspaceId: undefined };
}

/** The folder in which the file is found: first where it has changed, then wherever it lies. */
function scopeOf(
  { path, workspaceId }: Selection,
  contexts: readonly FileWorkbenchContext[],
  { files, changes }: WorkbenchFiles,
): string | undefined {
  // A known folder is the only one searched; otherwise the order of the contexts decides, the
  // thread's own first.
  const ids = workspaceId === undefined ? contexts.map(({ workspace }) => workspace.id) : [workspaceId];
  const hasChanged = (id: string) => {
    const result = changes.get(id);
    return result?.state === 'available' && result.files.some((file) => file.path === path);
  };
  // A change in the second folder wins over an unchanged file of the same path in the first.
  return ids.find(hasChanged) ?? ids.find((id) => files.get(id)?.includes(path));
}

/** Why a folder has no list of changes, where that is no fault: most folders of cases have no Git records. */
function noteOf(result: ChangedFilesResult | undefined): string | undefined {
  // Other codes are faults: they give undefined here, so the panel stays and the list shows them
  // as errors.
  return result?.state === 'unavailable' && result.error.code === 'git-status-failed'
    ? result.error.message
    : undefined;
}

function countOf(result: ChangedFilesResult | undefined, t: Translate): string {
  // No entry means not read yet, which must not look like a count of 0.
  if (!result) return t('Loading');
  return result.state === 'available' ? String(result.files.length) : t('Unavailable');
}

function buildChangedFilesSummary(
  contexts: readonly FileWorkbenchContext[],
  changes: ReadonlyMap<string, ChangedFilesResult>,
  t: Translate,
): string {
  const results = contexts.map(({ workspace }) => changes.get(workspace.id));
  const changed = results.reduce((sum, one) => sum + (one?.state === 'available' ? one.files.length : 0), 0);
  const unavailable = results.filter((one) => one?.state === 'unavailable').length;
  const loading = results.filter((one) => !one).length;
  // Parts with a count of zero are left out. Folders with 3 and 2 changes, one unavailable and one
  // unread give "5 · 1 unavailable · 1 loading".
  const parts = [
    changed > 0 && String(changed),
    unavailable > 0 && t('{count} unavailable', { count: unavailable }),
    loading > 0 && t('{count} loading', { count: loading }),
  ].filter((part) => part !== false);
  // With every folder read and nothing changed there are no parts, and the empty text becomes 0.
  return parts.join(' · ') || '0';
}

/**
 * Returns a new set, since React would take the same set, changed in place, for no change. delete
 * answers false when the key was absent, and only then is it added.
 */
function toggled(marks: ReadonlySet<string>, key: string): ReadonlySet<string> {
  const next = new Set(marks);
  if (!next.delete(key)) next.add(key);
  return next;
}

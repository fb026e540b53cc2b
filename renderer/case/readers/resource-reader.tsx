import { lazy, type MouseEvent, Suspense, useEffect, useRef, useState } from 'react';
import { papersIn } from '../../../common/links.ts';
import type { EditFileResult, FilePreview, Matter, OpenFileRef } from '../../../common/case.ts';
import { hasOwnText } from '../../../common/file-formats.ts';
import { resultBehind } from '../../../common/paper-sources.ts';
import { useRequests } from '../../ui/app-state.tsx';
import { caseContextBlock } from '../../../common/case-context.ts';
import { failureMessage } from '../../ui/failure-message.ts';
import { FileActions } from '../../ui/file-actions.tsx';
import { useI18n, useLabels } from '../../ui/i18n.tsx';
import { isRecognised } from '../../ui/source-label.ts';
import { useStableCallback } from '../../ui/use-stable-callback.ts';
import type { FileResource, OpenFileOptions, ReadingState } from '../case-resource.ts';
import { CitedSources } from './cited-sources.tsx';
import { FileDetails } from './file-details.tsx';
import { HeldBack } from './held-back.tsx';
import { PassageActions } from './passage-actions.tsx';
import { previewKind } from './preview/previewed-file.ts';
import { ReaderNotices, type SavedNotice } from './reader-notices.tsx';
import { shownVersion, type ShownVersion } from './shown-version.ts';
import { loadPreviewCode, useFilePreview } from './use-file-preview.ts';
import { useReaderActions } from './use-reader-actions.ts';
import { VersionChoice } from './version-choice.tsx';

const CaseFilePreview = lazy(async () => ({ default: (await loadPreviewCode()).CaseFilePreview }));

export interface ResourceReaderProps {
  matter: Matter;
  resource: FileResource;
  reading: ReadingState;
  /** The tab is seen, and its pane is the active one. */
  active: boolean;
  /** Merged into what is held, field by field. The function stays the same for the life of the tab. */
  onReading: (changes: ReadingState) => void;
  onOpen: (ref: OpenFileRef, options?: OpenFileOptions) => void;
  onSource: (anchorId: string) => void;
  onPrompt: (text: string) => void;
  onMatter: (matter: Matter) => void;
  /** Something inside was pressed that the page around can't hear. */
  onActivate: () => void;
}

/**
 * What the saving of a passage answered, by the version it made. That version opens in a tab of its own, whose reader says
 * it: whether the lawyer's words went into the working file or stand beside somebody else's.
 */
const savedNotices = new Map<string, SavedNotice>();

/** One exact version of a case file, with what is on record about it. */
export function ResourceReader(props: ResourceReaderProps) {
  const { matter, resource, reading, active, onReading, onOpen, onMatter } = props;
  const { t } = useI18n();
  const { l } = useLabels();
  const { legal } = useRequests();
  const { ref, source } = resource;

  const known = shownVersion(matter, resource, undefined);
  const isPreviewed = known.document === undefined || previewKind(known.document.format) !== undefined;
  const reader = useRef<HTMLDivElement>(null);
  const fetched = useFilePreview(known.owner, ref, isPreviewed, reader);
  const { preview, error: loadError } = fetched;
  const shown = preview ? shownVersion(matter, resource, preview) : known;
  const { owner, isReadOnly, file, version, document, result } = shown;
  const { busy, isRunning, error, setError, run } = useReaderActions(isReadOnly);
  const [menu, setMenu] = useState({ request: 0, x: 0, y: 0 });
  const [saved, setSaved] = useState({ versionId: ref.versionId, notice: savedNotices.get(ref.versionId) });
  useEffect(() => {
    savedNotices.delete(saved.versionId);
  }, [saved]);
  const isActive = useRef(active);
  useEffect(() => {
    isActive.current = active;
  }, [active]);

  const notice = saved.versionId === ref.versionId ? saved.notice : undefined;
  const change = (request: () => Promise<Matter>) => run(request, onMatter);
  const review = (action: 'review' | 'deliver') => {
    // What was saved for a review isn't to be reviewed any more.
    setSaved({ versionId: ref.versionId, notice: undefined });
    change(() => legal.reviewFile(matter.id, ref, action));
  };
  // The next field may be changed before the last one is stored, for which a look through the folder is waited for.
  const update = (changes: Parameters<typeof legal.updateFile>[2]) => {
    legal
      .updateFile(matter.id, ref.fileId, changes)
      .then(onMatter, (failure: unknown) => setError(failureMessage(failure)));
  };
  const edit = (
    request: () => Promise<EditFileResult>,
    { finish, waitingId }: { finish?: () => void; waitingId?: string },
  ) => {
    // It told of the last attempt.
    setSaved({ versionId: ref.versionId, notice: undefined });
    run(
      async () => {
        const edited = await request();
        // The words are saved by now. If only the case can't be read, it comes with its next change.
        return { edited, fresh: await legal.get(matter.id).catch(() => undefined) };
      },
      ({ edited: { fileId, versionId, message }, fresh }) => {
        if (fresh) onMatter(fresh);
        finish?.();
        const told = { text: message, versionId };
        // It goes on waiting, and is told of here already.
        if (versionId === waitingId) return setSaved({ versionId: ref.versionId, notice: told });
        savedNotices.set(versionId, told);
        const copied = fileId !== ref.fileId && { copyOf: ref.fileId };
        return onOpen({ fileId, versionId }, { pin: true, activate: isActive.current, ...copied });
      },
    );
  };
  const save = (passage: string, replacement: string) => {
    const marked = document?.anchors[(reading.selection?.ordinal ?? 0) - 1];
    const place = marked ? [marked.id] : [];
    edit(() => legal.editFile(matter.id, ref, passage, replacement, ...place), {
      finish: () => onReading({ editing: false, replacement: '', replacementOf: '' }),
    });
  };
  // Of the words that the agent saved, or of what was made of them since.
  const isResult = !isReadOnly && file && version && resultBehind(matter, file, version) !== undefined;
  const print = async () => {
    if (result) return legal.exportArtifact(matter.id, result.id, 'pdf');
    const { data } = preview ?? (await legal.previewFile(matter.id, ref));
    const { printableWord } = await import('./preview/word-print.ts');
    return legal.printVersion(
      matter.id,
      ref,
      await printableWord(Uint8Array.fromBase64(data), t('Picture in a format of Windows')),
    );
  };
  const ask = (instruction: string) => {
    const { text = '', location = '' } = reading.selection ?? {};
    const context = caseContextBlock({
      files: [{ ...ref, name: file?.name ?? resource.title }],
      ...(text && { quote: text }),
      ...(location && { location }),
    });
    props.onPrompt(instruction + context);
  };
  const openMenu = (event: MouseEvent) => {
    // Fields keep the menu by which text is pasted.
    if ((event.target as Element).closest('input, textarea')) return;
    event.preventDefault();
    setMenu(({ request }) => ({ request: request + 1, x: event.clientX, y: event.clientY }));
  };

  const select = useStableCallback((text: string, location: string, ordinal?: number) => {
    // The passage can't become another one under what is typed or saved for it.
    if (text !== '' && !isRunning.current && !reading.editing)
      onReading({ selection: { text, location, ...(ordinal !== undefined && { ordinal }) } });
  });
  /** The next citation may be found. */
  const [missing, setMissing] = useState<typeof source>();
  const reportMissing = useStableCallback(() => setMissing(source));
  const isMissing = missing !== undefined && missing === source;
  const notFound = l(
    '无法在该准确版本中定位引用段落，引用原文保留在上方。',
    'The cited passage could not be located in this exact version. The source text is retained above.',
  );
  // Text that was recognised on a picture isn't in the file, so only its page can be shown.
  const cited = source && !isRecognised(source) ? source.text : undefined;
  const drawn = previewOf(preview, shown, isPreviewed);

  return (
    <div ref={reader} className="reader" onContextMenu={openMenu}>
      {file && version && (
        <div className="reader-bar">
          <VersionChoice
            file={file}
            version={version}
            onChoose={(versionId) => onOpen({ fileId: ref.fileId, versionId })}
          />
          <FileActions
            resolveFile={() => ({ id: owner, ref })}
            contextMenuRequest={menu.request}
            contextMenuPosition={menu}
            onError={(failure) => setError(failure instanceof Error ? failure.message : String(failure))}
          />
          <span className="one-line" />
          <FileDetails
            file={file}
            version={version}
            isReadOnly={isReadOnly}
            busy={busy}
            onUpdate={update}
            onReview={review}
            onExport={isResult ? () => run(print) : undefined}
          />
        </div>
      )}
      <ReaderNotices
        matter={matter}
        resource={resource}
        shown={shown}
        error={error || (isMissing ? notFound : '')}
        notice={notice}
        busy={busy}
        isSaving={busy && reading.editing === true}
        onDismiss={() => {
          setError('');
          setMissing(undefined);
        }}
        onApply={(waitingId) =>
          edit(() => legal.applyWaiting(matter.id, { ...ref, versionId: waitingId }), { waitingId })
        }
        onReviewed={() => review('review')}
        onLatest={() => file && onOpen({ fileId: file.id, versionId: file.currentVersionId })}
        onRetry={() => document && change(() => legal.retryDocument(matter.id, document.id))}
      />
      {shown.sources.length + papersIn(result?.body ?? '').length > 0 && (
        <CitedSources
          key={ref.versionId}
          matter={matter}
          shown={shown}
          isEditing={reading.editing === true}
          onSource={props.onSource}
        />
      )}
      {loadError !== undefined && (
        <div className="empty is-centred" role="alert">
          <p>{t(loadError)}</p>
          <button type="button" className="button" onClick={fetched.retry}>
            {t('Retry')}
          </button>
        </div>
      )}
      {fetched.isHeld && <HeldBack onOpen={fetched.openAnyway} />}
      {!drawn && !fetched.isHeld && loadError === undefined && (
        <p className="empty is-centred">{t('Loading preview…')}</p>
      )}
      {drawn && (
        <Suspense fallback={<p className="empty is-centred">{t('Loading preview…')}</p>}>
          <CaseFilePreview
            preview={drawn}
            position={reading.position ?? 0}
            initialPage={reading.page}
            anchorText={cited}
            anchorPage={source?.page}
            anchorOrdinal={source?.ordinal}
            anchorRequest={source}
            onPosition={(position) => onReading({ position })}
            onPageChange={(page) => onReading({ page })}
            onSelection={select}
            onActivate={props.onActivate}
            onAnchorMissing={reportMissing}
            sourceCount={shown.numbered.length}
            onSource={(number) => props.onSource(shown.numbered[number - 1]!)}
          />
        </Suspense>
      )}
      <PassageActions
        reading={reading}
        busy={busy}
        isReadOnly={isReadOnly}
        isEditable={preview !== undefined && hasOwnText(document?.format ?? '')}
        onReading={onReading}
        onPrompt={ask}
        onSave={save}
      />
    </div>
  );
}

/** The loaded bytes with what the live case says of them; no bytes at all for a format that nobody could draw. */
function previewOf(preview: FilePreview | undefined, shown: ShownVersion, isPreviewed: boolean) {
  const { file, version, document } = shown;
  if (!file || !version || !document || (isPreviewed && !preview)) return undefined;
  return { file, version, document, data: preview?.data ?? '' };
}

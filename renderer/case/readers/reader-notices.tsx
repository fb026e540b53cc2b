import { useId } from 'react';
import type { Anchor, DocumentRecord, Matter } from '../../../common/case.ts';
import { knownFormat } from '../../../common/file-formats.ts';
import { remarkSign } from '../../../common/pdf-text.ts';
import { rowOf, rowText } from '../../../common/table-rows.ts';
import { basisOf } from '../../../common/version-line.ts';
import { type WaitingChange, waitingVersions } from '../../../common/waiting-changes.ts';
import { type Labels, useI18n, useLabels } from '../../ui/i18n.tsx';
import { sourceLabel } from '../../ui/source-label.ts';
import type { FileResource } from '../case-resource.ts';
import { versionNumber, type ShownVersion } from './shown-version.ts';

/** What was answered to somebody's change. */
export interface SavedNotice {
  text: string;
  /** The version that holds it. */
  versionId: string;
}

interface ReaderNoticesProps {
  matter: Matter;
  resource: FileResource;
  shown: ShownVersion;
  error: string;
  notice: SavedNotice | undefined;
  busy: boolean;
  /** The newest version may be the one that is being saved here. */
  isSaving: boolean;
  onDismiss: () => void;
  /** Puts what a version beside the file has changed into the current one. */
  onApply: (versionId: string) => void;
  /** The lawyer has checked what rests on replaced papers. */
  onReviewed: () => void;
  /** Opens the newest version. */
  onLatest: () => void;
  /** Reads the file's text again. */
  onRetry: () => void;
}

/** The papers whose newer versions these are. */
function namesOf({ files = [] }: Matter, replaced: ShownVersion['replaced']): string[] {
  const newer = new Set(replaced.values());
  return files.filter(({ versions }) => versions.some((version) => newer.has(version))).map(({ name }) => name);
}

const isPage = (label: string) => /^第 \d+ 页$/.test(label);

/** Of a table, the whole row: a sum alone says nothing. Of a page, which is seen below, what isn't drawn there. */
function quotedText({ id, ordinal, text, label }: Anchor, anchors: readonly Anchor[] = []): string {
  const remarks = isPage(label) ? text.indexOf(remarkSign) : -1;
  if (remarks >= 0) return text.slice(remarks);
  return anchors[ordinal - 1]?.id === id ? rowText(rowOf(anchors, ordinal - 1)) : text;
}

/** Where a model is that recognises a scan, which takes seconds for each page. */
function describeProgress({ recognising }: DocumentRecord, isPicture: boolean, l: Labels['l']): string {
  if (!recognising) return l('正在处理…', 'Processing…');
  if (isPicture) return l('正在识别图片中的文字…', 'Recognizing the text of this picture…');
  const { page, left } = recognising;
  if (left === 0) return l(`正在识别第 ${page} 页…`, `Recognizing page ${page}…`);
  return l(`正在识别第 ${page} 页，之后还有 ${left} 页…`, `Recognizing page ${page}, then ${left} more…`);
}

/** What the file lacks, with the first change in words: that alone tells whether it matters. */
function describeWaiting(changes: readonly WaitingChange[], l: Labels['l']): string {
  const [first, ...others] = changes;
  if (!first) {
    return l(
      '有一版修改未写入文件。请在版本历史中比较。',
      'A version with changes is not in the file. Compare it in the version history.',
    );
  }
  const [before, after] = [first.quote, first.replacement].map((text) => shortened(text));
  const more = others.length > 0 ? l(`等 ${changes.length} 处`, `, and ${others.length} more`) : '';
  const words = first.replacement
    ? l(`“${before}”改为“${after}”${more}`, `“${after}” instead of “${before}”${more}`)
    : l(`删去“${before}”${more}`, `without “${before}”${more}`);
  const isLost = changes.every(({ passage }) => passage === undefined);
  const advice = isLost
    ? l('文件中的这段文字已有其他修改，请在其中修改', 'The file says something else there by now: change it there')
    : l('请写入', 'Apply it');
  return l(
    `有修改未写入文件：${words}。${advice}，或不采用并将当前版本标记为已复核。`,
    `A change is not in the file: ${words}. ${advice}, or mark the current version as reviewed without it.`,
  );
}

const longestQuote = 90;
/** The sentence around it has its own full stop. */
const shortened = (text: string) =>
  text.length > longestQuote ? `${text.slice(0, longestQuote)}…` : text.replace(/[.。]$/, '');

/** What a reader has to know before relying on the version below. */
export function ReaderNotices({ matter, resource, shown, error, notice, busy, isSaving, ...host }: ReaderNoticesProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { isReadOnly, file, version, document, replaced } = shown;
  const { source } = resource;
  const basis = isReadOnly || !file || !version ? undefined : basisOf(matter, file, version);
  const isOld = file !== undefined && version !== undefined && file.currentVersionId !== version.id;
  // Every paper that arrives may matter for every draft, but nobody reads again what was reviewed or sent for that.
  const isToReview = !isOld && !version?.reviewedAt && !version?.deliveredAt;
  const isStale = isToReview && basis !== undefined && basis < matter.revision;
  // One that was kept beside the file may be newer than what lies there.
  const isOvertaken = isOld && versionNumber(file, version.id) < versionNumber(file, file.currentVersionId);
  // The current version tells of all that it lacks, and one that waits of itself.
  const waiting =
    isReadOnly || !file ? [] : waitingVersions(matter, file).filter((one) => !isOld || one.version.id === version.id);
  const isAside = isOld && version.conflict === true && waiting.length === 0;
  // What was kept beside the file is told of there.
  const isKept = file?.versions.some(({ id, conflict }) => conflict && id === notice?.versionId);
  const isTold = notice !== undefined && !isKept;
  // The sentence about replaced evidence asks for a review, too, and so does what was just saved.
  const isDue = isStale && replaced.size === 0;
  const canRetry = !isReadOnly && (document?.status === 'failed' || document?.status === 'needs-ocr');
  const isPicture = knownFormat(document?.format ?? '')?.shownAs === 'picture';
  // The page itself is seen below: a quotation would only repeat its head, but for those who hear it.
  const isWholePage = source !== undefined && isPage(source.label) && !source.text.includes(remarkSign);
  const isQuoted = !isWholePage || Boolean(error);
  const id = useId();
  const recognised = isPicture ? (document?.anchors ?? []) : [];
  const markReviewed = (
    <button type="button" className="button is-small" disabled={busy} onClick={host.onReviewed}>
      {t('Mark as reviewed')}
    </button>
  );

  return (
    <div className="reader-notices">
      {isReadOnly && (
        <p className="banner tone-planned">
          {l('来源项目', 'Source project')}: {resource.ownerMatterName ?? l('原项目', 'Original project')} ·{' '}
          {l('只读历史引用', 'Read-only historical reference')}
        </p>
      )}
      {error && (
        <p className="banner tone-error" role="alert">
          {t(error)}
          <button
            type="button"
            className="button is-quiet is-icon is-small"
            aria-label={t('Dismiss')}
            onClick={host.onDismiss}
          >
            <span className="glyph">×</span>
          </button>
        </p>
      )}
      {isTold && (
        <p className="banner tone-done">
          <span role="status">{t(notice.text)}</span>
          {isDue && markReviewed}
        </p>
      )}
      {waiting.map(({ version: { id: waitingId }, changes }) => (
        <p key={waitingId} className="banner tone-changed">
          <span role="status">{notice?.versionId === waitingId ? t(notice.text) : describeWaiting(changes, l)}</span>
          {changes.some(({ passage }) => passage !== undefined) && (
            <button type="button" className="button is-small" disabled={busy} onClick={() => host.onApply(waitingId)}>
              {l('写入当前版本', 'Apply to the current version')}
            </button>
          )}
        </p>
      ))}
      {replaced.size > 0 && !isOld && (
        <p className="banner tone-changed">
          <span>
            {l(
              `依据已变化：${namesOf(matter, replaced).join('、')}。请核对依据它的语句，再标记为已复核。`,
              `Evidence changed: ${namesOf(matter, replaced).join(', ')}. Check the sentences that rest on it, then mark this version as reviewed.`,
            )}
          </span>
          {markReviewed}
        </p>
      )}
      {isDue && !isTold && (
        <p className="banner">
          {t('Case materials or facts have changed. Please review this version.')}
          {markReviewed}
        </p>
      )}
      {(isAside || (isOvertaken && !isSaving)) && (
        <p className="banner">
          {isAside
            ? l(
                '这一版没有写入文件：当时文件已有其他修改，或正在其他程序中打开。两者都已保留，可在版本历史中比较或恢复。',
                'This version is not in the file, which had been changed or was open elsewhere. Both are kept: compare or restore them in the version history.',
              )
            : t('A newer version is available.')}
          {isOvertaken && (
            <button type="button" className="button is-small" onClick={host.onLatest}>
              {t('Refresh to latest')}
            </button>
          )}
        </p>
      )}
      {source && (
        <details className={isQuoted ? 'disclosure' : 'visually-hidden'} open>
          <summary tabIndex={isQuoted ? undefined : -1}>
            <span id={`${id}place`} className="one-line">
              {file?.name ?? resource.title} · {sourceLabel(source, t)} · {t('Version')}{' '}
              {versionNumber(file, version?.id)}
            </span>
          </summary>
          <blockquote id={`${id}text`} className="cited-text" tabIndex={-1} aria-labelledby={`${id}place ${id}text`}>
            {quotedText(source, document?.anchors)}
          </blockquote>
        </details>
      )}
      {document?.status === 'processing' && (
        <p className="banner tone-active" role="status">
          {describeProgress(document, isPicture, l)}
        </p>
      )}
      {document?.error && (
        // A scan is no failure.
        <p className={document.status === 'needs-ocr' ? 'banner tone-pending' : 'banner tone-error'}>
          {t(document.error)}
          {canRetry && (
            <button type="button" className="button is-small" disabled={busy} onClick={host.onRetry}>
              {t('Retry')}
            </button>
          )}
        </p>
      )}
      {recognised.length > 0 && (
        <details className="disclosure">
          <summary>{t('Extracted text')}</summary>
          <div className="cited-text">
            {recognised.map(({ id, text }) => (
              <p key={id}>{text}</p>
            ))}
          </div>
        </details>
      )}
    </div>
  );
}

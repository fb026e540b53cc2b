/*
 * Stands in for the transcript when there are no rows to draw: bars while it loads, and an
 * invitation to type when the conversation has not begun. Neither component takes props or keeps
 * state.
 */
import { useI18n } from '../ui/i18n.tsx';
import { SparkIcon } from '../ui/icons.tsx';

/** The widths of the bars, in percent of the column. */
const skeletonRows = [
  { kind: 'user', bars: [42] },
  { kind: 'assistant', bars: [88, 94, 66] },
  { kind: 'tool', bars: [38] },
  { kind: 'assistant', bars: [80, 72] },
];

/**
 * Screen readers get the status text, and the bars are hidden from them. Index keys will do, since
 * the rows are constant.
 */
export function TranscriptSkeleton() {
  const { t } = useI18n();
  return (
    <div className="transcript-skeleton">
      <span className="visually-hidden" role="status">
        {t('Loading transcript…')}
      </span>
      {skeletonRows.map(({ kind, bars }, row) => (
        <div key={row} className={`is-${kind}`} aria-hidden="true">
          {bars.map((width, bar) => (
            <div key={bar} className="skeleton" style={{ width: `${width}%` }} />
          ))}
        </div>
      ))}
    </div>
  );
}

export function TranscriptEmptyState() {
  const { t } = useI18n();
  return (
    <div className="empty">
      <SparkIcon />
      <strong>{t('Start the conversation')}</strong>
      <span>{t('Type below to begin.')}</span>
    </div>
  );
}

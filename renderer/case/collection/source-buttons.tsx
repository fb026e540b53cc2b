/*
 * Draws one numbered button per passage id, counted from 1 in the given order, and reports the id
 * of the clicked one.
 */
import { useI18n } from '../../ui/i18n.tsx';

interface SourceButtonsProps {
  /** Ids of passages. */
  sources: readonly string[];
  onSource: (anchorId: string) => void;
}

export function SourceButtons({ sources, onSource }: SourceButtonsProps) {
  const { t } = useI18n();
  // Without sources there is no empty container left in the layout.
  if (sources.length === 0) return null;
  return (
    <div className="workpaper-sources">
      {sources.map((id, index) => (
        <button key={id} type="button" className="button is-small" onClick={() => onSource(id)}>
          {t('Source')} {index + 1}
        </button>
      ))}
    </div>
  );
}

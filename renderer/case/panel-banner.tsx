/*
 * Draws a message, split at its line breaks into translated paragraphs, with an optional action
 * and a button to dismiss it. It holds no state, so the banner stays until its owner stops drawing
 * it.
 */
import { useI18n } from '../ui/i18n.tsx';

interface PanelBannerProps {
  /** One line for each thing that went wrong. */
  message: string;
  /**
   * A status is read out when a screen reader is idle, an alert at once.
   */
  isNotice?: boolean;
  action?: { label: string; run: () => void };
  onDismiss: () => void;
}

export function PanelBanner({ message, isNotice = false, action, onDismiss }: PanelBannerProps) {
  const { t } = useI18n();
  return (
    <div className={isNotice ? 'banner tone-done' : 'banner tone-error'} role={isNotice ? 'status' : 'alert'}>
      <div className="banner-lines">
        {message.split('\n').map((line, index) => (
          <p key={index}>{t(line)}</p>
        ))}
      </div>
      {action && (
        <button type="button" className="button is-small" onClick={action.run}>
          {action.label}
        </button>
      )}
      <button type="button" className="button is-quiet is-icon is-small" aria-label={t('Dismiss')} onClick={onDismiss}>
        <span className="glyph">×</span>
      </button>
    </div>
  );
}

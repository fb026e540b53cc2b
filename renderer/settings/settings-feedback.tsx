import { useI18n } from '../ui/i18n.tsx';
import { TrustMeaning } from '../ui/trust-meaning.tsx';

interface SettingsFeedbackProps {
  isSaving: boolean;
  error: string | undefined;
  /** Trusts the project whose settings are shown, if there is one. */
  onTrust: (() => void) | undefined;
}

/** How a change is refused for a project that isn't trusted. */
const asksForTrust = 'Trust this project before changing its settings.';

/** Whether changes are being saved, and why the last one was not. It stays in view while the page scrolls. */
export function SettingsFeedback({ isSaving, error, onTrust }: SettingsFeedbackProps) {
  const { t } = useI18n();
  const mayTrust = error === asksForTrust && onTrust !== undefined;
  return (
    <div className="settings-feedback" aria-live="polite">
      {isSaving && (
        <span className="badge" role="status">
          {t('Saving…')}
        </span>
      )}
      {error && (
        <p className="banner tone-error" role="alert">
          <span>
            {t(error)} {mayTrust && <TrustMeaning />}
          </span>
          {mayTrust && (
            <button type="button" className="button is-small" disabled={isSaving} onClick={onTrust}>
              {t('Trust project configuration')}
            </button>
          )}
        </p>
      )}
    </div>
  );
}

import { useI18n } from '../ui/i18n.tsx';

/** Whether changes are being saved, and why the last one was not. It stays in view while the page scrolls. */
export function SettingsFeedback({ isSaving, error }: { isSaving: boolean; error: string | undefined }) {
  const { t } = useI18n();
  return (
    <div className="settings-feedback" aria-live="polite">
      {isSaving && (
        <span className="badge" role="status">
          {t('Saving…')}
        </span>
      )}
      {error && (
        <p className="banner tone-error" role="alert">
          {t(error)}
        </p>
      )}
    </div>
  );
}

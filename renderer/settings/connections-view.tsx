import { useI18n } from '../ui/i18n.tsx';
import { ConnectionIcon } from '../ui/icons.tsx';

/** What will connect office tools one day. */
export function ConnectionsView() {
  const { t } = useI18n();
  return (
    <>
      <header>
        <h1>{t('Connections')}</h1>
        <p>{t('Bring your office tools into your case workspace.')}</p>
      </header>
      <div className="card empty">
        <ConnectionIcon />
        <span className="badge">{t('Coming soon')}</span>
        <h2>{t('Your office tools, connected')}</h2>
        <p>
          {t(
            'Future connections will bring documents, calendars, and collaboration tools into Corvelane. No office software is connected yet.',
          )}
        </p>
      </div>
    </>
  );
}

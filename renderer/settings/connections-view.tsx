/*
 * Draws the page of connections, with a row that leads to connecting a model and a row for office
 * tools. The first is left out when the app's models are managed, and its button leaves the next
 * step to the parent.
 */
import { useRequests } from '../ui/app-state.tsx';
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

interface ConnectionsViewProps {
  onConnectModel: () => void;
}

/** What Corvelane is connected with: the models, and office tools one day. */
export function ConnectionsView({ onConnectModel }: ConnectionsViewProps) {
  const { t } = useI18n();
  const { l } = useLabels();
  const { app } = useRequests();
  // The row for office tools depends on no condition, so the group is not empty when the row for
  // models is missing. It carries a badge in place of a control, as there is nothing to switch on.
  return (
    <>
      <header>
        <h1>{t('Connections')}</h1>
        <p>{t('Services that Corvelane works with.')}</p>
      </header>
      <SettingsGroup>
        {!app.managedModels && (
          <SettingsRow
            title={l('模型', 'Models')}
            description={l(
              '用密钥、自己的接口或本机上的模型。',
              'With a provider’s key, your own endpoint, or a model on this computer.',
            )}
          >
            <button type="button" className="button is-primary" onClick={onConnectModel}>
              {t('Connect a model')}
            </button>
          </SettingsRow>
        )}
        <SettingsRow
          title={t('Your office tools, connected')}
          description={t(
            'Future connections will bring documents, calendars, and collaboration tools into Corvelane. No office software is connected yet.',
          )}
        >
          <span className="badge">{t('Coming soon')}</span>
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}

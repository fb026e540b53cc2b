import { SettingsGroup, SettingsRow } from '../settings/settings-group.tsx';
import { useI18n } from '../ui/i18n.tsx';

/** Updates in the general settings. This version can't look for any yet. */
export function UpdateSettings() {
  const { t } = useI18n();
  return (
    <SettingsGroup title={t('Software updates')}>
      <SettingsRow title="Corvelane" description={t('This version cannot look for updates yet.')} />
    </SettingsGroup>
  );
}

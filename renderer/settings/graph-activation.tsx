import { useI18n } from '../ui/i18n.tsx';

/** Where the case graph is switched on. This version has none to switch on yet. */
export function GraphActivation(_props: { compact: true }) {
  const { t } = useI18n();
  return <p className="settings-row">{t('The case graph is not available in this version yet.')}</p>;
}

/*
 * Draws the strip that switches a case between its materials, its results and its graph; which tab
 * is chosen comes from the case desk and goes back to it, so nothing is held here.
 */
import { useI18n, useLabels } from '../ui/i18n.tsx';
import { TabStrip } from '../ui/tab-strip.tsx';
import { useCaseDesk } from './case-desk.ts';

/** The tabs of a case whose panel stands by itself. */
export function CaseTabs() {
  const { t } = useI18n();
  const { l } = useLabels();
  const { tab, selectTab } = useCaseDesk();
  return (
    <TabStrip
      label={t('Case content')}
      tabs={[
        { id: 'materials', name: t('Materials') },
        { id: 'results', name: t('Results') },
        { id: 'graph', name: l('办理图', 'Case graph') },
      ]}
      selected={tab}
      onSelect={selectTab}
    />
  );
}

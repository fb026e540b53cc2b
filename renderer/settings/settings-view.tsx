/*
 * Shows one section of the settings under its heading, and after a search leads the user to the
 * setting that was found. The props go on unchanged to the component of the section. Once that is
 * drawn, an effect looks in the body for the element labelled with the translated title, marks it,
 * focuses it and scrolls to it.
 */
import { memo, useEffect, useRef } from 'react';
import type { RuntimeSnapshot } from '../../common/runtime.ts';
import type { NotificationPermissionStatus } from '../../common/services.ts';
import type { WorkspaceRecord } from '../../common/state.ts';
import { useRequests } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { SettingsAppearanceSection } from './appearance-section.tsx';
import { SettingsGeneralSection, type SkillCommandsProps } from './general-section.tsx';
import { SettingsModelsSection } from './models-section.tsx';
import { SettingsNotificationsSection } from './notifications-section.tsx';
import { SettingsProvidersSection } from './providers-section.tsx';
import { sectionDescription, sectionTitle, type SettingsSectionId } from './sections.ts';
import type { SettingHandlers } from './setting-handlers.ts';
import type { SettingsSearchEntry } from './settings-search-index.ts';

const HIGHLIGHT_MS = 3000;

interface SettingsViewProps extends SettingHandlers, SkillCommandsProps {
  workspace: WorkspaceRecord | undefined;
  runtime: RuntimeSnapshot | undefined;
  configurationRevision: string | undefined;
  section: SettingsSectionId;
  /** What the last search led to. */
  searchTarget: SettingsSearchEntry | undefined;
  notificationPermissionStatus: NotificationPermissionStatus;
  notificationPermissionPending: boolean;
  onRequestNotificationPermission: () => void;
  onOpenSystemNotificationSettings: () => void;
  onRefreshRuntime: () => void;
  onBack: () => void;
}

/** One section of the settings. */
export const SettingsView = memo(function SettingsView(props: SettingsViewProps) {
  const { workspace, section, searchTarget } = props;
  const { t, language } = useI18n();
  const { app } = useRequests();
  const body = useRef<HTMLDivElement>(null);

  useEffect(() => {
    // Undefined while another section is shown. No label then matches, because each element the
    // query returns has a text as its label.
    const title = searchTarget?.section === section ? t(searchTarget.title) : undefined;
    const labelled = [...(body.current?.querySelectorAll<HTMLElement>('[data-settings-label]') ?? [])];
    const target = labelled.find((element) => element.dataset['settingsLabel'] === title);
    if (!target) return undefined;
    target.classList.add('settings-search-target');
    // The mark is added before the focus moves, so whoever listens for the focus already finds it.
    // Without preventScroll the browser would scroll in its own way before the element is centred.
    target.focus({ preventScroll: true });
    target.scrollIntoView({ block: 'center', behavior: 'instant' });
    const endHighlight = () => target.classList.remove('settings-search-target');
    const timer = setTimeout(endHighlight, HIGHLIGHT_MS);
    // Also runs when another result is chosen before the time is up. A timer left running could
    // otherwise remove a newer mark from the same element too early.
    return () => {
      clearTimeout(timer);
      endHighlight();
    };
  }, [searchTarget, section, language, t]);

  // Has to stand after the hooks, which React needs in the same order at every drawing. Nothing is
  // attached to the body ref here, so the effect finds no element and stops.
  if (app.managedModels && (section === 'models' || section === 'providers')) {
    return (
      <header>
        <h1>{t('Managed by administrator')}</h1>
        <p>{t('Model settings are managed in the administration console.')}</p>
      </header>
    );
  }
  return (
    <div ref={body} className="settings-body">
      <header>
        <h1>{sectionTitle(section, t)}</h1>
        <p>{sectionDescription(section, workspace?.name ?? t('this project'), t)}</p>
      </header>
      <Section {...props} />
    </div>
  );
});

function Section(props: SettingsViewProps) {
  switch (props.section) {
    case 'appearance':
      return <SettingsAppearanceSection {...props} />;
    case 'general':
      return <SettingsGeneralSection {...props} />;
    case 'providers':
      return <SettingsProvidersSection {...props} />;
    case 'models':
      return <SettingsModelsSection {...props} />;
    case 'notifications':
      return <SettingsNotificationsSection {...props} />;
    // Both ids belong to the type and can arrive here, but they draw nothing below the heading.
    case 'skills':
    case 'extensions':
      return null;
  }
}

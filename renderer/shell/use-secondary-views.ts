import { useState } from 'react';
import type { WorkspaceRecord } from '../../common/state.ts';
import { isSettingsSection, type SettingsSectionId } from '../settings/sections.ts';

/** What the settings, skills and extensions views are about, kept while other views are shown. */
export function useSecondaryViews(projects: readonly WorkspaceRecord[]) {
  const [settingsSection, setSettingsSection] = useState<SettingsSectionId>('general');
  const [settings, setSettings] = useState('');
  const [skills, setSkills] = useState('');
  const [extensions, setExtensions] = useState('');

  /** A project that is gone gives way to the first one. */
  const open = (id: string) => (projects.some((project) => project.id === id) ? id : (projects[0]?.id ?? ''));
  const choose = (set: (id: string) => void) => (id: string | undefined) => {
    if (id !== undefined && projects.some((project) => project.id === id)) set(id);
  };

  return {
    settingsSection,
    chooseSettingsSection: (section: string | undefined) => {
      if (isSettingsSection(section)) setSettingsSection(section);
    },
    settingsWorkspaceId: open(settings),
    skillsWorkspaceId: open(skills),
    extensionsWorkspaceId: open(extensions),
    chooseSettingsWorkspace: choose(setSettings),
    chooseSkillsWorkspace: choose(setSkills),
    chooseExtensionsWorkspace: choose(setExtensions),
  };
}

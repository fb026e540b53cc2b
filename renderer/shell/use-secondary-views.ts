/*
 * Remembers a project for each of the settings, the skills and the extensions, plus the section of
 * the settings, so each view comes back to its own choice. An opener first records what it was
 * given and then shows the view; the views get the same setters through `chosen`. Ids are checked
 * against the projects both when they are stored and when they are read.
 */
import { useState } from 'react';
import type { AppView, WorkspaceRecord } from '../../common/state.ts';
import { useStableCallback } from '../ui/use-stable-callback.ts';
import { isSettingsSection, type SettingsSectionId } from '../settings/sections.ts';

/** The ways to settings, skills, extensions and connections, and what these are about while other views are shown. */
export function useSecondaryViews(projects: readonly WorkspaceRecord[], show: (view: AppView) => void) {
  const [settingsSection, setSettingsSection] = useState<SettingsSectionId>('general');
  const [settings, setSettings] = useState('');
  const [skills, setSkills] = useState('');
  const [extensions, setExtensions] = useState('');

  /** A project that is gone gives way to the first one. */
  const open = (id: string) => (projects.some((project) => project.id === id) ? id : (projects[0]?.id ?? ''));
  // An id that is missing or unknown changes nothing: with projects a and b and b chosen, asking
  // for c or for none leaves b.
  const choose = (set: (id: string) => void) => (id: string | undefined) => {
    if (id !== undefined && projects.some((project) => project.id === id)) set(id);
  };

  return {
    openSettings: useStableCallback((workspaceId?: string, section?: string) => {
      choose(setSettings)(workspaceId);
      // The section comes as a plain string; one that isn't known leaves the last section in
      // place, and the settings still open.
      if (isSettingsSection(section)) setSettingsSection(section);
      show('settings');
    }),
    openSkills: useStableCallback((workspaceId?: string) => {
      choose(setSkills)(workspaceId);
      show('skills');
    }),
    openExtensions: useStableCallback((workspaceId?: string) => {
      choose(setExtensions)(workspaceId);
      show('extensions');
    }),
    openConnections: useStableCallback(() => show('connections')),
    /** For the views themselves. */
    chosen: {
      settingsSection,
      onSelectSettingsSection: setSettingsSection,
      settingsWorkspaceId: open(settings),
      onSelectSettingsWorkspace: choose(setSettings),
      skillsWorkspaceId: open(skills),
      onSelectSkillsWorkspace: choose(setSkills),
      extensionsWorkspaceId: open(extensions),
      onSelectExtensionsWorkspace: choose(setExtensions),
    },
  };
}

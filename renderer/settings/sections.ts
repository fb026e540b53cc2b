/*
 * Names the sections of the settings and gives each a heading and a line of description. The list
 * of ids is the source of the id type, so a new id does not compile without a title, while a
 * missing description falls back to a general one. The texts are written in English and pass
 * through the caller's translator.
 */
import type { Translate } from '../ui/i18n.tsx';

/** In the order of the navigation. */
export const settingsSections = [
  'appearance',
  'general',
  'providers',
  'models',
  'notifications',
  'skills',
  'extensions',
] as const;

export type SettingsSectionId = (typeof settingsSections)[number];

export function isSettingsSection(value: unknown): value is SettingsSectionId {
  return (settingsSections as readonly unknown[]).includes(value);
}

/**
 * Without a translator the English text comes back as it is, and values for its placeholders are
 * ignored.
 */
const asWritten: Translate = (text) => text;

const titles: Readonly<Record<SettingsSectionId, string>> = {
  appearance: 'Appearance',
  general: 'General',
  providers: 'Providers',
  models: 'Models',
  notifications: 'Notifications',
  skills: 'Skills',
  extensions: 'Extensions',
};

const descriptions: Readonly<Partial<Record<SettingsSectionId, string>>> = {
  appearance: 'Choose a preset palette and light, dark, or automatic system mode.',
  providers: 'The services that answer you, and their keys.',
  models: 'The default model, and which models are offered.',
  notifications: 'When Corvelane tells you about work in the background.',
};

export function sectionTitle(section: SettingsSectionId, translate = asWritten): string {
  return translate(titles[section] ?? titles.general);
}

export function sectionDescription(section: SettingsSectionId, workspaceName: string, translate = asWritten): string {
  // General, skills and extensions have no description of their own and share this one.
  const description = descriptions[section] ?? 'Language, shortcuts, and how Corvelane works.';
  return translate(description, { workspace: workspaceName });
}

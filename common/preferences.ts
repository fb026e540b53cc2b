import type { ConfigurationValues } from './configuration.ts';
import { isRecord } from './read-json.ts';

/** Where a preference stands in the user's `config.toml`, what holds without it, and which values make sense. */
interface Preference<Value> {
  section: string;
  key: string;
  fallback: Value;
  accepts: (value: unknown) => value is Value;
}

export const themeModes = ['system', 'light', 'dark'] as const;
export type ThemeMode = (typeof themeModes)[number];

export const themePresetIds = [
  'default',
  'catppuccin',
  'tokyo-night',
  'nord',
  'dracula',
  'gruvbox',
  'github',
  'vscode',
] as const;
export type ThemePresetId = (typeof themePresetIds)[number];

export const appLanguages = ['en', 'zh-CN'] as const;
export type AppLanguage = (typeof appLanguages)[number];

const scopeModes = ['app-global', 'per-repo'] as const;
export type ModelSettingsScopeMode = (typeof scopeModes)[number];

/**
 * Everything that a user prefers. Each is a field of the application state, follows the file, and is changed by the
 * request `setPreferences`.
 */
const preferences = {
  /** Without it the system's language holds. */
  language: choice('ui', 'language', appLanguages, 'en'),
  themeMode: choice('appearance', 'mode', themeModes, 'system'),
  themePresetId: choice('appearance', 'preset', themePresetIds, 'default'),
  enableTransparency: toggle('appearance', 'transparency', false),
  /** A path, or nothing for the user's own shell. */
  integratedTerminalShell: words('terminal', 'shell'),
  modelSettingsScopeMode: choice('model', 'settings_scope', scopeModes, 'app-global'),
};

/** What the user is told of while the window is in the background: the field `notificationPreferences`. */
const notifications = {
  backgroundCompletion: toggle('notifications', 'background_completion', true),
  backgroundFailure: toggle('notifications', 'background_failure', true),
  attentionNeeded: toggle('notifications', 'attention_needed', true),
};

type Table = Readonly<Record<string, Preference<unknown>>>;
type ValuesOf<Preferences> = {
  [Name in keyof Preferences]: Preferences[Name] extends Preference<infer Value> ? Value : never;
};

export type NotificationPreferences = ValuesOf<typeof notifications>;
export type Preferences = ValuesOf<typeof preferences> & { notificationPreferences: NotificationPreferences };
export type PreferenceChanges = Partial<ValuesOf<typeof preferences>> & {
  notificationPreferences?: Partial<NotificationPreferences>;
};

/** What the configuration says. A value that is missing or makes no sense reads as its default. */
export function readPreferences(values: ConfigurationValues, systemLanguage: AppLanguage = 'en'): Preferences {
  const known = { ...preferences, language: { ...preferences.language, fallback: systemLanguage } };
  return { ...valuesIn(known, values), notificationPreferences: valuesIn(notifications, values) };
}

/** The same changes as the configuration takes them. Fails at a value that makes no sense. */
export function preferencePatch({ notificationPreferences = {}, ...changes }: PreferenceChanges): ConfigurationValues {
  const patch: Record<string, Record<string, unknown>> = {};
  const add = (table: Table, given: object) => {
    for (const [name, value] of Object.entries(given)) {
      if (value === undefined) continue;
      const preference = Object.hasOwn(table, name) ? table[name] : undefined;
      if (!preference?.accepts(value)) throw new Error(`Unsupported ${nameOf(name)}: ${String(value)}`);
      (patch[preference.section] ??= {})[preference.key] = typeof value === 'string' ? value.trim() : value;
    }
  };
  add(preferences, changes);
  add(notifications, notificationPreferences);
  return patch;
}

function valuesIn<Known extends Table>(table: Known, values: ConfigurationValues): ValuesOf<Known> {
  const read = ({ section, key, fallback, accepts }: Preference<unknown>) => {
    const value = isRecord(values[section]) ? values[section][key] : undefined;
    return accepts(value) ? value : fallback;
  };
  return Object.fromEntries(
    Object.entries(table).map(([name, preference]) => [name, read(preference)]),
  ) as ValuesOf<Known>;
}

/** "themePresetId" is called a theme preset. */
function nameOf(field: string): string {
  return field.replace(/Id$/, '').replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
}

function choice<Choice extends string>(
  section: string,
  key: string,
  choices: readonly Choice[],
  fallback: Choice,
): Preference<Choice> {
  return { section, key, fallback, accepts: isOneOf(choices) };
}

function toggle(section: string, key: string, fallback: boolean): Preference<boolean> {
  return { section, key, fallback, accepts: (value) => typeof value === 'boolean' };
}

function words(section: string, key: string): Preference<string> {
  return { section, key, fallback: '', accepts: (value) => typeof value === 'string' };
}

function isOneOf<Choice extends string>(choices: readonly Choice[]) {
  return (value: unknown): value is Choice => (choices as readonly unknown[]).includes(value);
}

export const isThemeMode = isOneOf(themeModes);
export const isAppLanguage = isOneOf(appLanguages);

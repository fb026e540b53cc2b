/*
 * Offers the theme presets and the theme modes as two groups of radio buttons. What is checked
 * comes from the app state; a choice only calls onSetPreferences with the one field that changes,
 * and the mark moves once the state holds the new value.
 */
import { useId } from 'react';
import { useAppState } from '../ui/app-state.tsx';
import { useI18n } from '../ui/i18n.tsx';
import { THEME_OPTIONS, themePresets } from '../ui/themes.ts';
import type { SettingHandlers } from './setting-handlers.ts';
import { SettingsGroup, SettingsRow } from './settings-group.tsx';

/** Windows can't be see-through yet, so that choice isn't offered. */
export function SettingsAppearanceSection({ onSetPreferences }: Pick<SettingHandlers, 'onSetPreferences'>) {
  const themeMode = useAppState((state) => state.themeMode);
  const themePresetId = useAppState((state) => state.themePresetId);
  const { t } = useI18n();
  // The controlId of a row and the id of its radio button are both built from this prefix and have
  // to stay equal. useId keeps them apart from other ids on the page.
  const id = useId();
  // The two radio names differ, or choosing a mode would clear the preset in the browser's eyes.
  // Swatches are keyed by their colour, so a preset must not list the same colour twice.
  return (
    <>
      <SettingsGroup title={t('Theme preset')}>
        <div className="theme-presets">
          {themePresets.map((preset) => (
            <label key={preset.id} className="theme-preset">
              <input
                type="radio"
                name="theme-preset"
                checked={preset.id === themePresetId}
                onChange={() => onSetPreferences({ themePresetId: preset.id })}
              />
              <span className="theme-swatches" aria-hidden="true">
                {preset.swatches.map((colour) => (
                  <span key={colour} style={{ background: colour }} />
                ))}
              </span>
              <span>
                {t(preset.name)}
                <small>{t(preset.description)}</small>
              </span>
            </label>
          ))}
        </div>
      </SettingsGroup>
      <SettingsGroup title={t('Theme')}>
        {THEME_OPTIONS.map(({ mode, label, description }) => (
          <SettingsRow key={mode} title={t(label)} description={t(description)} controlId={`${id}${mode}`}>
            <input
              id={`${id}${mode}`}
              type="radio"
              name="theme"
              aria-label={t(label)}
              checked={mode === themeMode}
              onChange={() => onSetPreferences({ themeMode: mode })}
            />
          </SettingsRow>
        ))}
      </SettingsGroup>
    </>
  );
}

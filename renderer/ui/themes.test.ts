/*
 * Checks that switching presets leaves no colour missing or left over, and that withOverrides
 * derives glass only for a surface that was changed.
 */
import { expect, test } from 'vitest';
import { themeTokenNames, withOverrides } from './theme-tokens.ts';
import { applyThemePresetToRoot, themePresets } from './themes.ts';

const inlineTokens = (root: HTMLElement) => themeTokenNames.filter((name) => root.style.getPropertyValue(name));

test('every preset gives every colour in both themes, and the default one takes them all away', () => {
  const root = document.createElement('div');
  // The default preset must stand first in the list: it is skipped here because it sets nothing.
  for (const { id } of themePresets.slice(1)) {
    for (const theme of ['light', 'dark'] as const) {
      applyThemePresetToRoot(root, id, theme);
      // The length of themeTokenNames, to be raised with every variable added there.
      expect(inlineTokens(root), `${id} ${theme}`).toHaveLength(66);
    }
  }
  // The root still carries the last preset's colours, so an empty list proves their removal.
  applyThemePresetToRoot(root, 'no such preset', 'dark');
  expect(inlineTokens(root)).toEqual([]);
  expect(root.dataset['themePreset']).toBe('default');
});

test('the glass of a surface follows the surface unless it is given', () => {
  const base = { '--surface': '#111111', '--surface-glass': 'glass of the base' };
  expect(withOverrides(base, { '--surface': '#222222' })['--surface-glass']).toBe(
    'color-mix(in srgb, #222222 82%, transparent)',
  );
  expect(withOverrides(base, { '--surface': '#222222', '--surface-glass': 'own' })['--surface-glass']).toBe('own');
  expect(withOverrides(base, { '--line': '#333333' })['--surface-glass']).toBe('glass of the base');
});

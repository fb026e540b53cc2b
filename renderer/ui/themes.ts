/*
 * Lists the colour presets and puts the chosen one on an element. Each preset pairs a light and a
 * dark palette, and applying it writes the palette of the given theme as inline variables. The
 * default preset has two empty palettes, so choosing it only clears what an earlier one wrote.
 */
import type { ResolvedTheme, ThemeMode, ThemePresetId } from '../../common/state.ts';
import {
  catppuccinDark,
  catppuccinLight,
  draculaDark,
  draculaLight,
  githubDark,
  githubLight,
  gruvboxDark,
  gruvboxLight,
  nordDark,
  nordLight,
  tokyoDark,
  tokyoLight,
  vscodeDark,
  vscodeLight,
} from './theme-palettes.ts';
import { themeTokenNames, type Palette } from './theme-tokens.ts';

interface ThemePreset {
  id: ThemePresetId;
  name: string;
  description: string;
  /**
   * Sample colours written by hand: they are not derived from the palettes and are never applied
   * to the root.
   */
  swatches: readonly string[];
  variants: Readonly<Record<ResolvedTheme, { tokens: Palette }>>;
}

/**
 * The default comes first, and the tests count on that when they skip it.
 */
export const themePresets: readonly ThemePreset[] = [
  preset('default', 'Default', 'The current Corvelane palette.', ['#f8f8fb', '#ffffff', '#6a55f2', '#1f2638'], {}, {}),
  preset(
    'catppuccin',
    'Catppuccin',
    'Soft pastel Latte and Mocha variants.',
    ['#eff1f5', '#1e1e2e', '#cba6f7', '#89b4fa'],
    catppuccinLight,
    catppuccinDark,
  ),
  preset(
    'tokyo-night',
    'Tokyo Night',
    'A cool editor palette with a bright Day variant.',
    ['#d5d6db', '#1a1b26', '#7aa2f7', '#bb9af7'],
    tokyoLight,
    tokyoDark,
  ),
  preset(
    'nord',
    'Nord',
    'Low-contrast arctic neutrals and blue accents.',
    ['#eceff4', '#2e3440', '#88c0d0', '#5e81ac'],
    nordLight,
    nordDark,
  ),
  preset(
    'dracula',
    'Dracula',
    'Purple-forward dark theme with a restrained light adaptation.',
    ['#f4f1fa', '#282a36', '#bd93f9', '#ff79c6'],
    draculaLight,
    draculaDark,
  ),
  preset(
    'gruvbox',
    'Gruvbox',
    'Warm colors with a retro contrast.',
    ['#fbf1c7', '#282828', '#83a598', '#b8bb26'],
    gruvboxLight,
    gruvboxDark,
  ),
  preset(
    'github',
    'GitHub',
    'GitHub-style light and dark surfaces.',
    ['#ffffff', '#0d1117', '#0969da', '#238636'],
    githubLight,
    githubDark,
  ),
  preset(
    'vscode',
    'VS Code',
    'The colors of a familiar editor, with blue accents.',
    ['#ffffff', '#1e1e1e', '#007acc', '#3794ff'],
    vscodeLight,
    vscodeDark,
  ),
];

/**
 * 'system' is a choice of mode only: the presets have just light and dark variants, so it must be
 * resolved before a preset is applied.
 */
export const THEME_OPTIONS: readonly { mode: ThemeMode; label: string; description: string }[] = [
  { mode: 'system', label: 'System', description: 'Follow your OS appearance setting' },
  { mode: 'light', label: 'Light', description: 'Always use the light theme' },
  { mode: 'dark', label: 'Dark', description: 'Always use the dark theme' },
];

/** The style sheet holds the default palette; any other lies over it as inline variables. */
export function applyThemePresetToRoot(root: HTMLElement, presetId: string, theme: ResolvedTheme): void {
  // Clears every variable first, since a palette may be partial and would otherwise leave colours
  // of the previous one standing.
  for (const name of themeTokenNames) root.style.removeProperty(name);
  // An unknown id finds nothing and ends as the default: no inline colours, and the attribute set
  // to 'default'.
  const chosen = themePresets.find((one) => one.id === presetId);
  root.setAttribute('data-theme-preset', chosen?.id ?? 'default');
  for (const [name, colour] of Object.entries(chosen?.variants[theme].tokens ?? {})) {
    root.style.setProperty(name, colour);
  }
}

/**
 * Hoisted, which is why the list above can call it while the module loads.
 */
export function preset(
  id: ThemePresetId,
  name: string,
  description: string,
  swatches: readonly string[],
  light: Palette,
  dark: Palette,
): ThemePreset {
  return { id, name, description, swatches, variants: { light: { tokens: light }, dark: { tokens: dark } } };
}

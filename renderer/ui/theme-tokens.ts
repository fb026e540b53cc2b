/** The variables from which every colour of the page is made. Their default values stand in styles/tokens.css. */
export const themeTokenNames = [
  '--window',
  '--window-glass',
  '--sidebar',
  '--sidebar-glass',
  '--main',
  '--main-glass',
  '--surface',
  '--surface-glass',
  '--surface-muted',
  '--surface-muted-glass',
  '--line',
  '--line-glass',
  '--line-strong',
  '--line-strong-glass',
  '--text',
  '--text-strong',
  '--muted',
  '--muted-strong',
  '--muted-soft',
  '--muted-subtle',
  '--muted-icon',
  '--muted-path',
  '--muted-settings',
  '--accent',
  '--error',
  '--error-ink',
  '--surface-overlay',
  '--surface-overlay-hover',
  '--surface-overlay-border',
  '--surface-overlay-muted',
  '--theme-selection-bg',
  '--theme-selection-border',
  '--theme-selection-ink',
  '--theme-control-bg',
  '--theme-control-border',
  '--theme-control-hover-bg',
  '--theme-focus-ring',
  '--theme-code-bg',
  '--theme-code-border',
  '--theme-code-ink',
  '--theme-bubble-bg',
  '--theme-bubble-border',
  '--button-primary-bg',
  '--button-primary-border',
  '--button-primary-ink',
  '--button-primary-hover-bg',
  '--button-primary-hover-border',
  '--button-primary-disabled-bg',
  '--button-primary-disabled-border',
  '--button-primary-disabled-ink',
  '--syntax-keyword',
  '--syntax-built-in',
  '--syntax-type',
  '--syntax-string',
  '--syntax-number',
  '--syntax-literal',
  '--syntax-comment',
  '--syntax-regexp',
  '--syntax-meta',
  '--syntax-title',
  '--syntax-class',
  '--syntax-function',
  '--syntax-variable',
  '--syntax-params',
  '--syntax-attr',
  '--syntax-subst',
] as const;

type ThemeToken = (typeof themeTokenNames)[number];
export type Palette = Readonly<Partial<Record<ThemeToken, string>>>;

/** Surfaces that let the desktop shine through while the window is transparent, with the share of colour that stays. */
export const glassTokenPairs = [
  ['--window', '--window-glass', 70],
  ['--sidebar', '--sidebar-glass', 78],
  ['--main', '--main-glass', 70],
  ['--surface', '--surface-glass', 82],
  ['--surface-muted', '--surface-muted-glass', 70],
  ['--line', '--line-glass', 44],
  ['--line-strong', '--line-strong-glass', 62],
] as const satisfies readonly (readonly [ThemeToken, ThemeToken, number])[];

/** A glass colour that the overrides leave out follows the surface that they change. */
export function withOverrides(base: Palette, overrides: Palette): Palette {
  const glass = glassTokenPairs.flatMap(([surface, twin, percent]) =>
    overrides[surface] && !overrides[twin]
      ? [[twin, `color-mix(in srgb, ${overrides[surface]} ${percent}%, transparent)`]]
      : [],
  );
  return { ...base, ...overrides, ...Object.fromEntries(glass) };
}

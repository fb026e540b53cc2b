/*
 * Builds the light and dark colour maps of the named themes as constants, computed once when the
 * module loads. The two Catppuccin palettes are written out in full, and each other palette lays
 * its own colours over one of them, directly or through the GitHub pair, by way of withOverrides.
 * A base therefore has to stand above what is built on it, and a colour changed in a base reaches
 * every palette that doesn't set it. The light helpers give solid tints and glass of their own,
 * while the derived dark palettes leave their glass to withOverrides.
 */
import { glassTokenPairs, withOverrides, type Palette } from './theme-tokens.ts';

/** From the back to the front: window, sidebar, main, surface, muted surface, line, strong line. */
type Surfaces = readonly [string, string, string, string, string, string, string];

/**
 * Colours are matched to variables by position alone, so their order must be that of
 * glassTokenPairs: the fourth colour becomes '--surface' because that pair stands fourth there.
 * Only the solid variables are set, which lets withOverrides fill in the glass.
 */
const surfaces = (colours: Surfaces): Palette =>
  Object.fromEntries(glassTokenPairs.map(([surface], index) => [surface, colours[index]!]));

/** A light palette names the colours of its glass and overlays itself, denser than those of the dark ones. */
const lightSurfaces = (colours: Surfaces): Palette => ({
  ...surfaces(colours),
  ...Object.fromEntries(
    glassTokenPairs.map(([, twin], index) => [
      twin,
      alpha(colours[index]!, [0.78, 0.84, 0.78, 0.86, 0.74, 0.5, 0.68][index]!),
    ]),
  ),
  '--surface-overlay': alpha(colours[3], 0.7),
  '--surface-overlay-hover': alpha(colours[3], 0.82),
  '--surface-overlay-border': alpha(colours[5], 0.78),
  '--surface-overlay-muted': alpha(colours[3], 0.56),
});

/** Solid tints, because translucent ones look grey on light ground. */
const lightAccents = (accent: string, surface: string, ink: string): Palette => ({
  '--theme-selection-bg': mix(accent, surface, 0.16),
  '--theme-selection-border': mix(accent, surface, 0.46),
  '--theme-selection-ink': ink,
  '--theme-control-bg': mix(accent, surface, 0.04),
  '--theme-control-border': mix(accent, surface, 0.26),
  '--theme-control-hover-bg': mix(accent, surface, 0.1),
  '--theme-focus-ring': alpha(accent, 0.28),
  '--theme-code-bg': mix(accent, surface, 0.07),
  '--theme-code-border': mix(accent, surface, 0.22),
  '--theme-code-ink': ink,
  '--theme-bubble-bg': mix(accent, surface, 0.1),
  '--theme-bubble-border': mix(accent, surface, 0.24),
});

/**
 * Needs no surface colour, unlike lightAccents, because each tint is translucent and takes on
 * whatever lies below it. With '#cba6f7' the selection becomes rgba(203, 166, 247, 0.14).
 */
const darkAccents = (accent: string, ink: string, codeInk: string): Palette => ({
  '--theme-selection-bg': alpha(accent, 0.14),
  '--theme-selection-border': alpha(accent, 0.32),
  '--theme-selection-ink': ink,
  '--theme-control-bg': alpha(accent, 0.08),
  '--theme-control-border': alpha(accent, 0.24),
  '--theme-control-hover-bg': alpha(accent, 0.12),
  '--theme-focus-ring': alpha(accent, 0.22),
  '--theme-code-bg': alpha(accent, 0.1),
  '--theme-code-border': alpha(accent, 0.2),
  '--theme-code-ink': codeInk,
  '--theme-bubble-bg': alpha(accent, 0.06),
  '--theme-bubble-border': alpha(accent, 0.18),
});

/**
 * Without an ink the key is left out altogether, so the ink of the base palette stays. A key
 * holding undefined would overwrite it in the spread.
 */
const primaryButton = (colour: string, hover: string, ink?: string): Palette => ({
  '--button-primary-bg': colour,
  '--button-primary-border': colour,
  '--button-primary-hover-bg': hover,
  '--button-primary-hover-border': hover,
  ...(ink && { '--button-primary-ink': ink }),
});

/**
 * The base of every light palette, directly or through githubLight, so it has to give all the
 * variables. The disabled button and '--error-ink' are set nowhere else among the light ones. As
 * an example of the solid tints, the selection mixes 16% of '#8839ef' into '#fbf7ff' and comes out
 * as '#e9d9fc'.
 */
export const catppuccinLight: Palette = {
  ...lightSurfaces(['#e8e2f2', '#efe9f7', '#f5f0fb', '#fbf7ff', '#ece5f5', '#d9cfe8', '#bfb2d4']),
  '--text': '#4c4f69',
  '--text-strong': '#33364d',
  '--muted': '#5c5f77',
  '--muted-strong': '#505369',
  '--muted-soft': '#585b72',
  '--muted-subtle': '#585b72',
  '--muted-icon': '#6c6f85',
  '--muted-path': '#585b72',
  '--muted-settings': '#595c74',
  '--accent': '#8839ef',
  '--error': '#d20f39',
  '--error-ink': '#a90c2f',
  ...lightAccents('#8839ef', '#fbf7ff', '#4a1d85'),
  ...primaryButton('#8839ef', '#7527dc', '#ffffff'),
  '--button-primary-disabled-bg': '#e2d9ee',
  '--button-primary-disabled-border': '#e2d9ee',
  '--button-primary-disabled-ink': '#6c6f85',
  '--syntax-keyword': '#7a2be0',
  '--syntax-built-in': '#b3123a',
  '--syntax-type': '#8a5200',
  '--syntax-string': '#2c6e1d',
  '--syntax-number': '#a8430a',
  '--syntax-literal': '#a8430a',
  '--syntax-comment': '#63667d',
  '--syntax-regexp': '#9d3a86',
  '--syntax-meta': '#0e6a70',
  '--syntax-title': '#1a55cc',
  '--syntax-class': '#8a5200',
  '--syntax-function': '#1a55cc',
  '--syntax-variable': '#4c4f69',
  '--syntax-params': '#a33a46',
  '--syntax-attr': '#8a5200',
  '--syntax-subst': '#4c4f69',
};

/**
 * Named because it is read twice below, for the solid surfaces and for their glass.
 */
const mocha: Surfaces = ['#11111b', '#181825', '#1e1e2e', '#313244', '#27273a', '#3b3c50', '#585b70'];

/**
 * The base of every dark palette. It doesn't pass through withOverrides, so it works out its glass
 * here from the same percentages: '--window-glass' is '#11111b' at 70%, or rgba(17, 17, 27, 0.7).
 * The overlays are thin layers of the text colour, which lighten what they cover, and the other
 * dark palettes inherit them unchanged.
 */
export const catppuccinDark: Palette = {
  ...surfaces(mocha),
  ...Object.fromEntries(glassTokenPairs.map(([, twin, percent], index) => [twin, alpha(mocha[index]!, percent / 100)])),
  '--text': '#cdd6f4',
  '--text-strong': '#eceffb',
  '--muted': '#a6adc8',
  '--muted-strong': '#bac2de',
  '--muted-soft': '#a6adc8',
  '--muted-subtle': '#a8afca',
  '--muted-icon': '#9399b2',
  '--muted-path': '#a8afca',
  '--muted-settings': '#a6adc8',
  '--accent': '#cba6f7',
  '--error': '#f38ba8',
  '--error-ink': '#f7a9bf',
  '--surface-overlay': alpha('#cdd6f4', 0.08),
  '--surface-overlay-hover': alpha('#cdd6f4', 0.13),
  '--surface-overlay-border': alpha('#cdd6f4', 0.16),
  '--surface-overlay-muted': alpha('#cdd6f4', 0.05),
  ...darkAccents('#cba6f7', '#eceffb', '#e3d3fb'),
  ...primaryButton('#cba6f7', '#d8bbfa', '#1e1e2e'),
  '--button-primary-disabled-bg': '#3b3c50',
  '--button-primary-disabled-border': '#3b3c50',
  '--button-primary-disabled-ink': '#9399b2',
  '--syntax-keyword': '#cba6f7',
  '--syntax-built-in': '#f59ab3',
  '--syntax-type': '#f9e2af',
  '--syntax-string': '#a6e3a1',
  '--syntax-number': '#fab387',
  '--syntax-literal': '#fab387',
  '--syntax-comment': '#a9b0cb',
  '--syntax-regexp': '#f5c2e7',
  '--syntax-meta': '#94e2d5',
  '--syntax-title': '#89b4fa',
  '--syntax-class': '#f9e2af',
  '--syntax-function': '#89b4fa',
  '--syntax-variable': '#cdd6f4',
  '--syntax-params': '#eba0ac',
  '--syntax-attr': '#f9e2af',
  '--syntax-subst': '#cdd6f4',
};

/**
 * lightSurfaces already names every glass colour, so withOverrides adds none here. What is left
 * out comes from the base: '--syntax-literal' stays '#a8430a' although '--syntax-number' changes.
 */
export const tokyoLight = withOverrides(catppuccinLight, {
  ...lightSurfaces(['#e2e8f4', '#e9eef8', '#f0f4fb', '#f7faff', '#e6ecf7', '#cfd8ea', '#aebbd4']),
  '--text': '#343b58',
  '--text-strong': '#1f2540',
  '--muted': '#565d7a',
  '--muted-strong': '#454c69',
  '--muted-soft': '#5a617e',
  '--accent': '#34548a',
  ...lightAccents('#34548a', '#f7faff', '#23395e'),
  ...primaryButton('#34548a', '#284371'),
  '--syntax-keyword': '#5a4a78',
  '--syntax-built-in': '#0f4b6e',
  '--syntax-type': '#7a4f10',
  '--syntax-string': '#3b5a26',
  '--syntax-number': '#8a4620',
  '--syntax-comment': '#636a85',
});

/**
 * Only solid surfaces are given, so withOverrides derives the glass: '--window-glass' becomes
 * color-mix(in srgb, #16161e 70%, transparent).
 */
export const tokyoDark = withOverrides(catppuccinDark, {
  ...surfaces(['#16161e', '#1a1b26', '#1c1d2a', '#24283b', '#1f2335', '#2f344d', '#4a5178']),
  '--text': '#c0caf5',
  '--text-strong': '#e4e9fd',
  '--muted': '#a0a9d0',
  '--muted-strong': '#b0b9e0',
  '--muted-soft': '#9da6cc',
  '--muted-subtle': '#99a2c8',
  '--accent': '#7aa2f7',
  ...darkAccents('#7aa2f7', '#e4e9fd', '#c4d5fd'),
  ...primaryButton('#7aa2f7', '#92b3f9', '#16161e'),
  '--syntax-keyword': '#bb9af7',
  '--syntax-built-in': '#7dcfff',
  '--syntax-type': '#e0af68',
  '--syntax-string': '#9ece6a',
  '--syntax-number': '#ff9e64',
  '--syntax-comment': '#8d96bd',
});

/**
 * Names no syntax colours, so code is coloured as in catppuccinLight. The button's ink is the
 * base's white.
 */
export const nordLight = withOverrides(catppuccinLight, {
  ...lightSurfaces(['#dce7f1', '#e5edf5', '#eef3f9', '#f7fbff', '#e3ebf3', '#ccd8e5', '#a9b9cb']),
  '--text': '#3b4252',
  '--text-strong': '#2e3440',
  '--muted': '#55607a',
  '--muted-strong': '#4c566a',
  '--accent': '#5e81ac',
  ...lightAccents('#5e81ac', '#f7fbff', '#2e4566'),
  ...primaryButton('#5e81ac', '#4c6f9a'),
});

/**
 * Code keeps the colours of catppuccinDark. The accent is bright, so the button's ink is the dark
 * window colour.
 */
export const nordDark = withOverrides(catppuccinDark, {
  ...surfaces(['#242933', '#2a303c', '#2e3440', '#3b4252', '#343b49', '#434c5e', '#5d6980']),
  '--text': '#d8dee9',
  '--text-strong': '#eceff4',
  '--muted': '#b4bdcd',
  '--muted-strong': '#c6cedb',
  '--muted-soft': '#b1bacb',
  '--accent': '#88c0d0',
  ...darkAccents('#88c0d0', '#eceff4', '#cfe6ec'),
  ...primaryButton('#88c0d0', '#9ccdda', '#242933'),
});

/**
 * Three syntax colours change; the others, comments among them, are those of the base.
 */
export const draculaLight = withOverrides(catppuccinLight, {
  ...lightSurfaces(['#eee2f4', '#f4e9f8', '#f9f0fc', '#fff8ff', '#f0e5f5', '#e0d0e8', '#c6b0d2']),
  '--text': '#4b3f5f',
  '--text-strong': '#322745',
  '--muted': '#62567a',
  '--muted-strong': '#54486b',
  '--accent': '#bd4bd6',
  ...lightAccents('#bd4bd6', '#fff8ff', '#5f1f6e'),
  ...primaryButton('#bd4bd6', '#a637bf'),
  '--syntax-keyword': '#a81d6a',
  '--syntax-string': '#736000',
  '--syntax-number': '#7140c0',
});

export const draculaDark = withOverrides(catppuccinDark, {
  ...surfaces(['#1e1f29', '#232530', '#282a36', '#343746', '#2e303e', '#44475a', '#62667f']),
  '--text': '#f8f8f2',
  '--text-strong': '#ffffff',
  '--muted': '#b5b8cc',
  '--muted-strong': '#cccede',
  '--muted-soft': '#b2b5ca',
  '--accent': '#bd93f9',
  ...darkAccents('#bd93f9', '#ffffff', '#e2d0fd'),
  ...primaryButton('#bd93f9', '#cbaafb', '#1e1f29'),
  '--syntax-keyword': '#ff79c6',
  '--syntax-string': '#f1fa8c',
  '--syntax-number': '#bd93f9',
  '--syntax-comment': '#9aa6cf',
});

/**
 * '--error' changes on its own here: '--error-ink' keeps the value of the base.
 */
export const gruvboxLight = withOverrides(catppuccinLight, {
  ...lightSurfaces(['#ead9b7', '#f0e1c0', '#f7eacb', '#fff3d6', '#eedfbd', '#d9c69e', '#b8a37d']),
  '--text': '#504945',
  '--text-strong': '#3c3836',
  '--muted': '#5f544c',
  '--muted-strong': '#564d47',
  '--accent': '#458588',
  '--error': '#9d0006',
  ...lightAccents('#458588', '#fff3d6', '#1d4648'),
  ...primaryButton('#458588', '#367073'),
  '--syntax-keyword': '#9d0006',
  '--syntax-string': '#5f5a06',
  '--syntax-number': '#8f3f71',
  '--syntax-comment': '#6e6258',
});

export const gruvboxDark = withOverrides(catppuccinDark, {
  ...surfaces(['#1d2021', '#242525', '#282828', '#3c3836', '#32302f', '#504945', '#736860']),
  '--text': '#ebdbb2',
  '--text-strong': '#fbf1c7',
  '--muted': '#c4b598',
  '--muted-strong': '#d5c4a1',
  '--muted-soft': '#c0b194',
  '--accent': '#83a598',
  '--error': '#fb4934',
  ...darkAccents('#83a598', '#fbf1c7', '#d3e2da'),
  ...primaryButton('#83a598', '#98b6aa', '#1d2021'),
  '--syntax-keyword': '#fc7b6b',
  '--syntax-string': '#b8bb26',
  '--syntax-number': '#d3869b',
  '--syntax-comment': '#b0a08c',
});

/**
 * The button has a green of its own, while selection, controls and focus ring follow the blue
 * accent. vscodeLight is built on this palette, so changes made here can show there too.
 */
export const githubLight = withOverrides(catppuccinLight, {
  ...lightSurfaces(['#e7edf3', '#f0f3f7', '#f6f8fa', '#ffffff', '#eef1f5', '#d0d7de', '#afb8c1']),
  '--text': '#57606a',
  '--text-strong': '#24292f',
  '--muted': '#57606a',
  '--muted-strong': '#424a53',
  '--accent': '#0969da',
  ...lightAccents('#0969da', '#ffffff', '#0a3069'),
  ...primaryButton('#1f883d', '#1a7f37'),
});

/**
 * The white ink must be given, since the base's is the dark '#1e1e2e'. vscodeDark relies on
 * inheriting it.
 */
export const githubDark = withOverrides(catppuccinDark, {
  ...surfaces(['#010409', '#0a0d13', '#0d1117', '#161b22', '#12171e', '#30363d', '#484f58']),
  '--text': '#c9d1d9',
  '--text-strong': '#f0f6fc',
  '--muted': '#9aa4af',
  '--muted-strong': '#b1bac4',
  '--accent': '#58a6ff',
  ...darkAccents('#58a6ff', '#f0f6fc', '#c3dcfb'),
  ...primaryButton('#238636', '#1e7430', '#ffffff'),
});

/**
 * The muted greys come from githubLight and the syntax colours, through it, from catppuccinLight.
 * The button has to be set again, or it would stay green.
 */
export const vscodeLight = withOverrides(githubLight, {
  ...lightSurfaces(['#e2e2e2', '#f0f0f0', '#f8f8f8', '#ffffff', '#ececec', '#d4d4d4', '#b0b0b0']),
  '--text': '#3b3b3b',
  '--text-strong': '#1f1f1f',
  '--accent': '#007acc',
  ...lightAccents('#007acc', '#ffffff', '#00395f'),
  ...primaryButton('#007acc', '#0068ad'),
});

/**
 * All seven surfaces are replaced, so every glass colour inherited from githubDark is derived
 * anew. The button's white ink is inherited.
 */
export const vscodeDark = withOverrides(githubDark, {
  ...surfaces(['#1e1e1e', '#232324', '#1f1f1f', '#2d2d30', '#28282a', '#3c3c3c', '#5a5a5a']),
  '--text': '#cccccc',
  '--text-strong': '#f0f0f0',
  '--muted': '#a9a9a9',
  '--muted-strong': '#bdbdbd',
  '--accent': '#3794ff',
  ...darkAccents('#3794ff', '#f0f0f0', '#bcdcff'),
  ...primaryButton('#0e639c', '#1177bb'),
});

/**
 * Expects exactly '#rrggbb'. A short '#fff' would be read as 0, 15, 255, and a colour name would
 * end up as black, both without an error.
 */
function channels(hex: string): [number, number, number] {
  const value = Number.parseInt(hex.slice(1), 16);
  // The first shift needs no mask, because six digits leave no more than eight bits above the
  // lower sixteen.
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/**
 * A function declaration, like its neighbours, so that the constants above can call it while the
 * module loads. Its result is no hex colour and can't be passed back to alpha or mix.
 */
function alpha(hex: string, opacity: number): string {
  return `rgba(${channels(hex).join(', ')}, ${opacity})`;
}

/**
 * A share of 0 gives the ground and 1 the colour; it has to stay between them for each channel to
 * fit two digits.
 */
function mix(colour: string, ground: string, share: number): string {
  const below = channels(ground);
  const mixed = channels(colour).map((value, index) => Math.round(value * share + below[index]! * (1 - share)));
  // Padding keeps a channel below 16 at two digits: 10 becomes '0a', where a bare 'a' would leave
  // a colour of five digits.
  return `#${mixed.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}

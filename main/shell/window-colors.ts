import type { ResolvedTheme } from '../../common/state.ts';
import type { ShellWindow } from '@corvelane/desktop-shell';

/** What a window shows before its page is drawn: the page's own background in the default colours. */
const WINDOW_BACKGROUND_COLORS: Readonly<Record<ResolvedTheme, string>> = { light: '#eceef3', dark: '#1a1b1e' };

export const windowBackgroundColor = (theme: ResolvedTheme) => WINDOW_BACKGROUND_COLORS[theme];

const shownColors = new WeakMap<ShellWindow, string>();

/** Runs for every published state, so a window is only told when its colour changes. */
export function applyWindowBackgroundColors(windows: Iterable<ShellWindow>, theme: ResolvedTheme): void {
  const color = windowBackgroundColor(theme);
  for (const window of windows) {
    if (window.isDestroyed() || shownColors.get(window) === color) continue;
    shownColors.set(window, color);
    window.setBackgroundColor(color);
  }
}

/*
 * Holds the chosen mode and resolves it to light or dark, asking the system only while the mode is
 * 'system'. A change of mode and a change of the system's theme both end in the same broadcast,
 * which works out the theme once and hands it to the callback and then to the tracked windows.
 */
import type { ResolvedTheme, ThemeMode } from '../../common/state.ts';
import type { Shell, ShellWindow } from '@corvelane/desktop-shell';

type SystemTheme = Pick<Shell, 'prefersDarkColors' | 'onSystemThemeChanged' | 'setColorScheme'>;

/** Decides between light and dark for the whole application, and tells every window when it may have changed. */
export class ThemeManager {
  private readonly system: SystemTheme;
  private readonly tellPage: (window: ShellWindow, theme: ResolvedTheme) => void;
  private readonly onResolvedThemeChanged: ((theme: ResolvedTheme) => void) | undefined;
  private readonly windows = new Set<ShellWindow>();
  private mode: ThemeMode = 'system';

  constructor(
    system: SystemTheme,
    tellPage: (window: ShellWindow, theme: ResolvedTheme) => void,
    onResolvedThemeChanged?: (theme: ResolvedTheme) => void,
  ) {
    this.system = system;
    this.tellPage = tellPage;
    this.onResolvedThemeChanged = onResolvedThemeChanged;
    system.onSystemThemeChanged(() => this.broadcast());
  }

  trackWindow(window: ShellWindow): void {
    // A window tracked twice would otherwise get a second 'closed' listener.
    if (window.isDestroyed() || this.windows.has(window)) return;
    this.windows.add(window);
    window.on('closed', () => this.windows.delete(window));
  }

  getMode(): ThemeMode {
    return this.mode;
  }

  getResolvedTheme(): ResolvedTheme {
    if (this.mode !== 'system') return this.mode;
    return this.system.prefersDarkColors() ? 'dark' : 'light';
  }

  /** Runs for every published state, so it must cost next to nothing when the mode stays. */
  setMode(mode: ThemeMode): void {
    if (mode !== this.mode) this.system.setColorScheme(mode);
    // Must be set before the broadcast, which resolves the theme from it.
    this.mode = mode;
    this.broadcast();
  }

  broadcast(): void {
    const theme = this.getResolvedTheme();
    this.onResolvedThemeChanged?.(theme);
    for (const window of this.windows) {
      // The page is checked as well as its window, since either may already be destroyed.
      if (!window.isDestroyed() && !window.page.isDestroyed()) this.tellPage(window, theme);
    }
  }
}

import { useEffect, useLayoutEffect, useState } from 'react';
import type { AppLanguage, DesktopAppState, ResolvedTheme } from '../../common/state.ts';
import { markLanguages } from '../ui/mark-languages.ts';
import { applyThemePresetToRoot } from '../ui/themes.ts';

/** Gives the whole document its language and colours. */
export function useDocumentSettings(snapshot: DesktopAppState | undefined, language: AppLanguage): void {
  const [answeredTheme, setTheme] = useState<ResolvedTheme>();
  // A window is given the chosen colours before its page begins, so the first picture is right without an answer.
  const theme = answeredTheme ?? (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light');
  const presetId = snapshot?.themePresetId ?? 'default';
  const transparent = snapshot?.enableTransparency ?? false;
  const root = document.documentElement;

  useEffect(() => {
    const api = window.corvelaneApp;
    if (!api) return;
    let isCurrent = true;
    const take = (resolved: ResolvedTheme) => isCurrent && setTheme(resolved);
    const stop = api.onThemeChanged(take);
    api.getResolvedTheme().then(take, (error: unknown) => {
      console.error('corvelane: the theme could not be asked for', error);
      setTheme((known) => known ?? 'light');
    });
    return () => {
      isCurrent = false;
      stop();
    };
  }, []);

  useLayoutEffect(() => {
    root.lang = language;
    return markLanguages(document.body);
  }, [root, language]);

  // Until there is a state the window's own background shows, which its own colours would replace.
  const isStarting = !snapshot;
  useLayoutEffect(() => {
    root.classList.toggle('is-starting', isStarting);
    root.classList.toggle('dark', theme === 'dark' && !isStarting);
    applyThemePresetToRoot(root, presetId, theme);
  }, [root, theme, presetId, isStarting]);

  useLayoutEffect(() => {
    root.classList.toggle('enable-transparency', transparent);
  }, [root, transparent]);
}

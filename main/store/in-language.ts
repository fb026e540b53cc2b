import type { DesktopAppStore } from './store.ts';

/** For dialogs of the system, which no page translates. */
export function inLanguage({ state }: Pick<DesktopAppStore, 'state'>, chinese: string, english: string): string {
  return state.language === 'zh-CN' ? chinese : english;
}

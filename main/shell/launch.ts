import { existsSync, readFileSync } from 'node:fs';
import { type StartedShell, startShell } from '@corvelane/desktop-shell';
import { type AppLanguage, isAppLanguage } from '../../common/preferences.ts';
import { resolveAppLanguage } from '../../common/state.ts';
import { built, resource } from '../../base/built.ts';
import { isManagedMode } from '../store/managed-mode.ts';
import { augmentPosixPath } from './search-path.ts';
import { readSavedPlace, usualSize } from './saved-place.ts';
import { hidesAutomatedWindows } from './test-mode.ts';
import { userDataDir } from '../store/user-data-dir.mjs';

export interface Launch {
  /** Everything the application remembers lies here. */
  userDataDir: string;
  /** Until a configuration names another. */
  defaultLanguage: AppLanguage;
  /** The language of the shell layer's own dialogs. */
  language: () => AppLanguage;
  shell: Promise<StartedShell>;
  /** Another one for each build. */
  build: string;
}

/**
 * Settles where the application lives and starts the shell layer, with as little code as possible: its browser starts
 * while the rest of the program is being loaded.
 */
export function launchShell(): Launch {
  const searchPath = augmentPosixPath();
  if (searchPath.changed) process.env['PATH'] = searchPath.path;
  const dataDir = userDataDir();
  const locale = systemLocale();
  const defaultLanguage = resolveAppLanguage(locale);
  const build = existsSync(built('.built')) ? readFileSync(built('.built'), 'utf8') : '';
  const settled = { userDataDir: dataDir, defaultLanguage, build, language: () => defaultLanguage };
  const script = (name: string) => readFileSync(built(`${name}.js`), 'utf8');
  const shell = startShell({
    applicationName: 'Corvelane',
    userDataDir: dataDir,
    build,
    pageFolder: built('renderer'),
    windowScript: script('shell-window'),
    dialogScript: script('shell-dialog'),
    bridgeScript: script('bridge'),
    ...(existsSync(resource('icon.png')) ? { iconPath: resource('icon.png') } : {}),
    language: () => settled.language(),
    locale,
    firstWindow: readSavedPlace(dataDir) ?? usualSize,
    headless: hidesAutomatedWindows(),
    automation: Boolean(process.env['CORVELANE_TEST_MODE']),
    development: process.env['CORVELANE_DEV'] === '1',
    pageConstants: {
      // Read when a window opens: by then it is settled.
      get managedModels() {
        return isManagedMode();
      },
      platform: process.platform,
      versions: { ...process.versions },
      reloadMarkers: process.env['CORVELANE_DEV_RELOAD_MARKERS'] === '1',
    },
  });
  shell.catch((error: unknown) => {
    const { message, path } = error as NodeJS.ErrnoException;
    // Of a disk that is only read, Node says "no such file or directory".
    const reason = path?.startsWith(dataDir)
      ? `nothing can be written to ${dataDir}. CORVELANE_USER_DATA_DIR names another folder.\n${message}`
      : message;
    console.error('corvelane: the application could not start:', reason);
    process.exit(1);
  });
  return Object.assign(settled, { shell });
}

/** The system's language and country, "en-GB", by which the browser writes dates. */
function systemLocale(): string {
  const { CORVELANE_LANGUAGE: wanted, LC_MESSAGES, LANG } = process.env;
  if (isAppLanguage(wanted)) return wanted;
  // The browser waits for this, and every other way to the system's language takes ten times as long.
  const { locale } = new Intl.PluralRules().resolvedOptions();
  // An empty LC_ALL, which says nothing, hides the others from Node.
  const named = locale === 'und' ? (LC_MESSAGES || LANG || '').replace('_', '-') : locale;
  const [, language = 'en', country] = /^([a-z]{2,3})(?:-[A-Z][a-z]{3})?(?:-([A-Z]{2}))?\b/.exec(named) ?? [];
  return country ? `${language}-${country}` : language;
}

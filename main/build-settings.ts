import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

export interface BuildSettings {
  version: string;
  /** True in what is handed to users; false in a working copy. */
  packaged: boolean;
  /** The managed service that a packaged build uses when nobody names another. */
  serviceUrl: string;
  /** Where releases are published, by https; tried in their order. */
  updateOrigins: readonly string[];
  /** A page that explains how a system's notifications are switched on. */
  notificationHelpUrl: string;
  /** Words by which Windows shortcuts of earlier releases are known. */
  oldShortcutPhrases: readonly string[];
  /** How the git branches of earlier releases begin, for example `old-name/`. */
  oldBranchPrefixes: readonly string[];
}

/** What whoever makes a build decides: the version and the `corvelane` section of package.json. */
export function readBuildSettings(): BuildSettings {
  const path = fileURLToPath(new URL('../package.json', import.meta.url));
  const { version, corvelane } = JSON.parse(readFileSync(path, 'utf8')) as {
    version: string;
    corvelane?: Partial<Omit<BuildSettings, 'version'>>;
  };
  const defaults = {
    packaged: false,
    serviceUrl: '',
    updateOrigins: [],
    notificationHelpUrl: '',
    oldShortcutPhrases: ['conversation-first agent workspace'],
    oldBranchPrefixes: [],
  };
  return { ...defaults, ...corvelane, version };
}

import { accessSync, constants, realpathSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const names =
  process.platform === 'win32'
    ? ['chrome.exe', 'msedge.exe', 'chromium.exe']
    : [
        'chromium',
        'chromium-browser',
        'google-chrome-stable',
        'google-chrome',
        'chrome',
        'microsoft-edge-stable',
        'microsoft-edge',
      ];

function usualPlaces() {
  if (process.platform === 'darwin') {
    const home = process.env['HOME'] ?? '';
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) => [
      `/Applications/${name}.app/Contents/MacOS/${name}`,
      `${home}/Applications/${name}.app/Contents/MacOS/${name}`,
    ]);
  }
  if (process.platform === 'win32') {
    const roots = ['PROGRAMFILES', 'PROGRAMFILES(X86)', 'LOCALAPPDATA'].flatMap((name) => process.env[name] ?? []);
    return roots.flatMap((root) => [
      join(root, 'Google\\Chrome\\Application\\chrome.exe'),
      join(root, 'Microsoft\\Edge\\Application\\msedge.exe'),
      join(root, 'Chromium\\Application\\chrome.exe'),
    ]);
  }
  return ['/opt/google/chrome/chrome', '/snap/bin/chromium', '/usr/lib/chromium/chromium'];
}

function isProgram(/** @type {string} */ path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** The installed Chromium, Chrome or Edge. */
export const findBrowser = () => findBrowsers()[0];

/** All of them, the best first: only the setting, else those on the search path, then those in the usual places. */
export function findBrowsers() {
  const setting = process.env['CORVELANE_BROWSER']?.trim();
  if (setting) return [setting].filter(isProgram);
  const onPath = (process.env['PATH'] ?? '')
    .split(delimiter)
    .flatMap((folder) => (folder ? names.map((name) => join(folder, name)) : []));
  const found = [...onPath, ...usualPlaces()].filter(isProgram);
  const programs = found.map((path) => realpathSync(path));
  const different = found.filter((_, index) => programs.indexOf(programs[index] ?? '') === index);
  // A snap package sees neither hidden folders nor the system's temporary ones, where the program keeps its profile.
  const isSnap = (/** @type {string} */ path) => path.startsWith('/snap/');
  return different.toSorted((one, other) => Number(isSnap(one)) - Number(isSnap(other)));
}

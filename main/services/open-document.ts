import { realpath, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { Shell } from '@corvelane/desktop-shell';
import { readStart, withRegularFile } from '../../base/read-regular-file.ts';
import { openPath } from './open-path.ts';

const endings = (names: string) => new Set(names.split(' ').map((name) => `.${name}`));

/** What the system would run instead of showing it, on one platform or another. */
const PROGRAMS = endings(
  'appimage applescript bash command csh deb desktop fish flatpakref jar jnlp ksh pkg pl py pyc pyw pyz rb rpm run ' +
    'scpt scptd sh snap terminal tool zsh appref-ms application appx appxbundle bat chm cmd com cpl diagcab exe ' +
    'gadget hta inf isp js jse lnk msc msh msi msix msixbundle msp mst pif ps1 psc1 reg scf scr sct settingcontent-ms ' +
    'shb theme url vb vbe vbs wsc wsf wsh xbap xll',
);
/** Folders that macOS starts. */
const PROGRAM_FOLDERS = endings('action app bundle osax prefpane qlgenerator saver scptd service workflow');

/**
 * Opens a file of a case with the program that the system has for it. The folder may come from the other side, and one
 * click on a link must not run what lies there: a program is shown in its folder instead.
 */
export async function openDocument(shell: Shell, path: string): Promise<void> {
  if (await isProgram(path)) await shell.revealInFolder(path);
  else await openPath(shell, path);
}

async function isProgram(path: string): Promise<boolean> {
  // A link may be called "letter.pdf"; Windows passes over dots and blanks at the end.
  const target = await realpath(path);
  const found = [path, target].map((name) => extname(name.replace(/[. ]+$/, '')).toLowerCase());
  const isFolder = (await stat(target)).isDirectory();
  if (found.some((ending) => (isFolder ? PROGRAM_FOLDERS : PROGRAMS).has(ending))) return true;
  return !isFolder && found.includes('') && (await startsLikeProgram(target));
}

/** Without an ending the system goes by the first bytes: of scripts, starters and compiled programs. */
async function startsLikeProgram(path: string): Promise<boolean> {
  const start = (await withRegularFile(path, (file) => readStart(file, 16))).toString('latin1');
  return ['#!', '[Desktop Entry]', '\x7fELF', '\xcf\xfa\xed\xfe', '\xca\xfe\xba\xbe'].some((signature) =>
    start.startsWith(signature),
  );
}

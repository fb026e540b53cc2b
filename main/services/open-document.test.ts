/*
 * Checks which things of a folder are opened and which are only revealed. The first test sends
 * real files through openDocument with a fake shell and compares the paths it recorded; the second
 * asks runsNothing directly, so that the rules for macOS are tested on any system.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { createFakeShell } from '@corvelane/desktop-shell';
import { expect, onTestFinished, test } from 'vitest';
import { runsNothing, openDocument } from './open-document.ts';

async function folderWith(files: readonly string[], folders: readonly string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-open-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  // All files have the same script as their content, so only their names can make a difference.
  for (const name of files) await writeFile(join(folder, name), '#!/bin/sh');
  for (const name of folders) await mkdir(join(folder, name));
  return folder;
}

test('papers are opened, and all else of a case folder is only shown where it lies', async () => {
  const papers = [
    '合同.docx',
    'v. Li.com.PDF',
    'Statement.xlsx',
    'FW offer.msg',
    'Photo.heic',
    'Call.m4a',
    'bundle.zip',
  ];
  // Among them are names without an ending, with a second ending behind ".pdf" and with a dot at
  // the end.
  const others = [
    'run',
    'Offer.2024',
    'a.sh',
    'Rechnung.PDF.exe',
    'letter.pdf.',
    'Server.rdp',
    'x.inetloc',
    'x.search-ms',
  ];
  const folder = await folderWith([...papers, ...others], ['2024.com']);
  // The link has the name of a paper but leads to a script. As the target's name is judged too, it
  // must be revealed.
  await symlink(join(folder, 'a.sh'), join(folder, 'letter.pdf'));

  const shell = createFakeShell();
  for (const name of [...papers, '2024.com', ...others, 'letter.pdf']) await openDocument(shell, join(folder, name));
  // The order counts as well: the paths must come in the order in which the loop handed them over.
  expect(shell.openedPaths.map((path) => basename(path))).toEqual([...papers, '2024.com']);
  expect(shell.revealedPaths.map((path) => basename(path))).toEqual([...others, 'letter.pdf']);
});

test('a Mac starts folders by their names, and keeps some papers as folders', async () => {
  // "Jones v. Smith" has a dot without being a program, and "Draft.pages" is a folder that counts
  // as a paper.
  const folder = await folderWith([], ['Viewer.app', 'x.workflow', 'Jones v. Smith', 'Lease', 'Draft.pages']);
  const judged = async (name: string) => runsNothing(join(folder, name), 'darwin');
  expect(await Promise.all(['Viewer.app', 'x.workflow'].map(judged))).toEqual([false, false]);
  expect(await Promise.all(['Jones v. Smith', 'Lease', 'Draft.pages'].map(judged))).toEqual([true, true, true]);
});

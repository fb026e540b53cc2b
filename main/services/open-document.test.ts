import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { createFakeShell } from '@corvelane/desktop-shell';
import { expect, onTestFinished, test } from 'vitest';
import { openDocument } from './open-document.ts';

test('documents are opened, programs of a case folder are only shown where they lie', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'corvelane-open-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const files = {
    '合同.docx': 'PK',
    'v. Li.com.pdf': '#!',
    notes: 'MZ 2024',
    'a.sh': '',
    'Rechnung.PDF.exe': 'MZ',
    run: '#!/bin/sh',
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  await symlink(join(folder, 'a.sh'), join(folder, 'letter.pdf'));
  for (const name of ['2024.com', 'Viewer.app']) await mkdir(join(folder, name));

  const shell = createFakeShell();
  const names = [...Object.keys(files), 'letter.pdf', '2024.com', 'Viewer.app'];
  for (const name of names) await openDocument(shell, join(folder, name));
  expect(shell.openedPaths.map((path) => basename(path))).toEqual(['合同.docx', 'v. Li.com.pdf', 'notes', '2024.com']);
  expect(shell.revealedPaths).toHaveLength(names.length - 4);
});

import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ComposerAttachment } from '../../common/composer.ts';
import { temporaryFolder } from '../store/testing/start-store.ts';
import { readComposerAttachment, validateComposerAttachmentPayload } from './composer-attachments.ts';

test('a picture is read, any other file is named by its path', async () => {
  const folder = await temporaryFolder();
  const [picture, contract] = [join(folder, 'scan.JPG'), join(folder, '合同.pdf')];
  await writeFile(picture, 'bytes');
  await writeFile(contract, 'four');
  expect(await readComposerAttachment(picture)).toMatchObject({
    kind: 'image',
    mimeType: 'image/jpeg',
    data: 'Ynl0ZXM=',
  });
  expect(await readComposerAttachment(contract)).toMatchObject({
    kind: 'file',
    name: '合同.pdf',
    fsPath: contract,
    sizeBytes: 4,
  });
  await expect(readComposerAttachment(join(folder, 'gone.pdf'))).rejects.toThrow('ENOENT');
});

const file = { id: '1', kind: 'file', name: ' ', mimeType: 'application/pdf', fsPath: ' /case/a.pdf ' };
const image = { id: '2', kind: 'image', name: 'x', mimeType: 'image/png', data: 'AAAA' };
test.each([
  ['a file without a name gets that of its path', file, [{ ...file, fsPath: '/case/a.pdf', name: 'a.pdf' }]],
  ['a file without a path', { ...file, fsPath: '  ' }, []],
  ['a file whose path is no text', { ...file, fsPath: { toString: '/etc' } }, []],
  ['a picture', image, [image]],
  ['a picture of another type', { ...image, mimeType: 'image/svg+xml' }, []],
  ['something else', { kind: 'folder' }, []],
])('from a page: %s', (_, payload, kept) => {
  expect(validateComposerAttachmentPayload(payload as ComposerAttachment)).toEqual(kept);
});

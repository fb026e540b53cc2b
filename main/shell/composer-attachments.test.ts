/*
 * Runs the check of attachments over a table of payloads, each with the list that should be kept:
 * one attachment or none.
 */
import { expect, test } from 'vitest';
import type { ComposerAttachment } from '../../common/composer.ts';
import { validateComposerAttachmentPayload } from './composer-attachments.ts';

/**
 * The blanks are deliberate: the path is trimmed to "/case/a.pdf", and the name, empty once
 * trimmed, falls back to "a.pdf".
 */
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

/*
 * Checks which files a paste yields, what counts as an image, how a name is cut from a path, and
 * what the user is told of files left out.
 */
import { expect, test } from 'vitest';
import { describeLeftOut, extractFilesFromDataTransfer, fileNameFromPath, inferImageMimeType } from './attachments.ts';

test('a pasted screenshot is one image, though the browser names it twice with two times', () => {
  // Two times make two signatures, so removing duplicates would keep both files. One remains only
  // because the list is ignored once the items have given a file.
  const image = (lastModified: number) => new File(['x'], 'image.png', { type: 'image/png', lastModified });
  const clipboard = (...items: object[]) => ({ items, files: [image(2)] }) as unknown as DataTransfer;
  const item = { kind: 'file', getAsFile: () => image(1) };
  expect(extractFilesFromDataTransfer(clipboard(item, { kind: 'string' }))).toHaveLength(1);
  expect(extractFilesFromDataTransfer(clipboard())).toHaveLength(1);
});

// A supported type decides before the name does. A name without a dot is taken whole as its
// extension, hence "webp" is an image.
test.each([
  ['notes', 'image/png', 'image/png'],
  ['scan.JPG', '', 'image/jpeg'],
  ['webp', '', 'image/webp'],
  ['photo.heic', 'image/heic', undefined],
  ['', '', undefined],
])('a file "%s" of the type "%s" is an image of the type %s', (name, type, found) => {
  expect(inferImageMimeType({ name, type })).toBe(found);
});

test('a path of either kind ends in the name', () => {
  expect(['C:\\Cases\\Lease.pdf', '/cases/Lease.pdf'].map(fileNameFromPath)).toEqual(['Lease.pdf', 'Lease.pdf']);
});

test('no file is left out without a word', () => {
  const t = (text: string, values: object = {}) => `${text} ${Object.values(values).join()}`;
  // The picture is far below the size limit, so it must be reported as damaged, and ahead of the
  // mail, though it was given second.
  const leftOut = [new File(['x'], 'Notice.msg'), new File(['x'], 'scan.png')];
  expect(describeLeftOut(leftOut, t)).toMatch(/damaged.* scan\.png\n.*not saved on this computer.* Notice\.msg$/);
  expect(describeLeftOut([], t)).toBeUndefined();
});

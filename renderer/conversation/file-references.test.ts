/*
 * Pins which references count as paths of local files and what is cut from them, then which files
 * are found in a nested tool output.
 */
import { expect, test } from 'vitest';
import { localFilePathFromReference } from '../../common/file-references.ts';
import { outputFiles } from './output-files.ts';

// A line number after a colon goes only if a file name stands before it, unlike the port of
// localhost. An ending may have 16 characters, not 17. A broken percent escape gives undefined,
// not an exception.
test.each([
  [' docs/brief.md:12 ', 'docs/brief.md'],
  ['docs/brief.md:12:3', 'docs/brief.md'],
  ['/a/b.ts#L10C2', '/a/b.ts'],
  ['brief.md:12', 'brief.md'],
  ['localhost:8080', undefined],
  ['brief.md', 'brief.md'],
  ['1.2', '1.2'],
  ['"docs/a b.md"', 'docs/a b.md'],
  ['C:\\Cases\\a.docx', 'C:\\Cases\\a.docx'],
  ['file:///home/ann/%E5%90%88%E5%90%8C.docx', '/home/ann/合同.docx'],
  ['file:///C:/a.docx', 'C:/a.docx'],
  [`a.${'x'.repeat(16)}`, `a.${'x'.repeat(16)}`],
  [`a.${'x'.repeat(17)}`, undefined],
  ['file:///%E5%9', undefined],
  ['https://example.org/a.md', undefined],
  ['mailto:ann@example.org', undefined],
  ['../secret.md', undefined],
  ['..\\secret.md', undefined],
  ['..', undefined],
  ['word', undefined],
  ['a/b\nc', undefined],
  ['', undefined],
])('%j names the file %j', (reference, path) => {
  expect(localFilePathFromReference(reference)).toBe(path);
});

test('a tool output names its case files in order', () => {
  // This same address stands in five places below, only the first of them with a name.
  const url = 'corvelane-file:a-1:b-2';
  const output = {
    outputs: [{ url, name: 'One.docx', outputs: [{ url }] }],
    content: [
      { type: 'text', text: JSON.stringify({ url }) },
      { type: 'text', text: `see ${url}` },
    ],
    text: [{ url: `${url} and more` }],
  };
  // Two files are expected from the five places. The second name occurs nowhere in the output, so
  // it is a default.
  expect(outputFiles(output).map(({ name }) => name)).toEqual(['One.docx', 'Updated document.docx']);
});

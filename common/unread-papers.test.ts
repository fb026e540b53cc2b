/*
 * Checks which odd file names unreadPapers reports, after isLeftBeside has dropped what programs
 * leave beside documents.
 */
import { expect, test } from 'vitest';
import { isLeftBeside, unreadPapers } from './unread-papers.ts';

test('What people send under unusual names is told as unread, and what programs put there is not', () => {
  const papers = [
    'Lease signed',
    'lease.pdf.',
    '合同',
    'in/lease.pdf (1)',
    'photo.jfif',
    'Rechnung.xml',
    'SPA.pdf.p7m',
  ];
  const others = [
    'LICENSE',
    'my firm/Makefile',
    'package.json',
    '.gitignore',
    '.DS_Store',
    'v1.2',
    '~$lease.docx',
    'in/Icon\r',
  ];
  // Only the lock file and the Mac's Icon go here; unreadPapers itself must leave out lease.pdf
  // and the rest.
  const listed = [...papers, ...others, 'lease.pdf'].filter((path) => !isLeftBeside(path));
  expect(unreadPapers(listed, {})).toEqual(papers);
});

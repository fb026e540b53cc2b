/*
 * Checks `recognisePapers` against a table of small folders. Each row gives the papers of the
 * record, the files that lie there now, the expected answer for each file and, where papers are
 * gone, the copies that remain of them. `paperAt` and `fileAt` turn the short signs of a row into
 * the real types, and the body asks twice, with the files in both orders.
 */
import { expect, test } from 'vitest';
import type { CaseFile } from '../../../common/case.ts';
import { recognisePapers } from './recognise-papers.ts';

/**
 * Describes either side of a row. `fileAt` takes no notice of `isOwn` and `isGone`, since only a
 * paper of the record has a role or can be missing.
 */
interface Signs {
  /**
   * Serves as its own hash, so equal texts are equal papers. An empty one makes a file that nobody
   * has read, without a hash.
   */
  text: string;
  /** When it was last written. */
  at?: number;
  /** On disk. */
  identity?: string;
  /** Of a Word document that this program began. */
  begun?: string;
  /**
   * Gives the role of a document; `begun` does so too, even without this.
   */
  isOwn?: boolean;
  /** It wasn't there any more at the last look either. */
  isGone?: boolean;
  /** Of files that nobody has read. */
  size?: number;
}

/**
 * By path, which `paperAt` also uses as the id, so the expected answers can name a paper by its
 * old place.
 */
type Files = Readonly<Record<string, Signs>>;

/**
 * Time and size are the same on both sides unless a row sets them, so by default equal texts also
 * agree in the sign made of time and text. An identity is left out if not given, as a missing one
 * is no sign.
 */
function paperAt(path: string, { text, at = 0, identity, begun, isOwn, isGone, size = 1 }: Signs) {
  const file: CaseFile = {
    id: path,
    name: path,
    relativePath: path,
    role: isOwn || begun ? 'document' : 'material',
    currentVersionId: '1',
    versions: [{ id: '1', documentId: '1', hash: text, createdAt: '', origin: 'received' }],
    observed: { size, mtimeMs: at, ctimeMs: 0, ...(identity && { identity }) },
    ...(isGone && { missing: true }),
  };
  return { file, texts: new Set([text]), beginning: begun };
}

/**
 * The ctime differs from that in `paperAt`, so an answer that relied on it would show up here.
 */
const fileAt = (path: string, { text, at = 0, identity, begun, size = 1 }: Signs) => ({
  path,
  hash: text || undefined,
  beginning: begun,
  observed: { size, mtimeMs: at, ctimeMs: 1, ...(identity && { identity }) },
});

// In the renamed folder with equal papers, `old/a/x` and `new/a/x` share the ending `a/x`, which
// is tried before `x` alone. Beside a later copy, `c/y` wins over `b/x` because its time of 1 fits
// too, and that sign is asked before the text alone. In the last column, `undefined` stands for a
// paper without a remaining copy.
test.each<[string, Files, Files, Record<string, string>, Record<string, string | undefined>?]>([
  [
    'a paper whose old text was kept under another name',
    { x: { text: 'old', identity: '1' } },
    { x: { text: 'new', identity: '2' }, 'x old': { text: 'old', identity: '1' } },
    { x: 'x, changed', 'x old': 'new' },
  ],
  [
    'equal papers in folders of a folder that was renamed',
    { 'old/a/x': { text: 'one' }, 'old/b/x': { text: 'one' } },
    { 'new/b/x': { text: 'one' }, 'new/a/x': { text: 'one' } },
    { 'new/b/x': 'old/b/x', 'new/a/x': 'old/a/x' },
  ],
  [
    'a paper that was moved, beside a later copy of it',
    { 'a/x': { text: 'one', at: 1 } },
    { 'b/x': { text: 'one', at: 2 }, 'c/y': { text: 'one', at: 1 } },
    { 'b/x': 'copy', 'c/y': 'a/x' },
  ],
  [
    'a paper that was moved and changed, beside its copy',
    { 'a/x': { text: 'one', identity: '1' } },
    { 'b/x': { text: 'one', identity: '2' }, 'c/y': { text: 'two', identity: '1' } },
    { 'b/x': 'copy', 'c/y': 'a/x, changed' },
  ],
  [
    'two equal papers that were both renamed',
    { a: { text: 'one' }, b: { text: 'one' } },
    { c: { text: 'one' }, d: { text: 'one' } },
    { c: 'a', d: 'b' },
  ],
  [
    'a changed paper in a folder that was renamed',
    { 'old/x': { text: 'one' }, 'old/a/y': { text: 'two' } },
    { 'new/x': { text: 'one' }, 'new/a/y': { text: 'three' } },
    { 'new/x': 'old/x', 'new/a/y': 'old/a/y, changed' },
  ],
  [
    'a paper beside one that was moved out of a folder which is still there',
    { 'old/x': { text: 'one' }, 'old/y': { text: 'two' }, 'old/z': { text: 'three' } },
    { 'old/z': { text: 'three' }, 'new/x': { text: 'one' }, 'new/y': { text: 'four' } },
    { 'old/z': 'old/z', 'new/x': 'old/x', 'new/y': 'new' },
    { 'old/y': undefined },
  ],
  [
    'our draft after it was corrected and renamed in an office program',
    { 'x.docx': { text: 'one', begun: 'A' } },
    { 'x final.docx': { text: 'two', begun: 'A' } },
    { 'x final.docx': 'x.docx, changed' },
  ],
  [
    'a text that may be either of two drafts',
    { 'x.docx': { text: 'one', begun: 'A' }, 'y.docx': { text: 'two', begun: 'A' } },
    { 'z.docx': { text: 'three', begun: 'A' } },
    { 'z.docx': 'new' },
    { 'x.docx': undefined, 'y.docx': undefined },
  ],
  [
    'our draft and its copy, both corrected in another folder',
    { 'old/x.docx': { text: 'one', begun: 'A' }, 'old/x (1).docx': { text: 'one', begun: 'A' } },
    { 'new/x (1).docx': { text: 'two', begun: 'A' }, 'new/x.docx': { text: 'three', begun: 'A' } },
    { 'new/x (1).docx': 'old/x (1).docx, changed', 'new/x.docx': 'old/x.docx, changed' },
  ],
  [
    'our paper, changed in a folder that was renamed',
    { 'old/x': { text: 'one', isOwn: true } },
    { 'new/x': { text: 'two' } },
    { 'new/x': 'old/x, changed' },
  ],
  [
    'a paper of the other side that has the name of a draft which was deleted long ago',
    { 'old/x': { text: 'one', isOwn: true, begun: 'A', isGone: true } },
    { 'new/x': { text: 'two', begun: 'A' } },
    { 'new/x': 'new' },
    { 'old/x': undefined },
  ],
  [
    'a paper that comes back elsewhere',
    { 'old/x': { text: 'one', isGone: true } },
    { 'new/y': { text: 'one' } },
    { 'new/y': 'old/x' },
  ],
  [
    'a paper whose copy was deleted earlier',
    { 'old/x': { text: 'one', isGone: true }, y: { text: 'one' } },
    { z: { text: 'one' } },
    { z: 'y' },
    { 'old/x': 'y' },
  ],
  [
    'the copy in a new folder, once the old one is deleted',
    { 'old/x': { text: 'one' }, 'new/x': { text: 'one' } },
    { 'new/x': { text: 'one' } },
    { 'new/x': 'new/x' },
    { 'old/x': 'new/x' },
  ],
  [
    'a paper whose second copy was deleted',
    { 'Invoice (1)': { text: 'one' }, Invoice: { text: 'one' } },
    { Invoice: { text: 'one' } },
    { Invoice: 'Invoice' },
    { 'Invoice (1)': 'Invoice' },
  ],
  [
    'new files that nobody has read, some of which look alike',
    { 'a/x': { text: 'one', size: 7 } },
    {
      'a/x': { text: 'one' },
      'b/x': { text: '', size: 7 },
      'b/y': { text: '', size: 7 },
      'c/y': { text: '', size: 7 },
    },
    { 'a/x': 'a/x', 'b/x': 'copy', 'b/y': 'new', 'c/y': 'copy' },
  ],
])('Knows %s', (_, record, now, expected, expectedGone = {}) => {
  const papers = Object.entries(record).map(([path, signs]) => paperAt(path, signs));
  const found = Object.entries(now).map(([path, signs]) => fileAt(path, signs));
  // No answer hangs on the order in which the files are listed.
  for (const files of [found, found.toReversed()]) {
    const { answers, gone } = recognisePapers(papers, files);
    // Puts each answer into the words of the table: the id of the paper, with `, changed` if its
    // text is another, or else `copy` or `new`.
    const said = Array.from(answers, ([path, { file, isChanged, isCopy }]) => {
      const answer = file ? file.id + (isChanged ? ', changed' : '') : isCopy ? 'copy' : 'new';
      return [path, answer] as const;
    });
    expect(Object.fromEntries(gone.map(({ file, copy }) => [file.id, copy?.id]))).toEqual(expectedGone);
    // Where files are alike, the order may decide which of them gets which answer: of `b/y` and
    // `c/y`, both unread and of size 7, the first is new and the second a copy. Reversed, they
    // swap, so only the sorted answers are compared then.
    if (files === found) expect(Object.fromEntries(said)).toEqual(expected);
    else expect(said.map(([, answer]) => answer).toSorted()).toEqual(Object.values(expected).toSorted());
  }
});

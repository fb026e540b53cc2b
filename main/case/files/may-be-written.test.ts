/*
 * Checks, row by row, when a version may go into its working file. A row lists a file's versions
 * from oldest to newest, along with what lies in the folder now; `lineOf` turns the list into a
 * file and its artifact records, and `mayBeWritten` is asked about the last version. Since a
 * version's hash defaults to its id, a row can name the text on disk by the version that holds it,
 * and a hash that no version has, such as `x`, stands for a text saved outside the line.
 */
import { expect, test } from 'vitest';
import type { ArtifactRecord, CaseFile, FileVersion, FileVersionOrigin } from '../../../common/case.ts';
import { mayBeWritten } from './may-be-written.ts';

/**
 * `fields` goes over the version's defaults, while `parent` ends up on the artifact record and not
 * on the version.
 */
type Given = [id: string, origin: FileVersionOrigin, fields?: Partial<FileVersion>, parent?: string | undefined];

/** Versions by the words that they hold. One with an artifact is a draft, and `parent` names the draft it goes on from. */
function lineOf(given: readonly Given[]): { artifacts: ArtifactRecord[]; file: CaseFile } {
  const versions = given.map(([id, origin, fields], place): FileVersion => {
    // The spread comes last so that a row can replace a default: the restored `r` takes hash `1`
    // and so holds the same text as version `1`. The date has room for one digit, so a row can
    // hold nine versions at most.
    return { id, documentId: id, hash: id, createdAt: `2027-01-0${place + 1}`, origin, ...fields };
  });
  // Versions that aren't drafts get a record too, but no `artifactId` leads to it.
  const artifacts = given.map(([id, , , parent]) => ({ id, ...(parent && { parentId: parent }) }));
  // A version that stayed beside the file can't be its current one, so a row needs at least one
  // without `conflict`.
  const current = versions.findLast(({ conflict }) => !conflict)!;
  const file = { id: 'f', name: '起诉状.docx', role: 'document', currentVersionId: current.id, versions } as const;
  return { artifacts: artifacts as ArtifactRecord[], file: { ...file } };
}

/**
 * `artifactId` equals the version's id, which ties the draft to the record that `lineOf` makes
 * under that id.
 */
const draft = (id: string, parent?: string, fields: Partial<FileVersion> = {}): Given => [
  id,
  'agent',
  { artifactId: id, ...fields },
  parent,
];
const beside = { conflict: true };

// Without a `hash` no file lies there. With drafts `1` and `2` and hash `1`, the text is the
// forerunner's, so the answer is `yes`, or `open` if a program holds the file. With hash `2` it is
// `there` even then, because equal contents are checked first.
test.each<[string, Given[], { hash?: string; isOpen?: boolean }, string]>([
  ['a new file', [draft('1')], {}, 'yes'],
  ['a new file whose name was taken', [draft('1')], { hash: 'x' }, 'changed'],
  ['the next draft', [draft('1'), draft('2', '1')], { hash: '1' }, 'yes'],
  ['the next draft, while the file is open', [draft('1'), draft('2', '1')], { hash: '1', isOpen: true }, 'open'],
  [
    'a draft whose forerunner stayed beside the file',
    [draft('1'), draft('2', '1', beside), draft('3', '2')],
    { hash: '1' },
    'yes',
  ],
  ['a draft after one that was never written', [draft('1'), draft('2', '1'), draft('3', '2')], { hash: '1' }, 'yes'],
  ['a draft after the lawyer’s own change', [draft('1'), ['x', 'external'], draft('2', '1')], { hash: 'x' }, 'changed'],
  ['a draft, when the lawyer saved just now', [draft('1'), draft('2', '1')], { hash: 'x' }, 'changed'],
  [
    'a draft after an earlier one was restored',
    [draft('1'), draft('2', '1'), ['r', 'restored', { hash: '1', restoredFromVersionId: '1' }], draft('3', '2')],
    { hash: '1' },
    'yes',
  ],
  [
    'a draft after the agent’s own corrections',
    [draft('1'), ['e', 'agent', { madeFrom: '1' }], ['e2', 'agent', { madeFrom: 'e' }], draft('2', '1')],
    { hash: 'e2' },
    'yes',
  ],
  [
    'a draft after the lawyer’s corrections in the window',
    [draft('1'), ['u', 'user', { madeFrom: '1' }], draft('2', '1')],
    { hash: 'u' },
    'changed',
  ],
  [
    'a draft after the agent corrected the lawyer’s text',
    [draft('1'), ['x', 'external'], ['e', 'agent', { madeFrom: 'x' }], draft('2', '1')],
    { hash: 'e' },
    'changed',
  ],
  [
    'a draft that another thread made of the first one',
    [draft('1'), draft('2', '1'), draft('3', '1')],
    { hash: '2' },
    'changed',
  ],
  [
    'an edit of what lies there',
    [
      ['a', 'received'],
      ['e', 'agent', { madeFrom: 'a' }],
    ],
    { hash: 'a' },
    'yes',
  ],
  [
    'an edit of an older version',
    [
      ['a', 'received'],
      ['b', 'external'],
      ['e', 'user', { madeFrom: 'a' }],
    ],
    { hash: 'b' },
    'changed',
  ],
  [
    'a restored version',
    [
      ['a', 'received'],
      ['b', 'external'],
      ['r', 'restored', { restoredFromVersionId: 'a' }],
    ],
    { hash: 'b' },
    'yes',
  ],
  [
    'a restored version, when the lawyer saved just now',
    [
      ['a', 'received'],
      ['b', 'external'],
      ['r', 'restored', { restoredFromVersionId: 'a' }],
    ],
    { hash: 'x' },
    'changed',
  ],
  ['what lies there already, open or not', [draft('1'), draft('2', '1')], { hash: '2', isOpen: true }, 'there'],
  ['a draft of a file that was deleted', [draft('1'), draft('2', '1')], {}, 'yes'],
])('%s', (_, given, { hash, isOpen = false }, expected) => {
  const { artifacts, file } = lineOf(given);
  // The order within a row matters: `at(-1)` picks the version to be written, and those before it
  // are its past.
  expect(mayBeWritten({ artifacts }, file, file.versions.at(-1)!, { hash, isOpen })).toBe(expected);
});
